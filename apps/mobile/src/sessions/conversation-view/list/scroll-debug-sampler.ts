const SAMPLE_EVERY_MS = 250

/** Thins out what a steady scroll would log; a change of state is told at once. */
export function createScrollDebugSampler(now: () => number = () => performance.now()) {
  let sampledAt = Number.NEGATIVE_INFINITY
  let sampledCode = -1
  return (code: number, force: boolean): boolean => {
    const time = now()
    if (!force && code === sampledCode && time - sampledAt < SAMPLE_EVERY_MS) return false
    sampledAt = time
    sampledCode = code
    return true
  }
}
