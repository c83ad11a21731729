/*
 * Reads session history from a source device and turns its rows into messages that can be quoted.
 * Requests go through invokeSource, which maps failures of the link to reference errors; the
 * answer is checked by parseRemoteHistoryPage before readRemoteHistory adds it to the rows
 * gathered so far. A page can hold rows that toReferenceMessage rejects, so paging is steered by
 * the number of readable rows, not of rows received. Gaps are reported through sourceTruncated,
 * while malformed pages throw.
 */
import { HOST } from 'tamber-shared/channels'
import { isSyntheticTriggerText } from 'tamber-shared/conversation/synthetic-triggers'
import { errorCode, errorMessage } from '@/lib/coded-error'
import {
  asRecord,
  readFlag,
  readInteger,
  readMoment,
  readNumber,
  readText,
  type UnknownRecord,
} from '@/lib/read-record'
import {
  type MobileSessionReference,
  MobileSessionReferenceError,
  type SessionReferenceContext,
  type SessionReferenceMessage,
  type SourceInvoke,
} from './session-reference-types'

export const MOBILE_REFERENCE_CONTENT_CHAR_LIMIT = 8_000
export const MOBILE_REFERENCE_ROLES = ['user', 'assistant'] as const

/**
 * Turns the null of an unreadable moment into undefined, the value that callers test before they
 * leave out createdAt.
 */
export function timestampToMs(value: unknown): number | undefined {
  return readMoment(value) ?? undefined
}

const pieceOf = (value: unknown): string => {
  const record = asRecord(value)
  // Plain text wins, then the text of a record, then its content; a block with none of these gives
  // an empty string.
  return readText(value) ?? readText(record?.text) ?? readText(record?.content) ?? ''
}

/** What a person would read of a row; null for rows that say nothing to a reader. */
export function toReferenceMessage(row: UnknownRecord): SessionReferenceMessage | null {
  const role = MOBILE_REFERENCE_ROLES.find((known) => known === row.role)
  const { content } = row
  // Empty pieces are dropped before joining, so a block without text between "a" and "b" leaves
  // two lines, not three.
  const text = Array.isArray(content) ? content.map(pieceOf).filter(Boolean).join('\n') : pieceOf(content)
  if (!role || text.trim() === '') return null
  // Automatic resumes and synthetic triggers stand under the user role without being something a
  // person wrote. Only that role is tested, so an assistant message with the same text is kept.
  if (role === 'user' && (asRecord(row.agentMeta)?.autoResume === true || isSyntheticTriggerText(text))) return null
  const createdAt = timestampToMs(row.createdAt)
  return { role, content: text, ...(createdAt !== undefined && { createdAt }) }
}

const notFound = (text: string) => new MobileSessionReferenceError('SESSION_REFERENCE_NOT_FOUND', text)
const OFFLINE_CODES = ['DEVICE_OFFLINE', 'LINK_NOT_OPEN', 'INVOKE_TIMEOUT', 'NOT_CONNECTED', 'BACKPRESSURE']

function sourceFailure({ sessionId, deviceId }: MobileSessionReference, failure: unknown): MobileSessionReferenceError {
  // An error already in these terms passes unchanged and keeps its own code.
  if (failure instanceof MobileSessionReferenceError) return failure
  const code = errorCode(failure) ?? 'UNKNOWN'
  const message = errorMessage(failure)
  if (code === 'ACCESS_REVOKED' || code === 'REMOTE_DISABLED')
    return new MobileSessionReferenceError(
      'SESSION_REFERENCE_ACCESS_DENIED',
      `The source device denied access: ${message}`,
    )
  if (code === 'CHANNEL_NOT_ALLOWED')
    return new MobileSessionReferenceError(
      'SESSION_REFERENCE_UNSUPPORTED',
      `The source device version does not support session references: ${message}`,
    )
  if (OFFLINE_CODES.includes(code))
    return new MobileSessionReferenceError(
      'SESSION_REFERENCE_OFFLINE',
      `The source device ${deviceId} is unavailable: ${message}`,
    )
  if (code === 'PAYLOAD_TOO_LARGE')
    return new MobileSessionReferenceError(
      'SESSION_REFERENCE_UNSUPPORTED',
      `Session ${sessionId} returned too much history to reference safely: ${message}`,
    )
  // Codes not handled above end here, and so does UNKNOWN for failures that carry none.
  return notFound(`Could not read session ${sessionId}: ${message}`)
}

export async function invokeSource(
  invoke: SourceInvoke,
  reference: MobileSessionReference,
  channel: string,
  args: unknown[],
): Promise<unknown> {
  try {
    return await invoke(reference.deviceId ?? '', channel, args)
  } catch (error) {
    throw sourceFailure(reference, error)
  }
}

