import { getMobileAuthOwner } from '@/auth/auth-owner'
import { CodedError, errorCode } from '@/lib/coded-error'
import type { DurableOutbox, OutboxPatch } from '../../outbox/records/durable-outbox'
import {
  isDurableCreationDraft,
  isDurableOutboxSettled,
  type OutboxCreation,
  type OutboxRecord,
  outboxStorageKey,
} from '../../outbox/records/outbox-record'

/**
 * The first message of a new task lies in the outbox from the moment it is sent. Until its computer has the session, the
 * record says how far the creation came:
 * - open: somebody creates the session now, or did when the app ended;
 * - made: the session exists, and the message is delivered like any other;
 * - a draft: the creation has failed, and the text waits to be sent again;
 * - given up: only what the computer may have made of it is left to clear away.
 */
export type CreationRecord = OutboxRecord & { creation: OutboxCreation }

export const isCreation = (record: OutboxRecord): record is CreationRecord => record.creation !== undefined

export const isGivenUpCreation = ({ creation, cancelRequested, cleanupOutcome }: OutboxRecord): boolean =>
  creation?.cancelled === true && cancelRequested === true && !cleanupOutcome

/** Its computer does not have the task, as far as anybody knows. */
export const isUnmadeCreation = (record: OutboxRecord): boolean =>
  isOpenCreation(record) || (isCreation(record) && isDurableCreationDraft(record))

export const isOpenCreation = (record: OutboxRecord): boolean =>
  isCreation(record) &&
  !record.creation.made &&
  !record.prepared &&
  !record.suspended &&
  !record.cancelRequested &&
  !isDurableOutboxSettled(record)

/** The computer may have a session for this that nobody has written to. */
export const mayHaveEmptySession = ({ creation }: OutboxRecord): boolean =>
  creation?.askedAt !== undefined && !creation.made && !creation.sessionGone

export const madeCreation = ({ creation }: CreationRecord): OutboxPatch => ({
  ...{ state: 'queued', suspended: undefined, error: undefined },
  creation: { ...creation, made: true, editReady: undefined, interrupted: undefined },
})

export const failedCreation = ({ creation }: CreationRecord, error: string): OutboxPatch => ({
  ...{ state: 'failed', suspended: true, error },
  creation: { ...creation, editReady: true },
})

/** Nobody wants this one any more; a successor took over its attachments, and perhaps its session. */
export function givenUpCreation(record: CreationRecord, successor?: OutboxRecord): OutboxPatch {
  const cleanupOutcome = successor ? ('accepted' as const) : ('cancelled' as const)
  if (!mayHaveEmptySession(record) || successor?.item.sessionId === record.item.sessionId)
    return { state: 'host-owned', suspended: undefined, cleanupOutcome }
  const creation = { ...record.creation, cancelled: true, keepsUploads: successor !== undefined }
  return { state: 'failed', suspended: true, cancelRequested: true, creation }
}

type Records = Pick<DurableOutbox, 'getSnapshot'>
/** Drafts of each ledger that stand in a composer right now; nobody else touches them. */
const claims = new WeakMap<Records, Map<string, number>>()

export const isBeingEdited = (outbox: Records, record: OutboxRecord): boolean =>
  claims.get(outbox)?.has(outboxStorageKey(record)) === true

export function claimCreationDraft(outbox: Records, record: Parameters<typeof outboxStorageKey>[0]): () => void {
  const key = outboxStorageKey(record)
  const held = claims.get(outbox) ?? new Map<string, number>()
  claims.set(outbox, held)
  held.set(key, (held.get(key) ?? 0) + 1)
  let isClaimed = true
  return () => {
    if (!isClaimed) return
    isClaimed = false
    const left = (held.get(key) ?? 1) - 1
    if (left > 0) held.set(key, left)
    else held.delete(key)
  }
}

export const findStored = (outbox: Pick<DurableOutbox, 'getSnapshot'>, record: OutboxRecord) =>
  outbox.getSnapshot().find((other) => outboxStorageKey(other) === outboxStorageKey(record))

/** Changes the record as it stands by now: others may have written it since it was read. Fails once it is gone. */
export async function changeCreation(
  outbox: Pick<DurableOutbox, 'getSnapshot' | 'update'>,
  record: CreationRecord,
  change: (stored: CreationRecord) => OutboxPatch,
): Promise<CreationRecord> {
  for (;;) {
    const stored = findStored(outbox, record)
    if (!stored || !isCreation(stored) || isDurableOutboxSettled(stored)) throw new CodedError('OUTBOX_STALE_WRITE')
    try {
      return (await outbox.update(stored, change(stored))) as CreationRecord
    } catch (error) {
      if (errorCode(error) !== 'OUTBOX_STALE_WRITE' || findStored(outbox, record) === stored) throw error
    }
  }
}

/** The newest text that waits to be sent again: of a certain task, or for the computer that was chosen last. */
export function findNewSessionEditDraft(
  outbox: Pick<DurableOutbox, 'getSnapshot'>,
  wanted: { sessionId?: string; deviceId?: string },
): CreationRecord | null {
  const { accountKey } = getMobileAuthOwner()
  const fits = (record: OutboxRecord): record is CreationRecord =>
    isCreation(record) &&
    record.accountId === accountKey &&
    isDurableCreationDraft(record) &&
    !isBeingEdited(outbox, record) &&
    (!wanted.sessionId || record.item.sessionId === wanted.sessionId) &&
    (!wanted.deviceId || (record.creation.edited?.device?.deviceId ?? record.deviceId) === wanted.deviceId)
  return outbox.getSnapshot().findLast(fits) ?? null
}
