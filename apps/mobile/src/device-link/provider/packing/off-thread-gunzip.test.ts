/*
 * Checks which packets reach the worker and what happens when it stays silent. The worker is a
 * mock, so its calls can be counted, and a manual clock lets the wait pass without real time.
 */
import { gzipSync } from 'node:zlib'
import { expect, test, vi } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { gunzipBase64Worklet } from './gunzip-worklet'
import { createOffThreadGunzip, type GunzipSchedule, gzipUncompressedSizeHint } from './off-thread-gunzip'

const pack = (text: string) => gzipSync(text).toString('base64')
/**
 * Repetition packs into a tiny packet, so the choice must rest on the unpacked size, not on the
 * size of the input.
 */
const large = pack('x'.repeat(300_000))

test('what unpacks to much goes to the worker, the rest stays', async () => {
  const worker = vi.fn<GunzipSchedule>(async (base64, maxBytes) => gunzipBase64Worklet(base64, maxBytes))
  const decode = createOffThreadGunzip({ createSchedule: () => worker })
  expect([gzipUncompressedSizeHint(large), gzipUncompressedSizeHint('abc')]).toEqual([300_000, null])
  expect(await decode(pack('small'), 1_000_000)).toBe('small')
  expect(worker).not.toHaveBeenCalled()
  expect((await decode(large, 1_000_000)).length).toBe(300_000)
  expect(worker).toHaveBeenCalledTimes(1)
  // The limit must surface as the same `RangeError` that the direct decoder throws.
  await expect(decode(large, 1000)).rejects.toThrow(RangeError)
})

test('a worker that does not answer is given up for good, and the answer still comes', async () => {
  const clock = new ManualClock()
  // A promise that never settles stands for the silent worker.
  const worker = vi.fn(() => new Promise<never>(() => {}))
  const decode = createOffThreadGunzip({ createSchedule: () => worker, clock })
  const first = decode(large, 1_000_000)
  await clock.advance(10_000)
  expect((await first).length).toBe(300_000)
  expect((await decode(large, 1_000_000)).length).toBe(300_000)
  // One call for two packets: the second was decoded without asking the worker again, and nothing
  // is left pending on the clock.
  expect([worker.mock.calls.length, clock.pending]).toEqual([1, 0])
})
