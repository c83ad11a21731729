/*
 * Turns the parameters of an address into bounded options, and runs one measured scroll once the
 * list is ready. Polling leads to a jump to the top, a short rest and then the sweep, whose result
 * is logged and told to the caller. The function that is returned ends whichever of these stages
 * is under way.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { log } from '@/lib/log'
import { runScrollSweep, type ScrollSweepResult } from './scroll-sweep'

export interface HarnessOptions {
  turns: number
  media: boolean
  auto: boolean
  recycle: boolean
  vel: number
  /** Another one begins another run. */
  run: string
}
export interface SweptList {
  /** Null while nothing is laid out. */
  metrics(): { contentHeight: number; viewportHeight: number } | null
  /**
   * Passed on as a bare function, so it must work without its object as this.
   */
  scrollTo(y: number): void
}

const POLL_MS = 200
const LAST_ATTEMPT = 41
const SETTLE_MS = 400
/**
 * Further than a sweep can get: at the top speed of 200, some 150 frames cover about 30,000. The
 * frame limit therefore ends the sweep, and runs at different speeds count equally many frames.
 */
const FAR = 1_000_000
const MAX_FRAMES = 150

function numberOf(text: string | undefined, fallback: number, least: number, most: number): number {
  // Missing text, words and zero all take the fallback, since NaN and 0 are falsy. Fractions are
  // kept.
  return Math.min(most, Math.max(least, Number(text) || fallback))
}
const flag = (value: boolean) => Number(value)

export function readHarnessOptions(params: Record<string, string | undefined>): HarnessOptions {
  return {
    ...{ turns: numberOf(params.turns, 300, 1, 2_000), vel: numberOf(params.vel, 45, 5, 200) },
    ...{ media: params.media !== '0', auto: params.auto === '1', recycle: params.recycle === '1' },
    run: params.run ?? '0',
  }
}
/**
 * Leaves out auto, so whoever restarts runs by this key has to watch auto separately.
 */
export const runKeyOf = ({ turns, media, vel, recycle, run }: HarnessOptions): string =>
  [turns, flag(media), vel, flag(recycle), run].join('|')

/** Waits until the list stands, sweeps it once and writes one line about it. Returns what ends it early. */
export function sweepWhenSettled(
  list: SweptList,
  { turns, media, recycle, vel }: HarnessOptions,
  tell: (status: string, result?: ScrollSweepResult) => void,
  clock: Clock = systemClock,
): () => void {
  let timer: Timer | null = null
  let cancelSweep = () => {}
  const sweep = () => {
    const label = `list=rows turns=${turns} media=${flag(media)} recycle=${flag(recycle)} vel=${vel}`
    cancelSweep = runScrollSweep({
      ...{ label, fromY: 0, toY: FAR, pxPerFrame: vel, maxFrames: MAX_FRAMES, scrollTo: list.scrollTo },
      onDone(result) {
        log('info', 'performance', lineOf(result))
        tell('done', result)
      },
    })
  }
  const poll = (attempt: number) => {
    const found = list.metrics()
    // Rows may still be arriving, so the content must be more than twice as high as the screen
    // before it counts as ready.
    if (found && found.viewportHeight > 0 && found.contentHeight > 2 * found.viewportHeight) {
      tell(`sweeping top→down @${vel}px/f`)
      list.scrollTo(0)
      timer = clock.setTimeout(sweep, SETTLE_MS)
    } else if (attempt >= LAST_ATTEMPT) tell('list never settled')
    else timer = clock.setTimeout(() => poll(attempt + 1), POLL_MS)
  }
  // The first look happens at once, so tell can be called before the caller has the function that
  // ends the run.
  poll(0)
  return () => {
    clock.clearTimeout(timer)
    cancelSweep()
  }
}

export function lineOf(result: ScrollSweepResult): string {
  const { label, frames, durationMs, fps, avgMs, p50, p95, p99, maxMs, jank32, jank50 } = result
  const figures = { frames, dur: `${durationMs}ms`, fps, avg: avgMs, p50, p95, p99, max: maxMs }
  const fields = Object.entries({ ...figures, 'jank>32ms': jank32, 'jank>50ms': jank50 })
  return `[PERF] ${label} | ${fields.map(([name, value]) => `${name}=${value}`).join(' ')}`
}