export interface HistoryCursor {
  createdAt: number
  id: string
  rowid?: number
}

function parseCursor(value: unknown): HistoryCursor | null {
  // No cursor means that no next page is offered. A damaged one throws instead, since taking it
  // for the end would silently shorten the history.
  if (value === null || value === undefined) return null
  const record = asRecord(value)
  const createdAt = readNumber(record?.createdAt)
  const id = readText(record?.id)
  // A missing rowid is allowed, but one that is present and cannot be read rejects the whole
  // cursor.
  const rowid = record?.rowid === undefined ? undefined : readInteger(record.rowid, 1)
  if (createdAt === null || id === null || rowid === null)
    throw notFound('The source device returned invalid session history')
  return { createdAt, id, ...(rowid !== undefined && { rowid }) }
}

/**
 * Strict about the page and lenient about its rows: a page without a list of items or a readable
 * hasMore throws, while entries that are no records or belong to another session are dropped. Of
 * the terminal state only an error is passed on; other states become null.
 */
function parseRemoteHistoryPage(value: unknown, sessionId: string) {
  const page = asRecord(value)
  const hasMore = readFlag(page?.hasMore)
  if (!page || !Array.isArray(page.items) || hasMore === null)
    throw notFound('The source device returned invalid session history')
  const terminal = asRecord(page.terminal)
  const createdAt = readNumber(terminal?.createdAt)
  return {
    items: page.items.map(asRecord).filter((item) => item !== null && item.sessionId === sessionId) as UnknownRecord[],
    hasMore,
    nextCursor: parseCursor(page.nextCursor),
    terminal:
      terminal?.status === 'error' ? { status: 'error' as const, ...(createdAt !== null && { createdAt }) } : null,
  }
}

/** The computer sent less than it has, to spare the road. */
export const remoteRowsWereTrimmed = (rows: readonly UnknownRecord[]): boolean =>
  rows.some(({ agentMeta }) => {
    const meta = asRecord(agentMeta)
    return meta?.remoteRowsTrimmed === true || meta?.remoteContentTruncated === true
  })

export interface RemoteHistory {
  items: UnknownRecord[]
  sourceTruncated: boolean
  terminal: SessionReferenceContext['terminal'] | null
}

/** Pages of the history in one direction, until enough of it can be read by a person. */
export async function readRemoteHistory(
  invoke: SourceInvoke,
  reference: MobileSessionReference,
  request: { limit: number; order: 'asc' | 'desc'; fromMs: number | null; cursor?: HistoryCursor | null },
): Promise<RemoteHistory> {
  const { limit, order, fromMs } = request
  const history: RemoteHistory = { items: [], sourceTruncated: false, terminal: null }
  // Holds the cursors already followed. They come from parseCursor, which sets the keys in one
  // fixed order, so equal cursors give equal JSON.
  const met = new Set<string>()
  let cursor = request.cursor ?? null
  for (let isFirst = true; ; isFirst = false) {
    // A limit of 0 still asks for one row, to learn whether anything lies in that direction. The
    // same limit goes out for each page, so more rows than wanted can gather and the caller has to
    // cut the surplus.
    const answer = await invokeSource(invoke, reference, HOST.sessionHistory.channel, [
      {
        sessionId: reference.sessionId,
        workdir: null,
        fromMs,
        toMs: null,
        agentKind: null,
        roles: [...MOBILE_REFERENCE_ROLES],
        includeRewound: false,
        limit: Math.max(1, limit),
        cursor,
        order,
        contentCharLimit: MOBILE_REFERENCE_CONTENT_CHAR_LIMIT,
      },
    ])
    const page = parseRemoteHistoryPage(answer, reference.sessionId)
    // Only the terminal state of the first page is kept; later pages do not overwrite it.
    if (isFirst) history.terminal = page.terminal
    history.items.push(...page.items)
    history.sourceTruncated ||= remoteRowsWereTrimmed(page.items)
    // Counted over all rows gathered so far. With a limit of 5 and a first page of 5 rows, 2 of
    // them readable, another page is fetched if the device offers one.
    const readable = history.items.filter((item) => toReferenceMessage(item) !== null).length
    if (!page.hasMore || readable >= limit || !page.nextCursor) {
      // Stopping while the device has more counts as truncated, also when it names no next cursor.
      // With a limit of 0 no row is wanted, so a single one that arrived already proves that
      // something was left out.
      history.sourceTruncated ||= page.hasMore || (limit === 0 && history.items.length > 0)
      return history
    }
    const name = JSON.stringify(page.nextCursor)
    // A cursor that comes back would lead through the same pages without end, so the rows gathered
    // so far are returned and marked as incomplete.
    if (met.has(name)) return { ...history, sourceTruncated: true }
    met.add(name)
    cursor = page.nextCursor
  }
}
