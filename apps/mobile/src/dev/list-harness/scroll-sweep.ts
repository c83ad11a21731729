export interface ScrollSweepOptions {
  label: string
  fromY: number
  toY: number
  /** The direction follows from where it begins and ends. */
  pxPerFrame: number
  /** Frames that are not counted yet. */
  warmup?: number
  maxFrames?: number
  scrollTo(y: number): void
  onDone(result: ScrollSweepResult): void
}
export interface ScrollSweepResult {
  label: string
  frames: number
  durationMs: number
  avgMs: number
  p50: number
  p95: number
  p99: number
  maxMs: number
  /** Frames that took longer than so many milliseconds. */
  jank32: number
  jank50: number
  fps: number
}

const tenth = (value: number) => Math.round(value * 10) / 10

/** Scrolls a list one step with each frame of the display, and tells how long the frames took. Returns what ends it early. */
export function runScrollSweep(options: ScrollSweepOptions): () => void {
  const { fromY, toY, warmup = 3, maxFrames = 400, scrollTo } = options
  const direction = toY >= fromY ? 1 : -1
  const step = Math.abs(options.pxPerFrame) * direction
  const samples: number[] = []
  let y = fromY
  let last: number | null = null
  let startedAt = 0
  let count = 0
  let frame = requestAnimationFrame(next)

  function next(now: number): void {
    if (last === null) {
      last = now
      scrollTo(fromY)
      frame = requestAnimationFrame(next)
      return
    }
    count += 1
    if (count > warmup) {
      if (samples.length === 0) startedAt = last
      samples.push(now - last)
    }
    last = now
    y += step
    if ((y - toY) * direction >= 0 || count >= maxFrames + warmup) {
      options.onDone(summarize(options.label, samples, samples.length > 0 ? now - startedAt : 0))
      return
    }
    scrollTo(y)
    frame = requestAnimationFrame(next)
  }
  return () => cancelAnimationFrame(frame)
}

function summarize(label: string, samples: readonly number[], duration: number): ScrollSweepResult {
  const sorted = [...samples].sort((a, b) => a - b)
  const { length } = sorted
  const at = (share: number) => tenth(sorted[Math.min(length - 1, Math.floor(share * length))] ?? 0)
  const longerThan = (ms: number) => samples.filter((sample) => sample > ms).length
  return {
    ...{ label, frames: length, durationMs: Math.round(duration) },
    avgMs: length > 0 ? tenth(samples.reduce((sum, sample) => sum + sample, 0) / length) : 0,
    ...{ p50: at(0.5), p95: at(0.95), p99: at(0.99), maxMs: tenth(sorted.at(-1) ?? 0) },
    ...{ jank32: longerThan(32), jank50: longerThan(50), fps: duration > 0 ? tenth((length / duration) * 1_000) : 0 },
  }
}
