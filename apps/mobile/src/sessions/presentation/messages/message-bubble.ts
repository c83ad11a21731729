/**
 * Decides how a message bubble is laid out and which buttons stand under it, from plain flags and
 * text alone. The bubble's density comes from its content, with rich checked before standard. The
 * action bar picks an order by the message's side and then drops the actions whose flag is not
 * set.
 */
export interface MessageBubble {
  attachmentCount?: number
  mediaCount?: number
  body?: string
  secondaryBody?: string
  hasSystemCard?: boolean
  align?: string
  kind?: string
  isStreaming?: boolean
}
export interface MessageBubblePresentation {
  density: 'compact' | 'standard' | 'rich'
  hasAuxiliaryContent: boolean
  isUserAligned: boolean
}

/**
 * Both limits are exclusive and count the trimmed body: 140 characters on one line are still
 * compact, 141 are standard.
 */
const STANDARD_LENGTH = 140
const RICH_LENGTH = 520

export function summarizeMessageBubblePresentation(bubble: MessageBubble): MessageBubblePresentation {
  const { attachmentCount = 0, mediaCount = 0, kind } = bubble
  const body = bubble.body?.trim() ?? ''
  const hasAuxiliaryContent =
    attachmentCount > 0 || mediaCount > 0 || Boolean(bubble.secondaryBody?.trim()) || bubble.hasSystemCard === true
  const isRich = kind === 'system' || hasAuxiliaryContent || body.length > RICH_LENGTH
  const isStandard = bubble.isStreaming === true || body.length > STANDARD_LENGTH || body.includes('\n')
  return {
    density: isRich ? 'rich' : isStandard ? 'standard' : 'compact',
    hasAuxiliaryContent,
    isUserAligned: bubble.align === 'user' || kind === 'user',
  }
}

export type MessageAction = 'copy' | 'fork' | 'edit' | 'more' | 'time' | 'cost'
export interface MessageActionBar {
  isStreaming?: boolean
  canCopy?: boolean
  canFork?: boolean
  canEdit?: boolean
  hasMoreActions?: boolean
  hasTime?: boolean
  hasTurnCost?: boolean
  align?: string
}
export interface MessageActionBarPresentation {
  align: 'left' | 'right'
  buttonSize: number
  iconSize: number
  items: MessageAction[]
}

/**
 * The type demands a flag for every action, so a new action does not compile until it is mapped
 * here.
 */
const ACTION_FLAGS: Record<MessageAction, keyof MessageActionBar> = {
  ...{ copy: 'canCopy', fork: 'canFork', edit: 'canEdit' },
  ...{ more: 'hasMoreActions', time: 'hasTime', cost: 'hasTurnCost' },
}
/**
 * `edit` is absent, so `canEdit` has no effect on an agent's message.
 */
const AGENT_ACTIONS: MessageAction[] = ['copy', 'fork', 'more', 'time', 'cost']
const USER_ACTIONS: MessageAction[] = ['time', 'copy', 'fork', 'edit', 'more']

/** The small buttons under a message, in their order. */
export function buildMessageActionBarPresentation(bar: MessageActionBar): MessageActionBarPresentation {
  const sizes = { buttonSize: 24, iconSize: 14 }
  // While the text is still streaming there are no buttons, whatever the flags say.
  if (bar.isStreaming) return { align: 'left', ...sizes, items: [] }
  // Every side but `agent` takes the user order, though just `user` is aligned right below;
  // filtering keeps the order of the list.
  const items = (bar.align === 'agent' ? AGENT_ACTIONS : USER_ACTIONS).filter((action) => bar[ACTION_FLAGS[action]])
  return { align: bar.align === 'user' ? 'right' : 'left', ...sizes, items }
}
