import type { OutboxPatch } from '../records/durable-outbox'
import { isDurableOutboxUnsent, type OutboxRecord } from '../records/outbox-record'

/** The user tries again. What may have arrived is looked for first. */
export const retriedOutboxInput = ({ prepared }: OutboxRecord): OutboxPatch => ({
  state: prepared ? 'confirming' : 'queued',
  error: undefined,
})

/** The user takes an input back; once an attempt has begun, its computer has a say in it. */
export const withdrawnOutboxInput = (record: OutboxRecord): OutboxPatch =>
  isDurableOutboxUnsent(record)
    ? { state: 'host-owned', cleanupOutcome: 'cancelled', cancelRequested: true, error: undefined }
    : { state: 'confirming', cancelRequested: true }
