import { jsonText } from 'tamber-shared/conversation/message-text'
import { cutUnits } from 'tamber-shared/cut-text'
import type { MessageRow } from 'tamber-shared/records'
import { MESSAGE_PAGE_SIZE } from '@/device-link/remote-sync/message-window-paging'
import { asRecord, parseJson, readFitting, readName } from '@/lib/read-record'

export const MAX_CACHED_SESSION_MESSAGES = MESSAGE_PAGE_SIZE
export const MAX_CACHED_MESSAGE_CONTENT_CHARS = 200_000
/** From this length on a text is looked through for pictures inside it. */
const LIGHT_TEXT_CHARS = 16_000
const MAX_DEPTH = 12

/** Rows on disk are read at once when a session opens, so pictures in them and endless texts stay behind. */
function stripHeavyContent(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return undefined
  if (typeof value === 'string') return sanitizeContentString(value, depth)
  if (Array.isArray(value)) return value.map((entry) => stripHeavyContent(entry, depth + 1) ?? null)
  const record = asRecord(value)
  if (!record) return value
  const members = Object.entries(record).flatMap(([name, member]) => {
    const kept = name === 'base64' ? undefined : stripHeavyContent(member, depth + 1)
    return kept === undefined ? [] : [[name, kept]]
  })
  return Object.fromEntries(members)
}

function sanitizeContentString(text: string, depth: number): string {
  if (text.startsWith('data:') && text.includes(';base64,')) return ''
  const isHeavy = text.length > LIGHT_TEXT_CHARS && text.includes('base64')
  if (text.length <= MAX_CACHED_MESSAGE_CONTENT_CHARS && !isHeavy) return text
  const parsed = /^\s*[[{]/.test(text) ? parseJson(text) : undefined
  if (parsed === undefined) return cutUnits(text, MAX_CACHED_MESSAGE_CONTENT_CHARS)
  const stripped = stripHeavyContent(parsed, depth + 1)
  return stripped === undefined ? '' : jsonText(stripped)
}

const identityOf = (row: MessageRow) => readName(row.id) ?? readName(row.clientId) ?? ''

function coerceRemoteMessage(value: unknown): MessageRow | null {
  const row = asRecord(value) as MessageRow | null
  if (!row || !readName(row.createdAt) || !identityOf(row)) return null
  return { ...row, content: stripHeavyContent(row.content) }
}

const byTime = (a: MessageRow, b: MessageRow) => (a.createdAt < b.createdAt ? -1 : a.createdAt > b.createdAt ? 1 : 0)

/** What a copy of a conversation keeps of the given rows: each once, the newest ones, and all cards of the phone. */
export function normalizeCachedMessages(rows: unknown): MessageRow[] {
  const byIdentity = new Map(readFitting(rows, coerceRemoteMessage).map((row) => [identityOf(row), row]))
  const sorted = [...byIdentity.values()].sort(byTime)
  const isCard = (row: MessageRow) => identityOf(row).startsWith('mobile-system-')
  const others = sorted.filter((row) => !isCard(row)).slice(-MAX_CACHED_SESSION_MESSAGES)
  return [...sorted.filter(isCard), ...others].sort(byTime)
}

/** A copy of a row that is still being written: whoever reads it later finds it finished. */
export function settleStreamingRow<Row extends MessageRow>(row: Row): Row {
  const meta = row.agentMeta
  if (meta?.isStreaming !== true && meta?.streaming !== true) return row
  const settled = {
    ...(meta.isStreaming === true && { isStreaming: false }),
    ...(meta.streaming === true && { streaming: false }),
  }
  return { ...row, agentMeta: { ...meta, ...settled } }
}
