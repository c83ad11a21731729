/*
 * Rebuilds what a bot did during one turn. Reading walks the history window by window from the
 * message that began the turn, drops rows the group may not see and blanks thoughts and the final
 * answer. Projecting turns such rows into thinking, tool and text items, grouped into segments
 * with a time span. The visibility test is applied in both stages, so rows that reach the
 * projection by another path are filtered too.
 */
import type { BotGroupProcessRef } from 'tamber-shared/bot-groups/chat-data'
import type { MessageRow } from 'tamber-shared/records'
import { parseMessageToolUse } from 'tamber-shared/tool-calls/tool-use'
import { asRecord, readMoment, readText } from '@/lib/read-record'
import { buildMessageToolResultPairing } from '@/sessions/presentation/tools/tool-result-pairing'
import { segmentTeammateWork, type TeammateWorkSegment } from '@/sessions/presentation/work/teammate-work'

type ProcessMessage = MessageRow & { clientId: string }
export type BotGroupProcessItem =
  | { kind: 'thinking'; key: string; message: { clientId: string; content: '' } }
  | {
      kind: 'tools'
      key: string
      toolCalls: { clientId: string; content: ''; toolName: string; toolInput: unknown }[]
      resultMap: ReadonlyMap<string, string>
      settledIds: ReadonlySet<string>
    }
  | { kind: 'text'; key: string; text: string }
export interface BotGroupProcess {
  segments: TeammateWorkSegment<BotGroupProcessItem>[]
  startedAtMs?: number
  durationMs?: number
  running: boolean
}

const WORK_ROLES = ['assistant', 'thinking', 'tool_use', 'tool_result']
const metaOf = (message: MessageRow) => asRecord(message.agentMeta) ?? {}
const isSynthetic = (message: MessageRow) =>
  message.isSyntheticTrigger === true || metaOf(message).isSyntheticTrigger === true
const isCompleted = (message: MessageRow) => {
  const { turnCompleted, failedSamplingAttempt } = metaOf(message)
  return turnCompleted === true && !failedSamplingAttempt
}
/**
 * The clientId wins over the id, and this one key serves as paging anchor, duplicate check and
 * item key, so all three have to use it.
 */
const keyOf = ({ clientId, id }: MessageRow) => clientId ?? id ?? ''

/** What a bot said to its owner alone is no business of the group. */
export function isBotGroupProcessMessageVisible(message: MessageRow): boolean {
  const { failedSamplingAttempt, botPrivateReply, botGroupLane, replyToClientId } = metaOf(message)
  if (failedSamplingAttempt) return false
  // A private reply still shows when it is marked with the group lane or answers a client id that
  // starts with 'bot-group:'.
  return !botPrivateReply || botGroupLane === true || readText(replyToClientId)?.startsWith('bot-group:') === true
}

/** Thoughts and the answer itself stand elsewhere; here only that they happened. */
function withoutAnswer(message: ProcessMessage): ProcessMessage {
  // An explicit phase decides first: 'final_answer' is blanked even before the turn completes, and
  // 'commentary' keeps its text even on the completing row.
  const phase = metaOf(message).assistantPhase
  const isAnswer =
    message.role === 'assistant' && (phase === 'final_answer' || (isCompleted(message) && phase !== 'commentary'))
  return message.role === 'thinking' || isAnswer ? { ...message, content: '' } : message
}

/** The rows of one turn, from the message that began it to the next one that a person wrote. */
export async function readBotGroupProcessMessages(
  { clientId }: Pick<BotGroupProcessRef, 'clientId'>,
  readWindow: (clientId: string) => Promise<readonly MessageRow[]>,
  isCancelled: () => boolean,
  onBoundary?: () => void,
): Promise<MessageRow[]> {
  const found: MessageRow[] = []
  // The starting message is marked as seen up front, so a later window that reaches back to it
  // cannot add it twice.
  const seen = new Set<string>([clientId])
  let hasCompleted = false
  for (let anchor = clientId; ; ) {
    // Each window has to contain its anchor, and only unseen rows behind it count. If the window
    // for a is [a, b, c], the next anchor is c; a window [b, c, d] then adds only d, and one with
    // nothing new behind d ends the walk.
    const window = await readWindow(anchor)
    // Cancelling during a read yields an empty list, not the rows gathered so far.
    if (isCancelled()) return []
    const at = window.findIndex((message) => keyOf(message) === anchor)
    const first = window[at]
    if (!first) throw new Error('Group process history anchor unavailable')
    // The starting message goes in as it is, without the visibility test or the blanking, and only
    // on the first pass.
    if (found.length === 0) found.push(first)
    const fresh = window.slice(at + 1).filter((message) => !seen.has(keyOf(message)))
    const last = fresh.at(-1)
    if (!last) return found
    for (const message of fresh) {
      seen.add(keyOf(message))
      // After a completed row only thoughts and tool results may still trail in; another role
      // means that the next turn has begun. The flag is set at the end of the loop body, so the
      // completing row itself is kept.
      const isAfter = hasCompleted && message.role !== 'thinking' && message.role !== 'tool_result'
      if (isAfter || (message.role === 'user' && !isSynthetic(message))) {
        // The callback runs only when a later turn was actually seen, not when the history merely
        // ran out. That lets a caller tell a closed turn from one that may still grow.
        onBoundary?.()
        return found
      }
      if (isBotGroupProcessMessageVisible(message)) found.push(withoutAnswer({ ...message, clientId: keyOf(message) }))
      // Rows hidden from the group count here too, since a private reply can also complete the
      // turn.
      hasCompleted ||= isCompleted(message)
    }
    anchor = keyOf(last)
  }
}

