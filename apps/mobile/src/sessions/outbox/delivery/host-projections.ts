import { asRecord } from '@/lib/read-record'
import { remoteSessionStore } from '../../store/remote-session-store'
import type { OutboxRecord } from '../records/outbox-record'
import type { DeliveryProjection } from './delivery-steps'
import { outboxSessionKey } from './outbox-sessions'

/** What computers have said of their queues, so that a send does not have to ask first. Good for one connection. */
export function createHostProjections(connectionEpoch: (deviceId: string) => number) {
  /** Computers that take each input once, and the connection in which they said so. */
  const deliveryEpochs = new Map<string, number>()
  const clearBoundaries = new Map<string, { epoch: number; value: number | null }>()
  const authorities = new Map<string, { authority: number; remote: number }>()

  return {
    known(record: OutboxRecord): DeliveryProjection | undefined {
      const { deviceId } = record
      const epoch = connectionEpoch(deviceId)
      const boundary = clearBoundaries.get(outboxSessionKey(record))
      if (deliveryEpochs.get(deviceId) !== epoch || boundary?.epoch !== epoch) return undefined
      captureAuthority(record)
      return { pendingQueue: [], inputDeliveryVersion: 1, clearBoundaryMs: boundary.value }
    },

    /** What the queue looks like now: called before it is asked for. */
    captureAuthority,

    apply(record: OutboxRecord, value: unknown): void {
      const projection = asRecord(value)
      const key = outboxSessionKey(record)
      if (projection) {
        const epoch = connectionEpoch(record.deviceId)
        const { clearBoundaryMs, inputDeliveryVersion } = projection
        if (inputDeliveryVersion === 1) deliveryEpochs.set(record.deviceId, epoch)
        if (clearBoundaryMs === null || Number.isFinite(clearBoundaryMs))
          clearBoundaries.set(key, { epoch, value: clearBoundaryMs as number | null })
      }
      const captured = authorities.get(key)
      authorities.delete(key)
      if (captured && projection)
        remoteSessionStore.setInputProjectionIfCurrent(
          record.item.sessionId,
          projection,
          captured.authority,
          captured.remote,
        )
    },
  }

  function captureAuthority(record: OutboxRecord): void {
    const { sessionId } = record.item
    authorities.set(outboxSessionKey(record), {
      authority: remoteSessionStore.captureInputProjectionAuthorityEpoch(sessionId),
      remote: remoteSessionStore.captureInputProjectionRemoteEpoch(sessionId),
    })
  }
}
