/*
 * Stands between a delivery and the session it is meant for. `canRun` tells whether a record may
 * be worked on now, `sessionPolicy` what is to become of it, and `invokeOwned` wraps each call in
 * checks of account, record and session. Session reads go through one short-lived cache, `reads`,
 * so that steps of the same pass share a request.
 */
import type { DeviceInvokeOptions } from '@/device-link/provider/device-link-types'
import { CodedError } from '@/lib/coded-error'
import { isOpenCreation } from '../../new-session/creation/creation-records'
import type { RemoteSession } from '../../store/remote-session'
import { isDurableOutboxSettled, type OutboxRecord } from '../records/outbox-record'
import { outboxDeliveryId } from './outbox-delivery'
import { findOutboxSession, outboxSessionIsHidden, zephynMakeOutboxPolicy } from './outbox-sessions'

const SINGLE_READ_MS = 2_000

export type GuardedInvoke = <Result>(
  deviceId: string,
  channel: string,
  args?: unknown[],
  options?: DeviceInvokeOptions,
) => Promise<Result>

export interface OutboxSessionAccessOptions {
  getSessions: () => readonly RemoteSession[]
  readSession: (record: OutboxRecord) => Promise<RemoteSession | null>
  /** Throws when another account is served. */
  guard: () => void
  getRecords: () => readonly OutboxRecord[]
  invoke: GuardedInvoke
  isForeground: () => boolean
  needsReconciliation: (record: OutboxRecord) => boolean
  canConnect: (deviceId: string) => boolean
  hasCreationTask: (sessionId: string) => boolean
  isCurrent: () => boolean
  now?: () => number
}

/** How a delivery reaches the session of a record: never for a record that has changed, an account that has left. */
export function createOutboxSessionAccess(options: OutboxSessionAccessOptions) {
  const { getSessions, getRecords, guard, isCurrent, now = Date.now } = options
  const reads = new Map<string, { at: number; session: Promise<RemoteSession | null> }>()
  const hidden = (record: OutboxRecord) => outboxSessionIsHidden(record, getSessions())

  function check(record: OutboxRecord): void {
    guard()
    // Compares objects, so a record that was replaced in the outbox is stale even if its ids are
    // the same.
    if (!getRecords().includes(record)) throw new CodedError('OUTBOX_STALE_WRITE')
    if (hidden(record)) throw new CodedError('OUTBOX_SESSION_DISABLED')
  }

  function readSessionOnce(record: OutboxRecord): Promise<RemoteSession | null> {
    // Age counts from the start of the read: one begun at 1,000 ms is shared at 2,999 and dropped
    // at 3,000, even if it has not answered yet.
    for (const [id, { at }] of reads) if (now() - at >= SINGLE_READ_MS) reads.delete(id)
    const id = outboxDeliveryId(record)
    const shared = reads.get(id)
    if (shared) return shared.session
    const read = { at: now(), session: options.readSession(record) }
    reads.set(id, read)
    // A failure is not kept, so the next caller asks again. The comparison stops a late failure
    // from removing a newer read; callers still get the rejection through `read.session`.
    read.session.catch(() => {
      if (reads.get(id) === read) reads.delete(id)
    })
    return read.session
  }

  return {
    hidden,
    readSessionOnce,

    invokeOwned:
      (record: OutboxRecord) =>
      async <Result>(deviceId: string, channel: string, args?: unknown[]): Promise<Result> => {
        check(record)
        // The record can change while the link opens, so it is checked again right before the call
        // is written, and once more before the answer is used.
        const answer = await options.invoke<Result>(deviceId, channel, args, { preSend: () => check(record) })
        check(record)
        return answer
      },

    canRun(record: OutboxRecord): boolean {
      if (record.chat || !options.isForeground()) return false
      // These pass without a connection or any of the conditions below, but still only in the
      // foreground.
      if (hidden(record) || isDurableOutboxSettled(record)) return true
      const { sessionId } = record.item
      return (
        !record.suspended &&
        !isOpenCreation(record) &&
        options.needsReconciliation(record) &&
        options.canConnect(record.deviceId) &&
        !options.hasCreationTask(sessionId)
      )
    },

    sessionPolicy: (record: OutboxRecord) =>
      zephynMakeOutboxPolicy(record, {
        knownSession: () => findOutboxSession(record, getSessions()),
        readSession: () => readSessionOnce(record),
        isCurrent: () => isCurrent() && getRecords().includes(record),
      }),
  }
}
