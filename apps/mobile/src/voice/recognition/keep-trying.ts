import { type Clock, sleep, systemClock } from '@/lib/clock'

interface Patience {
  /** No further attempt begins after so long. */
  forMs: number
  pauseMs?: number
  /** Another attempt would meet the same answer. */
  isFinal(error: unknown): boolean
  isWanted(): boolean
  clock?: Clock
}

/** A network that is away comes back: goes on trying until the attempt succeeds or patience ends. */
export async function keepTrying(attempt: () => Promise<void>, patience: Patience): Promise<void> {
  const { forMs, pauseMs = 500, isFinal, isWanted, clock = systemClock } = patience
  const begun = clock.monotonic()
  for (;;) {
    try {
      await attempt()
      return
    } catch (error) {
      if (isFinal(error) || !isWanted() || clock.monotonic() - begun + pauseMs > forMs) throw error
    }
    await sleep(pauseMs, clock)
    if (!isWanted()) return
  }
}
