import { useEffect, useState, useSyncExternalStore } from 'react'
import { unresponsiveDevicesStore } from '@/device-link/provider/unresponsive-devices'
import { hasActiveOutboxHandoff } from '../../outbox/delivery/handoff-conditions'
import type { OutboxRecord } from '../../outbox/records/outbox-record'
import type { SessionPlace } from '../session-place'

/** The news that the agent has begun comes a little after the message that it begins with. */
const BEGINNING_MS = 600

/** True from the send until the agent can have begun, unless something stands in the way. */
export function useAgentAwaited(
  records: readonly OutboxRecord[],
  place: SessionPlace,
  isWithinReach: boolean,
  arrivedClientIds: ReadonlySet<string>,
): boolean {
  const unresponsive = useSyncExternalStore(unresponsiveDevicesStore.subscribe, unresponsiveDevicesStore.getSnapshot)
  const connection = {
    relayOnline: isWithinReach,
    targetAvailable: isWithinReach,
    deviceUnresponsive: unresponsive.has(place.deviceId),
    autoRecoveringError: false,
    syncInProgress: false,
  }
  const isHandingOver = hasActiveOutboxHandoff(records, place, connection, arrivedClientIds)
  const [isBeginning, setBeginning] = useState(false)
  if (isHandingOver && !isBeginning) setBeginning(true)
  useEffect(() => {
    if (isHandingOver || !isBeginning) return
    const timer = setTimeout(() => setBeginning(false), BEGINNING_MS)
    return () => clearTimeout(timer)
  }, [isHandingOver, isBeginning])
  return isHandingOver || isBeginning
}
