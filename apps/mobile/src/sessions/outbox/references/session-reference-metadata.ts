/*
 * Turns an unknown stored value back into a list of typed references, checking each entry field by
 * field under the two limits below, so that callers get either fully read entries or an empty
 * list.
 */
import { asRecord, readFlag, readInteger, readList, readName, readOneOf } from '@/lib/read-record'

/** What the computer keeps of a session that a message linked to. */
export interface PersistedSessionReferenceMetadata {
  sessionId: string
  messageClientId?: string
  range: 'recent' | 'around-anchor'
  messageCount: number
  truncated: boolean
}

export const MAX_MOBILE_SESSION_REFERENCES = 8
export const MAX_MOBILE_REFERENCE_MESSAGES = 20

function readReference(value: unknown): PersistedSessionReferenceMetadata | null {
  const record = asRecord(value)
  const sessionId = readName(record?.sessionId)
  const messageClientId = readName(record?.messageClientId)
  const range = readOneOf(record?.range, ['recent', 'around-anchor'])
  const messageCount = readInteger(record?.messageCount, 0, MAX_MOBILE_REFERENCE_MESSAGES)
  const truncated = readFlag(record?.truncated)
  // A missing messageClientId is fine, but one that is present and unreadable spoils the entry;
  // dropping it instead would turn a link to one message into a link to the whole session.
  const isNamed = record?.messageClientId === undefined || messageClientId !== null
  if (!sessionId || !isNamed || !range || messageCount === null || truncated === null) return null
  return { sessionId, ...(messageClientId && { messageClientId }), range, messageCount, truncated }
}

/** All or nothing: a list with one bad entry gives none. */
export function parseMobilePersistedSessionReferenceMetadata(value: unknown): PersistedSessionReferenceMetadata[] {
  return readList(value, readReference, MAX_MOBILE_SESSION_REFERENCES) ?? []
}
