import { type ReactNode, useMemo } from 'react'
import { View } from 'react-native'
import type { MessageRenderItem } from '@/sessions/conversation/items/render-items'
import { MessageRenderer } from '@/sessions/conversation-view/message-renderer'
import { useReadableWidth } from '@/sessions/conversation-view/use-readable-width'
import { messageReadingPosition } from '@/sessions/store/messages/reading-positions'
import { RowBoundary } from '@/ui/notices/row-boundary'

interface TimelineProps<Entry> {
  /** Names the talk; another one starts another list. */
  scope: string
  /** Oldest first. */
  entries: readonly Entry[]
  /** Draws a row. The same function as long as the same entry looks the same. */
  draw(entry: Entry, previous: Entry | undefined): ReactNode
  /** Absent at the beginning of the talk. */
  onLoadOlder?: (() => Promise<void>) | undefined
  loadingOlder?: boolean
}

/** A talk that is no session, in the same list as every conversation. */
export function DrawnTimeline<Entry extends { id: string }>(props: TimelineProps<Entry>) {
  const { scope, entries, draw, onLoadOlder, loadingOlder = false } = props
  const { contentWidth, onLayout } = useReadableWidth()
  const position = useMemo(() => messageReadingPosition('companions', scope), [scope])
  const items = useMemo(
    () =>
      entries.map((entry, at): MessageRenderItem => {
        const row = (
          <RowBoundary key={entry.id} of={entry}>
            {draw(entry, entries[at - 1])}
          </RowBoundary>
        )
        return { type: 'drawn', key: entry.id, row }
      }),
    [entries, draw],
  )
  const actions = useMemo(
    () => ({ screenWidth: contentWidth, remoteDeviceId: '', isSessionStreaming: false }),
    [contentWidth],
  )
  return (
    <View style={{ flex: 1 }} onLayout={onLayout}>
      <MessageRenderer
        actions={actions}
        bottomOverlayHeight={0}
        hasOlderMessages={onLoadOlder !== undefined}
        items={items}
        loadingOlder={loadingOlder}
        onLoadEarlier={onLoadOlder}
        position={position}
        progressKey={items[0]?.key ?? null}
        remoteDeviceId=""
        scrollResetKey={scope}
      />
    </View>
  )
}
