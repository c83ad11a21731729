/*
 * Builds log entries and hands them to the registered sinks. The message is masked by text
 * pattern, while the data is walked recursively and masked both by member name and by text. The
 * sinks are module state, shared by whoever imports this.
 */
import { Listeners } from './listeners'

export type LogLevel = 'debug' | 'info' | 'warn'
export type LogArea =
  | 'files'
  | 'lifecycle'
  | 'device-link'
  | 'recovery'
  | 'auth'
  | 'network'
  | 'performance'
  | 'scroll'
  | 'new-session'
  | 'outbox'
  | 'keyboard'
  | 'voice'
export interface LogEntry {
  at: number
  level: LogLevel
  area: LogArea
  message: string
  data?: Record<string, unknown>
}

/**
 * Unanchored, so part of a name is enough: `refreshToken` matches through `token`. Without a `g`
 * flag, `test` carries no position from one name to the next.
 */
const SECRET_MEMBER =
  /token|secret|password|passphrase|credential|authorization|cookie|private|apikey|api_key|signature|verifier/i
const SECRET_TEXT = /\b(Bearer|ZephynRelay)\s+[^\s"']+|\beyJ[\w-]+\.[\w-]+\.[\w-]*/g
const sinks = new Listeners<[LogEntry]>()

/** The one way to log. Secrets are masked here, before any sink sees the entry. */
export function log(level: LogLevel, area: LogArea, message: string, data?: Record<string, unknown>): void {
  if (sinks.size === 0) return
  const entry: LogEntry = { at: Date.now(), level, area, message: redactText(message) }
  if (data) entry.data = redact(data, 0) as Record<string, unknown>
  sinks.emit(entry)
}

export function addLogSink(sink: (entry: LogEntry) => void): () => void {
  return sinks.add(sink)
}

function redactText(text: string): string {
  // `scheme` is set only by the first alternative: `Bearer abc.def` keeps its first word, a bare
  // three-part token becomes `***` whole.
  return text.replace(SECRET_TEXT, (_match, scheme?: string) => (scheme ? `${scheme} ***` : '***'))
}

function redact(value: unknown, depth: number): unknown {
  if (typeof value === 'string') return redactText(value)
  // Must precede the object branch, because an error's message is not enumerable and would be lost
  // there.
  if (value instanceof Error) return redactText(value.message)
  if (typeof value !== 'object' || value === null) return value
  // Also what ends a circular record. Texts and numbers at this depth have already returned above.
  if (depth >= 4) return '…'
  if (Array.isArray(value)) return value.slice(0, 50).map((entry) => redact(entry, depth + 1))
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [
      key,
      SECRET_MEMBER.test(key) && member != null ? '***' : redact(member, depth + 1),
    ]),
  )
}
