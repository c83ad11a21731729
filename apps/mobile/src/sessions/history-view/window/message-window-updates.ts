/** How a list answers to a change of the messages behind it. */
export interface MessageWindowUpdate {
  /**
   * Only the two kinds that add rows above the old ones carry an anchor.
   */
  kind: 'initial' | 'unchanged' | 'appended-tail' | 'prepended-older' | 'expanded-both-ends' | 'replaced'
  /** The row that must not move on the screen. */
  anchorKey: string | null
  autoFollowTarget: 'content-end' | 'none'
  preserveVisibleAnchor: boolean
  shouldAutoFollow: boolean
  showNewMessageIndicator: boolean
}
interface LastKeys {
  previousLastKey: string | null | undefined
  nextLastKey: string | null | undefined
  wasNearBottom: boolean
}

/**
 * With no previous last key the list follows even when it was not near the bottom.
 */
export function shouldAutoFollowMessages({ previousLastKey, nextLastKey, wasNearBottom }: LastKeys): boolean {
  return !previousLastKey || (previousLastKey !== nextLastKey && wasNearBottom)
}

export function shouldShowNewMessageIndicator({ previousLastKey, nextLastKey, wasNearBottom }: LastKeys): boolean {
  return !!previousLastKey && !!nextLastKey && previousLastKey !== nextLastKey && !wasNearBottom
}

/** Where the one list stands in the other as a whole; -1 when it doesn't. */
function runPosition(keys: readonly string[], run: readonly string[]): number {
  // Tries the latest position first. A run longer than the list starts below zero, so the loop is
  // skipped.
  for (let at = keys.length - run.length; at >= 0; at--)
    if (run.every((key, offset) => keys[at + offset] === key)) return at
  return -1
}

export function evaluateMessageWindowUpdate(change: {
  previousKeys: readonly string[]
  nextKeys: readonly string[]
  wasNearBottom: boolean
}): MessageWindowUpdate {
  const { previousKeys, nextKeys, wasNearBottom } = change
  const update = (
    kind: MessageWindowUpdate['kind'],
    follows: boolean,
    showNewMessageIndicator: boolean,
    anchorKey: string | null = null,
  ): MessageWindowUpdate => ({
    ...{ kind, anchorKey, showNewMessageIndicator },
    autoFollowTarget: follows ? 'content-end' : 'none',
    preserveVisibleAnchor: anchorKey !== null,
    shouldAutoFollow: follows,
  })
  const [anchor] = previousKeys
  // No previous rows means a first fill, which goes to the end wherever the list stood.
  if (anchor === undefined)
    return nextKeys.length > 0 ? update('initial', true, false) : update('unchanged', false, false)
  const hasNewTail = previousKeys.at(-1) !== nextKeys.at(-1)
  const isLonger = nextKeys.length > previousKeys.length
  // Must come before the search below: [a, b] to [a, b, c] would otherwise be found at 0 and pass
  // for growth at both ends.
  if (isLonger && previousKeys.every((key, at) => key === nextKeys[at]))
    return update('appended-tail', wasNearBottom, !wasNearBottom)
  const at = runPosition(nextKeys, previousKeys)
  // Found whole in a list that is no longer than itself, so the keys are equal.
  if (at >= 0 && !isLonger) return update('unchanged', false, false)
  // [c, d] in [a, b, c, d] stands at 2, which is 4 - 2: everything new is above, so c is held in
  // place.
  if (at >= 0 && at === nextKeys.length - previousKeys.length) return update('prepended-older', false, false, anchor)
  const follows = hasNewTail && wasNearBottom
  // [b] in [a, b, c] stands at 1, not 2, so there are new rows on both sides.
  if (at >= 0) return update('expanded-both-ends', follows, hasNewTail && !wasNearBottom, anchor)
  // A list that became empty has a new tail too, but no message to point to.
  return update('replaced', follows, hasNewTail && nextKeys.length > 0 && !wasNearBottom)
}
