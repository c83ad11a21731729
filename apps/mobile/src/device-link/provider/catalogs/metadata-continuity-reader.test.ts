/*
 * Checks when the reader answers with its kept copy and when it refuses to. createReader sets up
 * one reader on a manual clock, and its read helper uses the same scope and kind throughout, so
 * successive reads in a test build on the same entry.
 */
import { expect, test, vi } from 'vitest'
import { CodedError } from '@/lib/coded-error'
import { createDeferred } from '@/lib/deferred'
import { ManualClock, settle } from '@/lib/manual-clock'
import { MetadataContinuityReader } from './metadata-continuity-reader'

function createReader() {
  const clock = new ManualClock()
  const onDenied = vi.fn()
  // Any other code, such as ACCESS_REVOKED, counts as a denial.
  const retryable = (error: unknown) => (error as CodedError).code === 'NETWORK_ERROR'
  const reader = new MetadataContinuityReader({ retryable, onDenied, clock })
  const scope = { key: 'anna', current: () => true, signalingAvailable: () => true }
  const read = (fetch: () => Promise<string>) => reader.read(scope, 'devices', fetch)
  const fails = (code: string) => async () => {
    throw new CodedError(code)
  }
  return { clock, onDenied, read, fails }
}

test('the last good value answers for a passing fault and a slow cloud, and goes with a denial', async () => {
  const { clock, onDenied, read, fails } = createReader()
  await expect(read(fails('NETWORK_ERROR'))).rejects.toThrow()
  expect(await read(async () => 'first')).toMatchObject({ value: 'first', stale: false })
  expect(await read(fails('NETWORK_ERROR'))).toMatchObject({ value: 'first', stale: true })

  const slow = createDeferred<string>()
  const waiting = read(() => slow.promise)
  // The default time that a read with a kept copy waits before it settles for that copy.
  await clock.advance(2_000)
  expect(await waiting).toMatchObject({ value: 'first', stale: true })
  // The caller already has its answer, but the read went on and its late value still replaces the
  // copy.
  slow.resolve('second')
  await settle()
  expect(await read(fails('NETWORK_ERROR'))).toMatchObject({ value: 'second' })

  await expect(read(fails('ACCESS_REVOKED'))).rejects.toThrow()
  expect(onDenied).toHaveBeenCalledOnce()
  // The same fault was bridged above; now it rejects, because the denial took the copy away.
  await expect(read(fails('NETWORK_ERROR'))).rejects.toThrow()
})

test('trust ends after half an hour, also when the clock was set back', async () => {
  const { clock, read, fails } = createReader()
  await read(async () => 'first')
  // Moves the wall-clock deadline an hour further off, so the monotonic clock has to end the
  // trust.
  clock.setWallClock(clock.now() - 3_600_000)
  await clock.advance(1_799_999)
  // Half an hour is 1,800,000 ms, which leaves 1 ms here.
  expect(await read(fails('NETWORK_ERROR'))).toMatchObject({ remainingMs: 1 })
  await clock.advance(1)
  await expect(read(fails('NETWORK_ERROR'))).rejects.toThrow()
})