export function botGroupProcessText(content: unknown): string {
  if (typeof content === 'string') return content
  // Nested lists are flattened and blocks without text drop out: a text block 'a', an image and
  // the string 'b' give 'a' and 'b' on two lines.
  if (Array.isArray(content)) return content.map(botGroupProcessText).filter(Boolean).join('\n')
  const block = asRecord(content)
  return block?.type === 'text' ? (readText(block.text) ?? '') : ''
}

/** What a bot did and said on the way to its answer. */
export function projectBotGroupProcess(messages: readonly MessageRow[], running: boolean): BotGroupProcess {
  const rows = messages.filter(isBotGroupProcessMessageVisible)
  const pairing = buildMessageToolResultPairing(rows)
  const lastWork = rows.findLastIndex(({ role }) => WORK_ROLES.includes(role))
  const items = rows.flatMap((message, at): BotGroupProcessItem | [] => {
    const key = keyOf(message)
    if (message.role === 'thinking') return { kind: 'thinking', key, message: { clientId: key, content: '' } }
    if (message.role === 'tool_use') {
      const parsed = parseMessageToolUse(message)
      const result = pairing.resultContentFor(message, parsed)
      return {
        ...{ kind: 'tools', key },
        toolCalls: [{ clientId: key, content: '', toolName: parsed.toolName, toolInput: parsed.input }],
        resultMap: new Map(result === undefined ? [] : [[key, result]]),
        settledIds: new Set(pairing.hasResultFor(message, parsed) ? [key] : []),
      }
    }
    // Tool results make no item of their own, because the pairing has already joined them to their
    // calls.
    if (message.role !== 'assistant') return []
    const phase = metaOf(message).assistantPhase
    // Without a phase, text is on the way while the turn runs or when later work follows it. In a
    // finished turn of assistant, tool_use, tool_result, assistant, lastWork is 3: row 0 is shown,
    // but row 3 is left out as the answer.
    const isOnTheWay = phase === undefined && !isCompleted(message) && (running || at < lastWork)
    const text = botGroupProcessText(message.content).trim()
    // A text that consists only of 'no_reply' or 'silent', in either case of letters, is a marker
    // and not something said.
    const isSaid = text !== '' && !/^(?:no_reply|silent)$/i.test(text)
    return isSaid && (phase === 'commentary' || isOnTheWay) ? { kind: 'text', key, text } : []
  })
  const times = rows.flatMap(({ createdAt }) => readMoment(createdAt) ?? [])
  // With no readable times this is Infinity, so both time fields are left out below unless times
  // has entries.
  const startedAtMs = Math.min(...times)
  return {
    segments: segmentTeammateWork(items, ({ kind }) => kind !== 'text'),
    ...(times.length > 0 && { startedAtMs, durationMs: Math.max(...times) - startedAtMs }),
    running,
  }
}

export async function readBotGroupProcessNotes(
  ...read: Parameters<typeof readBotGroupProcessMessages>
): Promise<{ id: string; text: string }[]> {
  // The turn is projected as finished, so a last text without a phase and with no work behind it
  // is taken for the answer and yields no note.
  const { segments } = projectBotGroupProcess(await readBotGroupProcessMessages(...read), false)
  return segments.flatMap((segment) =>
    segment.kind === 'content' && segment.item.kind === 'text' ? { id: segment.key, text: segment.item.text } : [],
  )
}
