/*
 * Builds the mobile list from the rows of a session and offers helpers for placing things in it.
 * The rows are normalized into messages, which several passes then change in place before they are
 * turned into items, so the order of those passes matters. The remaining functions work on
 * finished items or messages: they read a start time, insert the mark of a fork by that time, and
 * decide the side of a user bubble.
 */
import type { MessageRow } from 'tamber-shared/records'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { momentText, readMoment, type UnknownRecord } from '@/lib/read-record'
import type { AgentTaskUpdates } from '../agents/agent-task-updates'
import { buildSubagentAwareRenderItems, buildSubagentResultMeta, hasSubagentMessages } from '../agents/subagents'
import { type NormalizeOptions, normalizeRemoteMessages } from '../messages/normalize-messages'
import type { NormalizedMessage } from '../messages/normalized-message'
import { markTurnFinalAssistants, scopeUnsettledToolsToActiveTail } from '../work/turn-boundaries'
import { buildMessageRenderItems } from './message-render-items'
import type { MessageRenderItem, MessageRenderOptions } from './render-items'

export type MobileRenderOptions = NormalizeOptions & MessageRenderOptions

/** The list of a conversation, from the rows of its session. */
export function buildMobileMessageRenderItems(
  rows: readonly MessageRow[],
  options: MobileRenderOptions = {},
  updates?: AgentTaskUpdates,
): MessageRenderItem[] {
  const messages = normalizeRemoteMessages(rows, options)
  // This pass and the next run before the pending resume is added, so that made-up user row cannot
  // count as the tail or the end of a turn.
  scopeUnsettledToolsToActiveTail(messages)
  markTurnFinalAssistants(messages, options.isSessionStreaming === true)
  if (options.autoResumePending) {
    const sessionId = options.sessionId ?? rows[0]?.sessionId ?? ''
    const row = pendingAutoResumeRow(options.autoResumePending, sessionId, messages.at(-1)?.createdAt)
    // The made-up row goes through the same normalizing as stored rows, so its card takes the same
    // form.
    messages.push(...normalizeRemoteMessages([row]))
  }
  // Has to follow the push: an earlier resume with nothing visible after it then gives way to the
  // pending one.
  collapseAutoResumeCards(messages)
  const items = hasSubagentMessages(messages)
    ? buildSubagentAwareRenderItems(messages, buildSubagentResultMeta(rows), options)
    : buildMessageRenderItems(messages, options, updates)
  // Synthetic triggers are hidden unless they carry a system card. This comes after the collapse,
  // which takes the card away from superseded resumes, so a trigger that lost its card is dropped
  // here too.
  return items.filter(({ type, ...item }) => {
    const message = type === 'message' ? (item as { message: NormalizedMessage }).message : null
    return !message?.isSyntheticTrigger || message.systemCardType !== undefined
  })
}

/** The row that the computer will write once it takes up the turn again. */
function pendingAutoResumeRow(info: UnknownRecord, sessionId: string, lastTime = ''): MessageRow {
  // One millisecond after the last message places the row behind it. Without a readable time
  // `createdAt` stays empty.
  const last = readMoment(lastTime)
  return {
    ...{ id: 'mobile:auto-resume-pending', clientId: 'mobile:auto-resume-pending', sessionId },
    ...{ role: 'user', content: '' },
    agentMeta: { autoResume: true, autoResumeInfo: { ...info, live: true } },
    createdAt: (last !== null && momentText(last + 1)) || '',
  }
}

/**
 * A message with a system card counts as visible. Otherwise triggers and thinking do not, and
 * neither does a text without attachments made up of whitespace, format or control characters,
 * such as a zero-width space. A tool call is visible even with an empty body, unless it is a
 * trigger.
 */
const isInvisible = ({ systemCardType, isSyntheticTrigger, kind, attachments, body }: NormalizedMessage) =>
  !systemCardType &&
  (isSyntheticTrigger ||
    kind === 'thinking' ||
    (kind !== 'tool' && !attachments?.length && /^[\s\p{Cf}\p{Cc}]*$/u.test(body)))

/** Of resumes with nothing to see between them, only the last is shown. */
function collapseAutoResumeCards(messages: readonly NormalizedMessage[]): void {
  let isFollowed = false
  // Going from the end, the first resume met is the one to keep. The copy is needed because
  // reverse works in place and would turn the caller's list around.
  for (const message of [...messages].reverse()) {
    if (message.systemCardType === 'auto-resume') {
      // For resume, thinking, resume the last keeps its card and the first loses it. With a
      // visible answer between them the flag is reset and both stay.
      if (isFollowed) delete message.systemCardType
      isFollowed = true
    } else if (!isInvisible(message)) isFollowed = false
  }
}

/**
 * The first readable start in list order, which need not be the earliest. Calls
 * mobileRenderItemStartMs in turn, so nested groups are searched to their first dated item.
 */
const firstStart = (items: readonly MessageRenderItem[]) => {
  for (const item of items) {
    const start = mobileRenderItemStartMs(item)
    if (start !== null) return start
  }
  return null
}

export function mobileRenderItemStartMs(item: MessageRenderItem): number | null {
  switch (item.type) {
    case 'message':
    case 'thinking':
      return readMoment(item.message.createdAt)
    case 'tool_group':
    case 'tool_media':
      // A group starts with its first tool; the optional access covers an empty one.
      return readMoment(item.tools[0]?.createdAt)
    case 'todo':
    case 'agent_task':
      return readMoment(item.createdAt)
    case 'work_group':
      return firstStart(item.children)
    case 'subagent_group':
      return firstStart(item.childItems)
    default:
      return null
  }
}

export interface ForkOrigin {
  parentSessionId: string
  forkedAtMessageId: string
  forkedSessionCreatedAt: string
}

/** Marks where a forked session leaves the history that it inherited. */
export function insertMobileForkOriginItem(
  items: MessageRenderItem[],
  origin?: ForkOrigin | null,
): MessageRenderItem[] {
  const forkTime = readMoment(origin?.forkedSessionCreatedAt)
  // Items come back as the same array when no mark is due, so a caller can tell by identity that
  // nothing changed.
  if (!origin || forkTime === null) return items
  const starts = items.map(mobileRenderItemStartMs)
  // An item that starts exactly at the fork counts as new. Items without a readable time are
  // passed over.
  const at = starts.findIndex((start) => start !== null && start >= forkTime)
  // Some dated item must come before the mark, or there is no inherited history on show to part
  // from.
  if (at < 0 || !starts.slice(0, at).some((start) => start !== null)) return items
  const { parentSessionId, forkedAtMessageId } = origin
  const key = `fork-origin-${parentSessionId}-${forkedAtMessageId}`
  return [...items.slice(0, at), { type: 'fork_origin', key, parentSessionId, forkedAtMessageId }, ...items.slice(at)]
}

/** On which side a user message is drawn. In a shared task the others write too. */
export function isOwnUserBubble(
  { sharedAuthorName, sharedAuthorAccountId }: Pick<NormalizedMessage, 'sharedAuthorName' | 'sharedAuthorAccountId'>,
  viewer: { accountId?: string | null; remoteDeviceId: string },
): boolean {
  // Either field shows that the message has a named author, and then the account alone decides. A
  // viewer without an account id owns none of these.
  if (sharedAuthorName || sharedAuthorAccountId)
    return Boolean(viewer.accountId) && viewer.accountId === sharedAuthorAccountId
  // Without an author the answer depends on the device: messages count as one's own unless it is a
  // shared task peer.
  return !isSharedTaskPeer(viewer.remoteDeviceId)
}
