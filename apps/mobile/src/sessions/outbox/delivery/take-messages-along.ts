import type { DurableOutbox } from '../records/durable-outbox'
import { isDurableOutboxHandedOff, isDurableOutboxUnsent } from '../records/outbox-record'

interface Place {
  deviceId: string
  sessionId: string
}

/**
 * What the user wrote to a companion goes where it is now, in another conversation or at a new home: at the old place
 * nobody would read it. Only what certainly never went out; files stay with the message that they lie beside.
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
    .filter((record) => isDurableOutboxUnsent(record) && !record.creation && record.uploads.length === 0)
  for (const record of waiting) {
    const { draftHandoff: _, error: _error, storageSessionId: _place, ...message } = record
    const item = { ...record.item, sessionId: to.sessionId, enqueueError: null }
    // Killed in between, the phone has it twice, but the old place takes nothing any more.
    await outbox.add({ ...message, deviceId: to.deviceId, item, state: 'queued' })
    await outbox.remove(record)
  }
}
