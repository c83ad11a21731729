/*
 * Builds the cards for an agent team's traffic, by two routes: from a tool call's name and input,
 * or from the content of a stored message. Both end in the same card shape, and both give null
 * when the name or content does not belong to the team. Once it does, missing fields are filled
 * with fallback texts instead of dropping the card.
 */
import { colonToolName } from 'tamber-shared/tool-calls/brume-communication'
import { memoizedTranslation } from '@/i18n/presentation-localizer'
import { asRecord, parseJson, readOneOf, readTrimmed, type UnknownRecord } from '@/lib/read-record'
import { brumeMessageTitle } from '../messages/message-source-labels'

export type BrumeDispatchKind = 'create' | 'create-batch' | 'send'
/** A message or tool call of an agent team. */
export interface BrumeCard {
  variant: 'dispatch' | 'lead' | 'report'
  title: string
  body: string
  worker?: BrumeCardWorker
}
/** As far as the message names it. */
export interface BrumeCardWorker {
  sessionId?: string
  label?: string
}

const text = (key: string, values?: Record<string, unknown>) => memoizedTranslation(`interaction.collab.${key}`, values)

const DISPATCH_TOOLS = new Map<string, BrumeDispatchKind>([
  ['create_worker', 'create'],
  ['create_workers', 'create-batch'],
  ['send_to_worker', 'send'],
])

export function classifyBrumeDispatchTool(toolName: string): BrumeDispatchKind | null {
  const name = colonToolName(toolName)
  // Looks up what follows the last colon, so `x:send_to_worker` is found as `send_to_worker`.
  // Without a colon, `lastIndexOf` gives -1 and the slice starts at 0, which keeps the whole name.
  return DISPATCH_TOOLS.get(name.slice(name.lastIndexOf(':') + 1)) ?? null
}

/** The card that stands in place of a call by which a lead hands out work. */
export function buildBrumeDispatchCard(toolName: string, input: unknown): BrumeCard | null {
  const kind = classifyBrumeDispatchTool(toolName)
  // An input that is no record becomes an empty one, so a known tool still gets its card.
  const fields = asRecord(input) ?? {}
  if (kind === 'create-batch') return batchCard(fields.workers)
  if (kind === 'create') return createCard(fields)
  if (kind !== 'send') return null
  const target = readTrimmed(fields.target_session_id)
  // The message comes first, then an arrow to the target session, then a general sentence.
  const body = readTrimmed(fields.message) ?? (target ? `→ ${target}` : text('sendBodyFallback'))
  return { variant: 'dispatch', title: text('sendTitle'), body, ...(target && { worker: { sessionId: target } }) }
}

function batchCard(value: unknown): BrumeCard {
  // Anything but a list counts as no workers, which leads to the generic title and the fallback
  // body.
  const workers: unknown[] = Array.isArray(value) ? value : []
  const lines = workers.map((entry, index) => {
    const worker = asRecord(entry)
    // Falls back from label to role to position, counted from one: a second entry without either
    // is `worker 2`. Even an entry that is no record gets a line, so the count in the title
    // matches the list.
    const label = readTrimmed(worker?.label) ?? readTrimmed(worker?.role) ?? `worker ${index + 1}`
    const task = readTrimmed(worker?.initial_task)
    return task ? text('dispatchSummaryItem', { label, task }) : label
  })
  const title = lines.length > 0 ? text('batchTitle', { count: lines.length }) : text('batchTitleGeneric')
  return { variant: 'dispatch', title, body: lines.join('\n') || text('batchBodyFallback') }
}

function createCard(fields: UnknownRecord): BrumeCard {
  const role = readTrimmed(fields.role)
  const label = readTrimmed(fields.label)
  const title = text('dispatchTitle', { who: label ?? role ?? 'worker' })
  // Either part may be missing, and the dot appears only between two. The result is shown only
  // when there is no initial task.
  const meta = [role, readTrimmed(fields.agent)].filter(Boolean).join(' · ')
  const about = meta ? text('dispatchRole', { meta }) : text('dispatchBodyFallback')
  const body = readTrimmed(fields.initial_task) ?? about
  // Only a label makes a worker entry; a role alone changes the title but is not passed on as one.
  return { variant: 'dispatch', title, body, ...(label && { worker: { label } }) }
}

/** Most answers are plain text, which is not worth an attempt. */
const persistedRecord = (content: unknown) =>
  asRecord(typeof content === 'string' ? /^\s*\{/.test(content) && parseJson(content) : content)

export function readBrumePersistedSource(content: unknown): 'lead' | 'worker' | null {
  // Text that does not open with a brace is never parsed; it has no record to read a source from.
  return readOneOf(persistedRecord(content)?.brumeSource, ['lead', 'worker'])
}

/** The card of a message that the team's bridge stored. */
export function parseBrumePersistedMessage(
  content: unknown,
  role?: unknown,
  batchCount?: number,
  senderSessionId?: unknown,
): BrumeCard | null {
  const source = readBrumePersistedSource(content)
  if (!source) return null
  // The sender is read for a worker's message only, so a lead's card names no worker even if a
  // session id is passed in.
  const sessionId = source === 'worker' ? readTrimmed(senderSessionId) : null
  return {
    variant: source === 'lead' ? 'lead' : 'report',
    title: brumeMessageTitle(source, role, batchCount),
    body: readTrimmed(persistedRecord(content)?.content) ?? text('emptyMessageBody'),
    ...(sessionId && { worker: { sessionId } }),
  }
}
