import type { DurableOutbox } from '../records/durable-outbox'
import {
  isDurableOutboxHandedOff,
  isDurableOutboxUnsent,
  type OutboxRecord,
  type RetainedUpload,
} from '../records/outbox-record'
import { durableOutboxUploadUri, removeOutboxFiles, retainOutboxFile } from '../records/retained-files'

interface Place {
  deviceId: string
  sessionId: string
}

/**
 * What the user wrote to a companion goes where it is now, in another conversation or at a new home: at the old place
 * nobody would read it. Only what certainly never went out.
 */
export async function takeMessagesAlong(
  outbox: Pick<DurableOutbox, 'getSnapshot' | 'add' | 'remove'>,
  from: Place,
  to: Place,
): Promise<void> {
  const waiting = outbox
    .getSnapshot()
    .filter(({ deviceId, item }) => deviceId === from.deviceId && item.sessionId === from.sessionId)
    .filter((record) => !isDurableOutboxHandedOff(record) && !record.cancelRequested)
    .filter((record) => isDurableOutboxUnsent(record) && !record.creation)
  for (const record of waiting) {
    const { draftHandoff: _, error: _error, storageSessionId: _place, ...message } = record
    const item = { ...record.item, sessionId: to.sessionId, enqueueError: null }
    const place = { accountId: record.accountId, deviceId: to.deviceId, item }
    const uploads = await copyFiles(record, place)
    // Without its files it would say something else.
    if (!uploads) continue
    const isElsewhere = uploads.length > 0 && to.deviceId !== from.deviceId
    // Killed in between, the phone has it twice, but the old place takes nothing any more.
    await outbox.add({ ...message, ...place, uploads, ...(isElsewhere && { refreshUploads: true }), state: 'queued' })
    await outbox.remove(record)
    if (uploads.length > 0) await removeOutboxFiles(record).catch(() => undefined)
  }
}

type NewPlace = Parameters<typeof retainOutboxFile>[0]

/** The kept copies lie beside their message; null when one of them is gone. */
async function copyFiles(record: OutboxRecord, place: NewPlace): Promise<RetainedUpload[] | null> {
  try {
    const copies: RetainedUpload[] = []
    for (const entry of record.uploads) {
      const copy = await retainOutboxFile(place, entry.slot, { ...entry, uri: durableOutboxUploadUri(record, entry) })
      copies.push(copy)
    }
    return copies
  } catch {
    await removeOutboxFiles(place).catch(() => undefined)
    return null
  }
}
