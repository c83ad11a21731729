import { isDurableOutboxHandedOff, type OutboxRecord } from '@/sessions/outbox/records/outbox-record'

interface HomeLink {
  /** The phone itself is connected. */
  relayOnline: boolean
  /** False when the home is known to be away. */
  targetAvailable: boolean | undefined
  deviceUnresponsive: boolean
}

/** The next message to a companion lies in the phone because the companion's home can't be reached. */
export function isMessageWaitingForCloudHome(
  records: readonly OutboxRecord[],
  target: { deviceId: string; sessionId: string },
  { relayOnline, targetAvailable, deviceUnresponsive }: HomeLink,
): boolean {
  if (!relayOnline || (targetAvailable !== false && !deviceUnresponsive)) return false
  const next = records.find(
    (record) =>
      record.deviceId === target.deviceId &&
      record.item.sessionId === target.sessionId &&
      !record.cleanupOutcome &&
      !isDurableOutboxHandedOff(record),
  )
  return next !== undefined && /^(queued|sending)$/.test(next.state) && !next.cancelRequested && !next.suspended
}
