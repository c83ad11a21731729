import type { LogEntry } from '@/lib/log'
import { asRecord, readNumber, readText, type UnknownRecord } from '@/lib/read-record'

/** One thing that happened, as it is kept for a week and sent to support. */
export interface DiagnosticEvent {
  at: number
  event: string
  fields: UnknownRecord
}

/** Together with their longest text they stay well below what is read again at the next start. */
export const MAX_DIAGNOSTIC_EVENTS = 400
const MAX_EVENT_LENGTH = 500

/** Members in which programs speak. Everywhere else a sentence may be somebody's own. */
const SPOKEN_BY_PROGRAMS = new Set(['error', 'reason', 'message', 'stack'])
const MAX_SPOKEN_LENGTH = 1_000
/** Names, ids, codes and paths. */
const MARK = /^[\w.:/@+\-#=,()[\]|%*$]{0,160}$/
const QUOTED = /"[^"]*"|“[^”]*”|«[^»]*»|`[^`]*`|'[^']{3,}'/g
const MAX_DEPTH = 5

/** A value without anything that people have written or agents have answered. */
export function withoutContent(value: unknown, member = '', depth = 0): unknown {
  if (typeof value === 'string') {
    if (MARK.test(value)) return value
    if (!SPOKEN_BY_PROGRAMS.has(member)) return `(${value.length} characters)`
    // Errors quote what they could not read.
    return value.replace(QUOTED, '"…"').slice(0, MAX_SPOKEN_LENGTH)
  }
  if (typeof value !== 'object' || value === null) return typeof value === 'function' ? undefined : value
  if (depth >= MAX_DEPTH) return '…'
  if (Array.isArray(value)) return value.map((entry) => withoutContent(entry, member, depth + 1))
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, withoutContent(entry, key, depth + 1)]))
}

/** One line of the debug files. */
export function serializeMobileDebugRecord({ at, level, area, message, data }: LogEntry): string {
  const record = { at: new Date(at).toISOString(), level, area, message, ...(data && { data: withoutContent(data) }) }
  return `${JSON.stringify(record)}\n`
}

/** What support should see first: connections, starts, ends and stalls. */
export function projectDiagnostic({ at, area, level, message, data }: LogEntry): DiagnosticEvent | null {
  if (area !== 'device-link' && area !== 'lifecycle') return null
  // What is written at every step belongs into the files only.
  if (level === 'debug') return null
  const event = { at, event: message, fields: (withoutContent(data ?? {}) as UnknownRecord) ?? {} }
  return JSON.stringify(event).length <= MAX_EVENT_LENGTH
    ? event
    : { ...event, event: message.slice(0, 200), fields: {} }
}

export function restoreDiagnosticEvents(value: unknown): DiagnosticEvent[] {
  if (!Array.isArray(value)) return []
  return value.flatMap((entry) => {
    const record = asRecord(entry)
    const [at, event, fields] = [readNumber(record?.at), readText(record?.event), asRecord(record?.fields)]
    return at !== null && event !== null && fields ? [{ at, event, fields }] : []
  })
}
