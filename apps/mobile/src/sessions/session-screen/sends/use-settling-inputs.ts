import { useEffect, useState } from 'react'
import type { InputProjection } from '../../composer/queue/input-projection'
import type { QueuedRemoteMessage } from '../../composer/queue/queued-remote-message'
import { computeVanishedQueueItems, mergeSettlingItems } from '../../outbox/queue/settling-inputs'

/** An input that another phone took out leaves the queue in the same way, and no history will ever show it. */
const SETTLING_LIMIT_MS = 15_000

/** Inputs that the agent has taken up and that the history does not show yet: they stay in view in between. */
export function useSettlingInputs(
  { pendingQueue, steeringQueueClientIds }: InputProjection,
  hiddenClientIds: ReadonlySet<string>,
  removedClientIds: ReadonlySet<string>,
): readonly QueuedRemoteMessage[] {
  const [seen, setSeen] = useState({
    queue: pendingQueue,
    steering: steeringQueueClientIds,
    settling: [] as readonly QueuedRemoteMessage[],
  })
  const isChanged = seen.queue !== pendingQueue || seen.steering !== steeringQueueClientIds
  let { settling } = seen
  if (isChanged) {
    const queued = new Set(pendingQueue.map(({ clientId }) => clientId))
    const gone = computeVanishedQueueItems({
      previous: seen.queue,
      current: pendingQueue,
      previousSteeringClientIds: new Set(seen.steering),
      currentSteeringClientIds: new Set(steeringQueueClientIds),
      hiddenClientIds,
      locallyRemovedClientIds: removedClientIds,
    })
    settling = mergeSettlingItems(
      settling.filter(({ clientId }) => !queued.has(clientId)),
      gone,
    )
  }
  const left = settling.filter(({ clientId }) => !hiddenClientIds.has(clientId))
  if (isChanged || left.length !== seen.settling.length)
    setSeen({ queue: pendingQueue, steering: steeringQueueClientIds, settling: left })

  const isSettling = left.length > 0
  useEffect(() => {
    if (!isSettling) return
    const timer = setTimeout(() => setSeen((now) => ({ ...now, settling: [] })), SETTLING_LIMIT_MS)
    return () => clearTimeout(timer)
  }, [isSettling])
  return left
}
