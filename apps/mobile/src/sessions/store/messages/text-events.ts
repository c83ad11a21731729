import { growText } from '@/lib/grown-text'
import { asRecord, momentText, readName, type UnknownRecord } from '@/lib/read-record'

/** The whole text of a message that is still being written. */
export interface RemoteTextSnapshot {
  text: string
  createdAt?: string
  /** Cut to fit the link: good for nothing but to say that there is more. */
  truncated: boolean
}

function readUnfinishedText(event: unknown): { event: UnknownRecord; data: UnknownRecord; text: string } | null {
  const record = asRecord(event)
  const data = asRecord(record?.data)
  const text = readName(data?.text)
  return record?.type === 'text' && data?.isFinal === false && text ? { event: record, data, text } : null
}

/** Text to put at the end of the message that is being written. */
export function isRemoteTextDelta(event: unknown): boolean {
  const found = readUnfinishedText(event)
  return found !== null && found.data.isFullText !== true
}

export function readRemoteTextSnapshot(event: unknown): RemoteTextSnapshot | null {
  const found = readUnfinishedText(event)
  if (found?.data.isFullText !== true) return null
  const createdAt = readTime(found.data.createdAt)
  const truncated = found.event.__deviceLinkTruncated === true || found.data.__deviceLinkTruncated === true
  return { text: found.text, ...(createdAt && { createdAt }), truncated }
}

/** Times are compared as texts, so they all need the host's one format. */
export function readTime(value: unknown): string | null {
  return typeof value === 'string' ? momentText(value) : null
}

export function reconcileRemoteText(
  current: string,
  incoming: string,
  { snapshot, durable, truncated }: { snapshot: boolean; durable: boolean; truncated: boolean },
): string {
  if (!snapshot) return growText(current, incoming)
  return durable || truncated ? current : incoming
}

export interface SessionSyncHandlers {
  applyEvent(payload: UnknownRecord): void
  invalidateHistory(sessionId: string): void
}

/** What a computer sends when the phone comes back in the middle of an answer. */
export function consumeRemoteSessionSync(payload: unknown, handlers: SessionSyncHandlers): void {
  const record = asRecord(payload)
  const sessionId = readName(record?.sessionId)
  if (!record || !sessionId) return
  const snapshot = readRemoteTextSnapshot(record.event)
  const persistId = readName(record.persistId)
  if (snapshot && !snapshot.truncated && persistId?.trim()) handlers.applyEvent(record)
  if (record.resyncRequired === true) handlers.invalidateHistory(sessionId)
}
