/*
 * Checks task cards and live tasks that come as untyped data, and makes the short texts that stand
 * for tasks, replies and messages. The parsers refuse a value when a required member is missing or
 * a pattern fails, but shorten an overlong title or summary instead of refusing it. The card
 * readers only unwrap a block and pass its data to the view parsers, so both sources meet the same
 * rules.
 */
import { readCardData } from 'tamber-shared/bot-groups/card-block'
import { CARD_KINDS } from 'tamber-shared/bot-groups/card-kinds'
import { readBotCollaborationMeta } from 'tamber-shared/bot-groups/collaboration-meta'
import type { BotGroupLiveTask, BotGroupTask } from 'tamber-shared/bot-groups/task-cards'
import { ellipsize } from 'tamber-shared/cut-text'
import { asRecord, matches, readOneOf, readText } from '@/lib/read-record'

const MAX_TITLE = 120
const MAX_SUMMARY = 400
const MAX_LINE = 80
const TASK_ID = /^[A-Za-z0-9_-]{1,128}$/
const DEVICE_ID = /^[A-Za-z0-9_.:-]{1,128}$/
/**
 * Both ends are anchored, so a link that goes on after the number, with a further path or a query,
 * does not match and voids the live task.
 */
const PULL_REQUEST = /^https:\/\/github\.com\/[A-Za-z0-9_.-]+\/[A-Za-z0-9_.-]+\/pull\/\d+$/

/** On one line and no longer than that. */
const clip = (text: string, limit: number) => ellipsize(text.replace(/\s+/g, ' ').trim(), limit)
/** Undefined where the member is missing, null where it is no text. */
const optional = (value: unknown) => (value === undefined ? undefined : readText(value))

export function parseBotGroupTaskCardView(value: unknown): BotGroupTask | null {
  const record = asRecord(value)
  const meta = readBotCollaborationMeta(record?.meta)
  const states = ['started', 'waiting', 'completed', 'failed', 'cancelled', 'timed-out'] as const
  const state = readOneOf(record?.state, states)
  const title = readText(record?.title)
  const summary = optional(record?.summary)
  // A missing summary is undefined and passes, while one that is not text is null and voids the
  // card.
  if (meta?.role !== 'delegation-request' || !state || title === null || summary === null) return null
  return { meta, state, title: clip(title, MAX_TITLE), ...(summary && { summary: clip(summary, MAX_SUMMARY) }) }
}
export const readBotGroupTaskCard = (block: unknown): BotGroupTask | null =>
  parseBotGroupTaskCardView(readCardData(block, CARD_KINDS.task))

export function parseBotGroupLiveTaskView(value: unknown): BotGroupLiveTask | null {
  const record = asRecord(value)
  if (!record || !matches(TASK_ID, record.taskId)) return null
  const { taskId, deviceId, prUrl } = record
  const state = readOneOf(record.state, ['running', 'waiting', 'idle', 'failed'])
  const [title, requesterName, botName] = [record.title, record.requesterName, record.botName].map((text) =>
    readText(text),
  )
  const summary = optional(record.summary)
  // A null device id is accepted and handed on as null. The pull request link works differently:
  // it may be missing, and is then left out of the result.
  if (deviceId !== null && !matches(DEVICE_ID, deviceId)) return null
  if (prUrl !== undefined && !matches(PULL_REQUEST, prUrl)) return null
  if (!state || title == null || requesterName == null || botName == null || summary === null) return null
  // A missing summary becomes an empty string here, so that missing and blank ones are both left
  // out below.
  const line = clip(summary ?? '', MAX_LINE)
  return {
    ...{ taskId, deviceId, state, title: clip(title, MAX_TITLE) },
    ...{ requesterName: clip(requesterName, MAX_LINE), botName: clip(botName, MAX_LINE) },
    ...(prUrl !== undefined && { prUrl }),
    ...(line && { summary: line }),
  }
}
export const readBotGroupLiveTaskCard = (block: unknown): BotGroupLiveTask | null =>
  parseBotGroupLiveTaskView(readCardData(block, CARD_KINDS.liveTask))

const LIVE_STATES: Record<string, BotGroupLiveTask['state']> = {
  running: 'running',
  'needs-interaction': 'waiting',
  error: 'failed',
  completed: 'idle',
}
/**
 * The own-key test keeps a phase such as 'toString' from finding a member of the object's
 * prototype.
 */
export const botGroupLiveTaskStateOfPhase = (phase: string): BotGroupLiveTask['state'] | undefined =>
  Object.hasOwn(LIVE_STATES, phase) ? LIVE_STATES[phase] : undefined

/**
 * The group repeats, so stacked marks go together: '> - [x] Done' becomes 'Done'. The checkbox
 * form has to stand before the plain bullet, or '[x]' would be left over. A line that opens a code
 * fence is removed entirely.
 */
const LINE_MARKS = /^\s*(?:```.*|#{1,6}\s+|>\s*|[-*+]\s+\[[ xX]\]\s+|[-*+]\s+|\d+[.)]\s+)+/
const LINKS = /!?\[([^\]]*)\]\([^)]*\)/g
/**
 * Single marks count only at the edges of words, which leaves snake_case_name untouched.
 */
const EMPHASIS = /(^|[\s(])[*_]([^\s*_][^*_]*)[*_](?=$|[\s.,;:!?)])/g

/** The first line of an answer that says something, without its markdown. */
export function botGroupLiveTaskReplyLine(text: string): string {
  for (const line of text.split(/\r?\n/)) {
    // Double marks go before single ones: '***word***' first becomes '*word*' and then 'word'.
    const words = line
      .replace(LINE_MARKS, '')
      .replace(LINKS, '$1')
      .replace(/\*\*|__|~~|`/g, '')
      .replace(EMPHASIS, '$1$2')
    // A line made up of marks alone is empty by now, and the search moves on to the next line.
    const clipped = clip(words, MAX_LINE)
    if (clipped) return clipped
  }
  return ''
}

interface Summarized {
  content: string
  deleted?: boolean | undefined
  task?: Pick<BotGroupTask, 'title'> | undefined
  liveTask?: Pick<BotGroupLiveTask, 'title'> | undefined
}
/** The words that stand for a message in quotes and lists. */
export function botGroupMessageSummaryText({ content, deleted, task, liveTask }: Summarized): string {
  const text = content.trim()
  // A deleted message without text gives an empty string and does not fall back to the title of
  // its task.
  return text || deleted ? text : task?.title.trim() || liveTask?.title.trim() || ''
}
