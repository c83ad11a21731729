/*
 * Describes an input returned by the computer's queue and guards the members that the phone relies
 * on before a value is treated as one.
 */
import { asRecord, readName, type UnknownRecord } from '@/lib/read-record'

/** An input as the computer's queue returns it. */
export interface QueuedRemoteMessage extends UnknownRecord {
  clientId: string
  text: string
  persistedContent: string
  model: string
  workingDir: string
  chatMessage: UnknownRecord & { role: 'user' }
  createOpts: UnknownRecord
}

export function isQueuedRemoteMessage(value: unknown): value is QueuedRemoteMessage {
  const record = asRecord(value)
  if (!record || !readName(record.clientId)) return false
  const { text, persistedContent, model, workingDir } = record
  // Empty strings pass: only the type counts here, while `clientId` must also satisfy `readName`.
  if ([text, persistedContent, model, workingDir].some((member) => typeof member !== 'string')) return false
  return asRecord(record.createOpts) !== null && asRecord(record.chatMessage)?.role === 'user'
}
