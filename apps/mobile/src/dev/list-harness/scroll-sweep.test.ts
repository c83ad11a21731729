/*
 * Drives the sweep with a hand-made display, so that frame times and the resulting figures are
 * exact. The helper replaces the two global frame functions, draws one frame to set the start
 * time, and then one for each given length.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { runScrollSweep, type ScrollSweepResult } from './scroll-sweep'

/** A display whose frames take as long as the test says. */
function sweep(
  lengths: readonly number[],
  options: { fromY?: number; toY: number; warmup?: number; maxFrames?: number },
) {
  // At most one frame waits at a time, which is why a constant id is enough and cancelling needn't
  // look at it.
  let pending: ((now: number) => void) | null = null
  vi.stubGlobal('requestAnimationFrame', (callback: (now: number) => void) => {
    pending = callback
    return 1
  })
  vi.stubGlobal('cancelAnimationFrame', () => {
    pending = null
  })
  onTestFinished(() => void vi.unstubAllGlobals())
  const offsets: number[] = []
  let result: ScrollSweepResult | null = null
  const cancel = runScrollSweep({
    ...{ label: 'list', fromY: 0, pxPerFrame: 10, scrollTo: (y: number) => void offsets.push(y) },
    onDone(done) {
      result = done
    },
    ...options,
  })
  let now = 0
  const draw = () => {
    const callback = pending
    // Cleared before the call, because the callback may ask for the next frame while it runs.
    pending = null
    callback?.(now)
  }
  draw()
  for (const length of lengths) {
    now += length
    draw()
  }
  return { offsets, cancel, result: () => result, isPending: () => pending !== null }
}

test('frames are counted after the first ones, and the slow ones stand out', () => {
  // The three long frames are the warm-up and must not show in the figures. The rest are 148 of 10
  // ms, one of 60 and one of 40, together 1,580 ms.
  const lengths = [900, 900, 900, ...Array.from({ length: 150 }, (_, at) => (at === 7 ? 60 : at === 9 ? 40 : 10))]
  const { result, isPending } = sweep(lengths, { toY: 1_000_000, maxFrames: 150 })
  expect(result()).toEqual({
    ...{ label: 'list', frames: 150, durationMs: 1_580, avgMs: 10.5, p50: 10, p95: 10, p99: 40, maxMs: 60 },
    ...{ jank32: 2, jank50: 1, fps: 94.9 },
  })
  expect(isPending()).toBe(false)
})

test('a way up is swept upwards; one that ends while it warms up has no figures', () => {
  const { offsets, result } = sweep([16, 16], { fromY: 20, toY: 0 })
  // The second frame reaches 0 and ends the sweep before scrolling there, so 0 is missing. Two
  // frames are also fewer than the three of the warm-up.
  expect(offsets).toEqual([20, 10])
  expect(result()).toMatchObject({ frames: 0, durationMs: 0, avgMs: 0, p99: 0, fps: 0 })
})

test('whoever leaves leaves nothing behind', () => {
  const { cancel, result, isPending } = sweep([16], { toY: 1_000 })
  expect(isPending()).toBe(true)
  cancel()
  expect([isPending(), result()]).toEqual([false, null])
})
