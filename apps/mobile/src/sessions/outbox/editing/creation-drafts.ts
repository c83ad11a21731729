import { dismissRecoveredPrecreatedSession } from '../../new-session/creation-tasks'
import type { OutboxPatch } from '../records/durable-outbox'
import { activateCurrentOutbox, getCurrentMobileOutboxRecords, mobileDurableOutbox } from '../records/mobile-outbox'
import type { OutboxRecord } from '../records/outbox-record'

interface CreatedSession {
  deviceId: string
  sessionId: string
  originalWorkingDir?: string
}

const belongsTo =
  ({ deviceId, sessionId }: CreatedSession) =>
  (record: OutboxRecord) =>
    record.deviceId === deviceId && record.item.sessionId === sessionId && record.creation !== undefined

/** Holds back the first message of a session while its place on the computer is cleared away. */
export async function suspendCreationDraftForCleanup(session: CreatedSession): Promise<void> {
  const check = await activateCurrentOutbox()
  for (const record of getCurrentMobileOutboxRecords().filter(belongsTo(session))) {
    check()
    if (!record.suspended) await mobileDurableOutbox.update(record, { suspended: true })
  }
  check()
}

/** Nothing of it was ever sent: it can be written anew. */
const cancelledCreation = ({ creation }: OutboxRecord, originalWorkingDir?: string): OutboxPatch => ({
  state: 'failed',
  suspended: true,
  creation: creation && {
    ...creation,
    cancelled: true,
    ...(originalWorkingDir !== undefined && { originalWorkingDir }),
  },
  prepared: undefined,
  template: undefined,
  enqueueStarted: undefined,
  sendAtMs: undefined,
  cancelRequested: undefined,
  cleanupOutcome: undefined,
})

export async function persistCancelledCreationDraft(session: CreatedSession): Promise<void> {
  const check = await activateCurrentOutbox()
  for (const record of mobileDurableOutbox.getSnapshot().filter(belongsTo(session))) {
    check()
    await mobileDurableOutbox.update(record, cancelledCreation(record, session.originalWorkingDir))
  }
  check()
}

const holds = new Map<string, number>()

/** While a creation is worked on, its messages stay. Returns the release; only its first call counts. */
export function holdDurableOutboxCreation(sessionId: string): () => void {
  holds.set(sessionId, (holds.get(sessionId) ?? 0) + 1)
  let isReleased = false
  return () => {
    if (isReleased) return
    isReleased = true
    const left = (holds.get(sessionId) ?? 1) - 1
    if (left > 0) holds.set(sessionId, left)
    else holds.delete(sessionId)
  }
}
export const isDurableOutboxCreationHeld = (sessionId: string): boolean => holds.has(sessionId)

/** The place that was made for a session on the computer is gone: its first message can be written anew. */
export async function completePrecreatedWorktreeRecovery(session: CreatedSession): Promise<void> {
  await persistCancelledCreationDraft(session)
  dismissRecoveredPrecreatedSession(session)
}
