import type { BotGroupChatData, BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import type { PendingBotGroupMessage } from '../server-group/bot-group-chat'
import { placePendingMessages } from '../server-group/pending-rows'

export interface TimelineRow {
  key: string
  message: BotGroupMessage | PendingBotGroupMessage
  /** The same person goes on: neither name nor picture is repeated. */
  isContinued: boolean
  /** Somebody else follows, or nobody. */
  isLastOfRun: boolean
  isThreadRoot: boolean
}

const RUN_PAUSE_MS = 600_000

const authorOf = ({ isSelf, authorKind, authorBotId, authorName }: BotGroupMessage) =>
  isSelf ? 'self' : `${authorKind}:${authorBotId ?? authorName}`

function continues(before: BotGroupMessage | undefined, { createdAt, ...message }: BotGroupMessage): boolean {
  if (before?.kind !== 'message' || message.kind !== 'message') return false
  return authorOf(before) === authorOf({ ...message, createdAt }) && createdAt - before.createdAt < RUN_PAUSE_MS
}

const LANE_KINDS = ['message', 'notice', 'plan', 'plan-end']

/** What one lane of a group shows, oldest first: the talk of all, or one thread with the message that it hangs on. */
export function groupTimeline(
  { messages }: Pick<BotGroupChatData, 'messages'>,
  pending: readonly PendingBotGroupMessage[],
  threadRootId: string,
): TimelineRow[] {
  const isInLane = ({ id, threadRootId: root }: BotGroupMessage) =>
    threadRootId ? id === threadRootId || root === threadRootId : !root
  const own = messages.filter((message) => isInLane(message) && LANE_KINDS.includes(message.kind))
  const rows = placePendingMessages(own, pending)
  return rows.map((message, at) => {
    const isThreadRoot = message.id === threadRootId
    const isContinued = continues(rows[at - 1], message) && rows[at - 1]?.id !== threadRootId
    const next = rows[at + 1]
    return { key: message.id, message, isContinued, isLastOfRun: !next || !continues(message, next), isThreadRoot }
  })
}

/** Two readings of one row say the same. Numbers of rows move when older ones come, and nobody sees them. */
function isSameRow(a: TimelineRow, b: TimelineRow): boolean {
  const [before, after] = [a.message, b.message] as unknown as Record<string, unknown>[]
  const names = new Set([...Object.keys(before ?? {}), ...Object.keys(after ?? {})])
  names.delete('sequence')
  const isSameValue = (name: string) => {
    const [old, now] = [before?.[name], after?.[name]]
    return Object.is(old, now) || (typeof old === 'object' && JSON.stringify(old) === JSON.stringify(now))
  }
  return (
    a.isContinued === b.isContinued &&
    a.isLastOfRun === b.isLastOfRun &&
    a.isThreadRoot === b.isThreadRoot &&
    [...names].every(isSameValue)
  )
}

/** Keeps what is made of each row for as long as the row says the same. */
export function createRowCache<Made>(make: (row: TimelineRow) => Made) {
  let known = new Map<string, { row: TimelineRow; made: Made }>()
  return (rows: readonly TimelineRow[]): Made[] => {
    const next = rows.map((row) => {
      const before = known.get(row.key)
      return before && isSameRow(before.row, row) ? before : { row, made: make(row) }
    })
    known = new Map(next.map((entry) => [entry.row.key, entry]))
    return next.map(({ made }) => made)
  }
}

/** What the user has now seen of the others. */
export function readableMessageIds(
  { messages }: Pick<BotGroupChatData, 'messages'>,
  threadRootId: string,
  isCapabilityNotice: (code: unknown) => boolean,
): string[] {
  const isOfOthers = ({ isSelf, authorKind }: BotGroupMessage) =>
    isSelf !== true && (authorKind === 'bot' || (authorKind === 'user' && isSelf === false))
  const isNotice = ({ kind, authorKind, deleted, capabilityNoticeCode, threadRootId: root }: BotGroupMessage) =>
    kind === 'notice' &&
    authorKind === 'bot' &&
    !deleted &&
    (root ?? '') === threadRootId &&
    isCapabilityNotice(capabilityNoticeCode)
  return messages
    .filter((message) => !threadRootId || message.threadRootId === threadRootId)
    .filter((message) => (message.kind === 'message' || isNotice(message)) && isOfOthers(message))
    .map(({ id }) => id)
}
