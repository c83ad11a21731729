export interface PullThroughEvent {
  id: number
  active: boolean
  /** Both on the screen: the top of the composer where the finger came in, and the finger now. */
  startY: number
  y: number
  successful: boolean
}

/** The finger moves down and has reached the composer. */
export function shouldHandOffToComposer(finger: { y: number; previousY: number; composerTop: number }): boolean {
  'worklet'
  return finger.y > finger.previousY && finger.y >= finger.composerTop
}

/** The composer follows only below the line where it took over. */
export function composerPullTranslation({ y, startY }: { y: number; startY: number }): number {
  'worklet'
  return Math.max(0, y - startY)
}

/** On Android watching touches costs the list a little of its own, so it is done only while there is something to pull. */
export const resolvePullThroughAttach = (state: { android: boolean; armed: boolean; busy: boolean }): boolean =>
  !state.android || state.armed || state.busy
