/*
 * Chooses the component for each type of conversation item and wraps list rows in what they have
 * in common. ItemView does the lookup in ROWS and nothing else, so it also serves items nested in
 * others. RenderListItemView puts the visibility contexts, the padding and the share checkbox
 * around it. Where MessagePartsContext supplies parts, they frame the row and take over companion
 * messages.
 */
import { type ComponentType, memo, useContext } from 'react'
import { View } from 'react-native'
import { spacing } from '@/theme/tokens'
import type { MessageRenderItem } from '../conversation/items/render-items'
import { SHARE_CHECKBOX_ROOM, ShareMessageCheckbox } from '../share-image/selection/share-message-checkbox'
import { isShareableMessage } from '../share-image/selection/shareable-message'
import { useShareSelectionActive } from '../share-image/selection/use-share-selection'
import { MessageBubble } from './bubble/message-bubble'
import { AgentTaskCard } from './cards/agent-task-card'
import { BrumeCollabCard } from './cards/brume-collab-card'
import { SubagentCard } from './cards/subagent-card'
import { ThinkingCard } from './cards/thinking-card'
import { TodoCard } from './cards/todo-card'
import { ToolGroupCard } from './cards/tool-group-card'
import { ForkOriginMarker } from './list/fork-origin-marker'
import { clientIdOf } from './list/item-client-ids'
import {
  MessageHeavyContentVisibilityContext,
  MessageListItemViewableContext,
  useMessageListItemVisible,
} from './list/use-message-visibility'
import { ToolMediaBlock } from './media/tool-media-block'
import { MessagePartsContext } from './message-parts'
import { PendingSendBubble } from './pending-send/pending-send-bubble'
import { TeammateProcessCard } from './process/teammate-process-card'
import type { RowProps } from './row-actions'

/**
 * The mapped type demands one entry for each item type, with props for exactly that type, so a new
 * type without a component does not compile.
 */
type Rows = { [Type in MessageRenderItem['type']]: ComponentType<RowProps<Type>> }

/**
 * The inline entries are created once with the module. Made during a draw, they would be new
 * component types each time, and React would mount their contents afresh.
 */
const ROWS: Rows = {
  message: MessageItem,
  thinking: ({ item, actions }) => (
    <ThinkingCard item={item} isSessionStreaming={actions.isSessionStreaming} screenWidth={actions.screenWidth} />
  ),
  // Both the session and the item must be streaming for the card to animate.
  todo: ({ item, actions }) => (
    <TodoCard item={item} animated={actions.isSessionStreaming && item.isStreaming} screenWidth={actions.screenWidth} />
  ),
  tool_group: ToolGroupCard,
  tool_media: ToolMediaBlock,
  agent_task: AgentTaskCard,
  work_group: TeammateProcessCard,
  subagent_group: SubagentCard,
  // Without a handler the marker receives undefined, not a function that does nothing.
  fork_origin: ({ item, actions: { onOpenOriginSession } }) => (
    <ForkOriginMarker onOpenForkOrigin={onOpenOriginSession && (() => onOpenOriginSession(item.parentSessionId))} />
  ),
  pending_send: PendingSendBubble,
  // This item already carries its finished element.
  drawn: ({ item }) => item.row,
}

function MessageItem({ item, actions }: RowProps<'message'>) {
  // Read before the early return below, because hooks must run in the same order on every draw.
  const parts = useContext(MessagePartsContext)
  const { message } = item
  // The order matters: a message with a brumeCard is drawn as that card even if it is also a
  // companion message and parts are present.
  if (message.brumeCard) return <BrumeCollabCard card={message.brumeCard} actions={actions} blockKey={item.key} />
  if (parts && message.companion) return <parts.Record message={message} actions={actions} />
  return <MessageBubble item={item} actions={actions} />
}

/** Draws any item of a conversation, at any depth. */
export const ItemView = memo(function ItemView({ item, actions, focused }: RowProps) {
  // TypeScript cannot tie the type of the item to the component found by it. The Rows type
  // guarantees the pair, which is what makes this cast hold.
  const Row = ROWS[item.type] as ComponentType<RowProps>
  return <Row item={item} actions={actions} focused={focused} />
})

/** A row of the list: it knows whether it can be seen, and draws heavy things only then. */
export function RenderListItemView({ item, actions, focused = false }: RowProps) {
  // Goes into one context as it is, and into the other joined with focused, so a focused row draws
  // its heavy content even when it is not visible.
  const visible = useMessageListItemVisible(item.key)
  const parts = useContext(MessagePartsContext)
  const isSelecting = useShareSelectionActive(actions.shareSelectionScope ?? '')
  // Holds the message instead of a flag, so the indent and the checkbox depend on one test and
  // clientIdOf gets a narrowed type. During selection a tool group stays null and is not indented.
  const ticked = isSelecting && item.type === 'message' && isShareableMessage(item.message) ? item.message : null
  const row = <ItemView item={item} actions={actions} focused={focused} />
  return (
    <MessageListItemViewableContext value={visible}>
      <MessageHeavyContentVisibilityContext value={focused || visible}>
        <View style={[{ paddingVertical: spacing.sm }, ticked && { paddingLeft: SHARE_CHECKBOX_ROOM }]}>
          {parts ? <parts.Frame item={item}>{row}</parts.Frame> : row}
          {ticked ? <ShareMessageCheckbox clientId={clientIdOf(ticked)} disabled={actions.shareSelectionBusy} /> : null}
        </View>
      </MessageHeavyContentVisibilityContext>
    </MessageListItemViewableContext>
  )
}
