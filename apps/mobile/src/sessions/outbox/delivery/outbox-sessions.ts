/*
 * Answers questions about a record's session and its computer without keeping any state. The
 * policy uses the session already known if that tells enough, and otherwise asks through the
 * `access` it is given. Doubt leads to 'wait', not to a lost input.
 */
import type { DeviceLinkContextValue } from '@/device-link/provider/device-link-types'
import { isZephynMakeSource, ZEPHYN_MAKE_ENABLED } from '@/labels/tasks/make-feature'
import type { RemoteSession } from '../../store/remote-session'
import { isDurableOutboxHandedOff, type OutboxRecord } from '../records/outbox-record'
import type { OutboxSessionPolicy } from './delivery-steps'

/**
 * JSON keeps the two ids apart whatever characters they contain, which a plain separator would
 * not.
 */
export const outboxSessionKey = ({ deviceId, item }: OutboxRecord): string => JSON.stringify([deviceId, item.sessionId])

export const findOutboxSession = (
  { deviceId, item }: OutboxRecord,
  sessions: readonly RemoteSession[],
): RemoteSession | undefined =>
  sessions.find(({ id, deviceLinkDeviceId }) => id === item.sessionId && deviceLinkDeviceId === deviceId)

/** The session belongs to a feature that this edition does not have. */
export const outboxSessionIsHidden = (record: OutboxRecord, sessions: readonly RemoteSession[]): boolean =>
  !ZEPHYN_MAKE_ENABLED && isZephynMakeSource(findOutboxSession(record, sessions)?.source)

export function canConnectOutboxPeer(
  link: Pick<DeviceLinkContextValue, 'status' | 'getPresenceAvailability'> &
    Partial<Pick<DeviceLinkContextValue, 'getConnectionState'>>,
  deviceId: string,
): boolean {
  const status = link.getConnectionState?.(deviceId).status ?? link.status
  // Only an explicit false rules a computer out; unknown presence still allows an attempt.
  return status === 'online' && link.getPresenceAvailability(deviceId) !== false
}

/**
 * A handed-off record still needs its session while a cancellation is pending or the caller says
 * it is open.
 */
export const outboxNeedsReconciliation = (record: OutboxRecord, isOpen: boolean): boolean =>
  !isDurableOutboxHandedOff(record) || record.cancelRequested === true || isOpen

/** Whether an input may go to its session at all; of a session that nobody knows yet, its computer is asked. */
export async function zephynMakeOutboxPolicy(
  { item }: OutboxRecord,
  access: {
    knownSession: () => RemoteSession | undefined
    readSession: () => Promise<RemoteSession | null | undefined>
    isCurrent: () => boolean
  },
): Promise<OutboxSessionPolicy> {
  if (ZEPHYN_MAKE_ENABLED) return 'deliver'
  let session: RemoteSession | null | undefined = access.knownSession()
  // A known session without a `source` cannot be judged, so it is read from the computer as well.
  if (!session || session.id !== item.sessionId || session.source === undefined) {
    try {
      session = await access.readSession()
    } catch {
      return 'wait'
    }
  }
  // The account or record may have changed during the read. A null session also ends here, so only
  // a session that was really found can lead to 'discard'.
  if (!access.isCurrent() || session?.id !== item.sessionId) return 'wait'
  return isZephynMakeSource(session.source) ? 'discard' : 'deliver'
}
