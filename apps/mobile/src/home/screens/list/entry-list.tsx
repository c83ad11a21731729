import { type ComponentProps, type ReactElement, useMemo, useState } from 'react'
import { FlatList, RefreshControl, useWindowDimensions } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { verticalScrollStyle } from '@/platform/touch/vertical-scroll'
import { spacing } from '@/theme/tokens'
import { createDisclosureListCell } from '@/ui/disclosure/disclosure-scope'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { centredColumn } from '@/ui/window/centred-column'
import type { SessionSwipeControls } from '../swipe/swipeable-session-row'

const Cell = createDisclosureListCell()
/** What stands at least above any list of tasks. */
const HEADER_HEIGHT = 100
/** What the smallest window shows. */
const FEWEST_ROWS = 5

interface EntryListProps<Entry extends { key: string }>
  extends Pick<
    ComponentProps<typeof FlatList<Entry>>,
    'windowSize' | 'ListFooterComponent' | 'ListEmptyComponent' | 'testID'
  > {
  entries: readonly Entry[]
  /** Known beforehand: the list finds every place without drawing what is before it. */
  heights: readonly number[]
  renderEntry: (entry: Entry) => ReactElement
  swipe: SessionSwipeControls
  /** Room for what floats over the end of the list. */
  spaceBelow?: number
  onRefresh(): Promise<void>
}

/** Lines of tasks that can be swiped, and pulled down to be read again. */
export function EntryList<Entry extends { key: string }>(props: EntryListProps<Entry>) {
  const { entries, heights, renderEntry, swipe, onRefresh, spaceBelow = 0, ...list } = props
  const { bottom } = useSafeAreaInsets()
  const [pulling, setPulling] = useState(false)
  const places = useMemo(() => {
    let offset = 0
    return heights.map((length) => {
      offset += length
      return { length, offset: offset - length }
    })
  }, [heights])
  const { height } = useWindowDimensions()
  // The first picture is a full window, and nothing that is drawn below it.
  const firstBelow = places.findIndex(({ offset }) => offset >= height - HEADER_HEIGHT)
  const pull = async () => {
    setPulling(true)
    await onRefresh()
    setPulling(false)
  }
  return (
    <FlatList
      {...list}
      initialNumToRender={Math.max(firstBelow < 0 ? places.length : firstBelow, FEWEST_ROWS)}
      style={[verticalScrollStyle, { flex: 1 }]}
      data={entries}
      keyExtractor={(entry) => entry.key}
      getItemLayout={(_, index) => ({ length: 0, offset: 0, ...places[index], index })}
      renderItem={({ item }) => <RowBoundary of={item}>{renderEntry(item)}</RowBoundary>}
      CellRendererComponent={Cell}
      keyboardShouldPersistTaps="handled"
      keyboardDismissMode="on-drag"
      onScrollBeginDrag={() => swipe.registry.closeOpenRow()}
      refreshControl={<RefreshControl refreshing={pulling} onRefresh={() => void pull()} />}
      contentContainerStyle={{ ...centredColumn, flexGrow: 1, paddingBottom: bottom + spacing.xxl + spaceBelow }}
    />
  )
}
