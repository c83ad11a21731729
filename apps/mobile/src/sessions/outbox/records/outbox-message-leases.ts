/*
 * Holds a lease on the messages of each session that has outbox records in need of reconciliation.
 * A refresh works out the wanted sessions from the current records, acquires the leases that are
 * missing and then releases those no longer wanted. On the way it puts sessions that the phone is
 * creating into the store if they are not there yet.
 */
import type { MessageWork } from '../../store/messages/session-message-lifecycle'
import type { RemoteSession } from '../../store/remote-session'
import type { RemoteSessionStore } from '../../store/remote-session-store'
import { findOutboxSession, outboxSessionKey } from '../delivery/outbox-sessions'
import { isDurableOutboxSettled, type OutboxRecord } from './outbox-record'

export interface OutboxMessageLeasesOptions {
  isCurrent: () => boolean
  getRecords: () => readonly OutboxRecord[]
  hidden: (record: OutboxRecord) => boolean
  /** True for the first message of a task that does not begin: its row leaves the lists. */
  dismissUnmade: (record: OutboxRecord) => boolean
  sessionOfCreation: (record: OutboxRecord) => RemoteSession | null
  store: Pick<RemoteSessionStore, 'getSessions' | 'upsertDeviceSession' | 'acquireSessionMessageWork'>
  needsReconciliation: (record: OutboxRecord) => boolean
}

/** Keeps the messages of a session for as long as inputs wait for it. */
export function createOutboxMessageLeases(options: OutboxMessageLeasesOptions) {
  const { store } = options
  const leases = new Map<string, MessageWork>()

  function release(isKept: (key: string) => boolean): void {
    for (const [key, lease] of leases) {
      // Deleting the current entry while iterating a Map is allowed and skips none of the others.
      if (isKept(key)) continue
      leases.delete(key)
      lease.release()
    }
  }

  return {
    leases,
    refresh(): void {
      // Once no longer current, a refresh neither acquires nor releases; `dispose` is what lets
      // the remaining leases go.
      if (!options.isCurrent()) return
      const wanted = new Set<string>()
      for (const record of options.getRecords()) {
        const { chat, creation, deviceId, item } = record
        // The order matters: `dismissUnmade` is asked last, so chats, settled and hidden records
        // do not reach it.
        if (chat || isDurableOutboxSettled(record) || options.hidden(record) || options.dismissUnmade(record)) continue
        const isMissing = creation && !creation.isPutAway && !findOutboxSession(record, store.getSessions())
        const created = isMissing && options.sessionOfCreation(record)
        // Comes before the reconciliation test, so a created session is listed even if its record
        // needs no lease.
        if (created) store.upsertDeviceSession(deviceId, creation.deviceName, created)
        if (!options.needsReconciliation(record)) continue
        const key = outboxSessionKey(record)
        wanted.add(key)
        // Records of one session share a key and so a single lease, which stays until the last of
        // them stops needing it.
        if (!leases.has(key)) leases.set(key, store.acquireSessionMessageWork(item.sessionId, true))
      }
      release((key) => wanted.has(key))
    },
    dispose: () => release(() => false),
  }
}
