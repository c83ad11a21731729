/*
 * Draws a conversation as a scrolling list of which just a window of rows is mounted. A
 * MessageList object, made once per conversation, holds the scroll state and the heights, and the
 * component subscribes to its stores. In each render the list turns the items into places and the
 * places into drawn rows with empty space above and below. After the commit it is told the current
 * props and the new places, while the scroll area reports touches, sizes and scrolling back to it.
 */
import { memo, type Ref, useEffect, useImperativeHandle, useLayoutEffect, useMemo, useState } from 'react'
import { useWindowDimensions, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { deviceInfo } from '@/platform/device/device-info'
import { MeasuredRow, ScrollArea } from '@/platform/touch/scroll-area'
import { spacing } from '@/theme/tokens'
import { RowBoundary } from '@/ui/notices/row-boundary'
import type { MessageRenderItem } from '../conversation/items/render-items'
import { RichContentContext } from '../rich-text/pages/rich-content-context'
import type { ReadingPosition } from '../store/messages/reading-positions'
import { mobileHistoryPrependUsesAppOwnedAnchor } from './list/history-anchor'
import { findLastUserInputClientId, findMobileRenderItemKeyByClientId } from './list/item-client-ids'
import { MessageScrollToBottomButton } from './list/list-action-button'
import type { MessageListMetrics } from './list/list-metrics'
import { MessageList, type MessageListFacts } from './list/message-list'
import { isSameWindow, type RowWindow } from './list/row-window'
import { MessageListRevealContext, MessageListVisibilityContext } from './list/use-message-visibility'
import { RemoteMediaContext } from './media/use-shown-picture'
import { ProcessDisclosureContext } from './process/process-context'
import { ItemView, RenderListItemView } from './render-list-item-view'
import { type MessageRowActions, type RowProps, RowView } from './row-actions'
import { readableColumn } from './view-layouts'

/**
 * What the owner of the list may ask of it from outside, through ref.
 */
export interface MessageListHandle {
  toEnd(): void
  showRow(key: string): void
  scrollTo(offsetY: number): void
  metrics(): MessageListMetrics
}

interface MessageRendererProps extends Omit<MessageListFacts, 'focusKey' | 'action' | 'mayPosition' | 'isActive'> {
  /** Oldest first. */
  items: readonly MessageRenderItem[]
  /** Names the conversation; another one starts another list. */
  scrollResetKey: string
  actions: MessageRowActions
  hasOlderMessages: boolean
  loadingOlder: boolean
  /** What lies over the top of the list: the first message begins below it. */
  topOverlayHeight?: number
  /** Where the user was reading. */
  position?: ReadingPosition
  /** A message to bring into view. */
  focusClientId?: string
  /** A row to bring into view, before any message. */
  shownItemKey?: string | null
  /**
   * Counts as true when left out, as does isActive.
   */
  mayPosition?: boolean
  isActive?: boolean
  /** Whether the newest message is before the reader. */
  onEndShown?: (isShown: boolean) => void
  ref?: Ref<MessageListHandle>
}

/** So far beyond the last row its buttons can be touched; without this room the list grew whenever it got some. */
const TOUCH_BEYOND_ROW = 2

/** With the row's own half of the distance between messages, the first one stands as far from the top as from the next. */
const TOP_GAP = spacing.sm

/** A conversation as it scrolls. */
export function MessageRenderer(props: MessageRendererProps) {
  // The key makes React discard the old conversation with its list and mount a new one, so no
  // scroll state passes from one to the other.
  return <Conversation key={props.scrollResetKey} {...props} />
}

function Conversation(props: MessageRendererProps) {
  const { items, actions, scrollResetKey, position, focusClientId, shownItemKey, topOverlayHeight = 0, ref } = props
  const { t } = useTranslation()
  const { height: screenHeight } = useWindowDimensions()
  // The initializer runs at mount, so the position and screen height are read as they are then.
  // Later values of these two do not reach the list here.
  const [list] = useState(
    () =>
      new MessageList(scrollResetKey, {
        ...{ position, screenHeight },
        ownsAnchor: mobileHistoryPrependUsesAppOwnedAnchor(deviceInfo.platform),
      }),
  )
  const window = useStore(list.window, asItIs, isSameWindow)
  const jump = useStore(list.jump)
  const revealed = useStore(list.revealed)
  const overflows = useStore(list.overflows)
  const footerHeight = useStore(list.disclosure.footerHeight)
  // Looked up on each render, so a message that joins the items later can still change focusKey
  // and be scrolled to.
  const messageKey = focusClientId ? findMobileRenderItemKeyByClientId(items, focusClientId) : undefined
  // A null or undefined shownItemKey falls through to the message's key.
  const focusKey = shownItemKey ?? messageKey

  // Called while rendering, because the places and rows worked out next come from the same list
  // and must fit these items.
  list.prepare(items)
  // Worked out anew for another items array or overlay height. Items changed in place would go
  // unnoticed, so a change needs a new array.
  const places = useMemo(() => list.placesOf(items, TOP_GAP + topOverlayHeight), [list, items, topOverlayHeight])
  // Above and below are the heights the undrawn rows would take. With 300 below and a footer of 40
  // the closing space is 340; with both at zero it is still TOUCH_BEYOND_ROW.
  const { rows, above, below } = list.drawnRows(places, window)
  // Has no dependency list on purpose: it runs after each commit and before painting, so the list
  // works with the props just drawn. The older-messages action is visible only if there are items,
  // and disabled while a load is running.
  useLayoutEffect(() => {
    const { onLoadEarlier, progressKey, remoteDeviceId, bottomOverlayHeight, hasOlderMessages, loadingOlder } = props
    list.tell({
      ...{ onLoadEarlier, progressKey, remoteDeviceId, bottomOverlayHeight, focusKey },
      action: { visible: hasOlderMessages && items.length > 0, disabled: loadingOlder },
      mayPosition: props.mayPosition ?? true,
      isActive: props.isActive ?? true,
    })
    // Comes after tell, so that the list handles the new places knowing the current focus, overlay
    // and loading state.
    list.itemsChanged(places)
  })
  // The list is never replaced within one mount, so this cleanup belongs to the unmounting of the
  // conversation.
  useEffect(() => () => list.dispose(), [list])
  // Depends on the key, not on the items: new messages do not scroll back to a row that was
  // already shown.
  useEffect(() => {
    if (focusKey) list.showRow(focusKey)
  }, [list, focusKey])
  // The methods are wrapped so that they keep the list as their receiver. The spread of
  // list.reading supplies the rest of what the handle promises.
  useImperativeHandle(ref, () => ({ toEnd: () => list.toEnd(), showRow: (key) => list.showRow(key), ...list.reading }))
  const { onEndShown } = props
  // While the list is still hidden the end does not count as shown, even if there is no jump
  // button to offer.
  const isEndShown = revealed && !jump.visible
  useEffect(() => onEndShown?.(isEndShown), [onEndShown, isEndShown])

  // Found once for the whole list and handed to the rows through their actions.
  const lastUserInputClientId = useMemo(() => findLastUserInputClientId(items), [items])
  // The rows are memoized and compare this object by identity. If the caller passes a new actions
  // object on each render, the drawn rows are all rendered again each time.
  const rowActions = useMemo(() => ({ ...actions, lastUserInputClientId }), [actions, lastUserInputClientId])
  // The list stays transparent until it is revealed, yet is mounted and can be measured meanwhile.
  // An empty conversation is shown at once. The jump button needs three things: a jump to offer, a
  // revealed list and content that overflows.
  return (
    <RowView value={ItemView}>
      <RemoteMediaContext value={actions.onResolveRemoteMedia}>
        <RichContentContext value={list.richContent}>
          <MessageListVisibilityContext value={list.visibility}>
            <MessageListRevealContext value={list.revealArea}>
              <ProcessDisclosureContext value={list.disclosure.inspect}>
                <View style={{ flex: 1, minHeight: 0, opacity: revealed || items.length === 0 ? 1 : 0 }}>
                  <ScrollArea
                    ref={(view) => list.attach(view)}
                    accessibilityLabel={t('session.conversation')}
                    rowsKey={[above, ...rows.map(({ key }) => key)].join('\n')}
                    onHand={(hand) => list.handMoved(hand)}
                    onResize={(metrics) => list.resized(metrics)}
                    onScroll={(metrics) => list.scrolled(metrics)}
                    testID="session.messages"
                  >
                    <Space height={above} />
                    {rows.map((item) => (
                      <ListRow
                        key={list.drawnKey(item.key)}
                        {...{ list, item, actions: rowActions, focused: item.key === focusKey }}
                      />
                    ))}
                    <Space height={Math.max(TOUCH_BEYOND_ROW, below + footerHeight)} />
                  </ScrollArea>
                  {jump.visible && revealed && overflows ? (
                    <MessageScrollToBottomButton
                      hasNewMessages={jump.hasNew}
                      onPress={() => list.toEnd()}
                      style={{ position: 'absolute', right: spacing.lg, bottom: spacing.md }}
                      testID="message.jumpToBottom"
                      dotTestID="message.newMessagesDot"
                    />
                  ) : null}
                </View>
              </ProcessDisclosureContext>
            </MessageListRevealContext>
          </MessageListVisibilityContext>
        </RichContentContext>
      </RemoteMediaContext>
    </RowView>
  )
}

/**
 * Defined outside the component so that the store hook gets the same selector on each render.
 */
const asItIs = (window: RowWindow) => window

/** Stands for the rows that are not drawn. */
const Space = memo(function Space({ height }: { height: number }) {
  // Without flexShrink 0 the space could be squeezed in a tight container, and the rows would lose
  // their places.
  return <View style={{ height, flexShrink: 0 }} />
})

/** While an answer streams in, its row is the only one that is drawn again. */
const ListRow = memo(function ListRow({ list, ...row }: RowProps & { list: MessageList }) {
  // The measuring view is the outermost, so the reported height covers the column and the boundary
  // too. It is filed under the item's own key, not under the drawn key used for React.
  return (
    <MeasuredRow onHeight={(height) => list.heightChanged(row.item.key, height)}>
      <View style={readableColumn(row.actions.screenWidth)}>
        <RowBoundary of={row.item}>
          <RenderListItemView {...row} />
        </RowBoundary>
      </View>
    </MeasuredRow>
  )
})
