import type { OpenRecord } from 'tamber-shared/records'
import { asRecord, readName } from '@/lib/read-record'

/** A companion's own work that belongs into the lists, unlike the conversations that it is made of. */
export function isTeammateTask(session: OpenRecord): boolean {
  const companion = asRecord(session.companion)
  if (session.source !== 'bot' || !companion || !readName(companion.id)) return false
  return companion.role === 'routine' || companion.role === 'channel'
}
