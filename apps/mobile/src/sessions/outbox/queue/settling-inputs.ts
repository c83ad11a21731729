/**
 * Works out which inputs have left the queue but are not yet in the history, and keeps them in a
 * settling list. computeVanishedQueueItems compares two snapshots of the queue,
 * settleEnqueueResult applies it to one input once its acceptance is known, and mergeSettlingItems
 * skips client ids already listed. The lists passed in are not modified.
 */
interface Queued {
  clientId: string
}
export interface SettlingContext<Item extends Queued> {
  previous: readonly Item[]
  current: readonly Item[]
  previousSteeringClientIds: ReadonlySet<string>
  currentSteeringClientIds: ReadonlySet<string>
  /** The history shows these already. */
  hiddenClientIds: ReadonlySet<string>
  locallyRemovedClientIds: ReadonlySet<string>
}

/** Inputs that have left the queue for the agent. One that went from the middle was taken out by somebody. */
export function computeVanishedQueueItems<Item extends Queued>(context: SettlingContext<Item>): Item[] {
  const { previous, current, previousSteeringClientIds, currentSteeringClientIds } = context
  const there = new Set(current.map(({ clientId }) => clientId))
  const firstLeft = previous.findIndex(({ clientId }) => there.has(clientId))
  // With a, b, c, d before and c now, a and b form the head run; d went from behind c and counts
  // only if it was being steered. With nothing left, the whole old queue is the head run.
  const headRun = firstLeft < 0 ? previous.length : firstLeft
  return previous.filter(({ clientId }, at) => {
    if (there.has(clientId)) return false
    if (context.hiddenClientIds.has(clientId) || context.locallyRemovedClientIds.has(clientId)) return false
    return at < headRun || previousSteeringClientIds.has(clientId) || currentSteeringClientIds.has(clientId)
  })
}

export function mergeSettlingItems<Item extends Queued>(
  settling: readonly Item[],
  additions: readonly Item[],
): readonly Item[] {
  const known = new Set(settling.map(({ clientId }) => clientId))
  const added = additions.filter(({ clientId }) => !known.has(clientId))
  // Returning the same array when nothing is new lets a caller compare by identity.
  return added.length > 0 ? [...settling, ...added] : settling
}

export function settleEnqueueResult<Item extends Queued>(
  settling: readonly Item[],
  item: Item,
  accepted: boolean,
  context: SettlingContext<Item>,
): readonly Item[] {
  if (!accepted) return settling.filter(({ clientId }) => clientId !== item.clientId)
  const gone = computeVanishedQueueItems(context).filter(({ clientId }) => clientId === item.clientId)
  return mergeSettlingItems(settling, gone)
}
