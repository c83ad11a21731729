/*
 * Checks the measured speed of a transfer against a clock set by hand, and then the text made from
 * such samples.
 */
import { expect, test } from 'vitest'
import { createTransferProgressMeter, formatTransferProgress } from './transfer-progress'

test('the speed is that of the last seconds, and begins anew with the transfer', () => {
  let now = 0
  const measure = createTransferProgressMeter(3_000, () => now)
  const at = (ms: number, loaded: number) => {
    now = ms
    return measure(loaded, 10_000_000).bytesPerSecond
  }
  expect(at(0, 0)).toBeNull()
  expect(at(1_000, 4_000_000)).toBe(4_000_000)
  // The sample at 0 has left the window, so the one at 1,000 is the base and nothing was loaded
  // since.
  expect(at(4_000, 4_000_000)).toBe(0)
  // Still measured from 1,000: one million bytes in four seconds.
  expect(at(5_000, 5_000_000)).toBe(250_000)
  expect(at(5_100, 0)).toBeNull()
})

test('a size that nobody said and a speed that is none are left out', () => {
  expect(formatTransferProgress({ loaded: 512, total: 1_024, bytesPerSecond: 0 })).toBe('50%')
  expect(formatTransferProgress({ loaded: 2_048, total: 0, bytesPerSecond: 1_024 })).toBe('2.0 KB · 1.0 KB/s')
  expect(formatTransferProgress({ loaded: 3_000, total: 1_024, bytesPerSecond: null })).toBe('100%')
})
