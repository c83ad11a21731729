/*
 * Checks how calls under one key share a running promise, and when that key becomes free again.
 */
import { expect, test, vi } from 'vitest'
import { SingleFlight } from './single-flight'

test('callers of one key share the work that runs, and its failure; the next one starts anew', async () => {
  const flights = new SingleFlight<string, string>()
  const work = vi.fn(async () => 'done')
  work.mockRejectedValueOnce(new Error('offline'))
  const joined = [flights.run('a', work), flights.run('a', work)]
  const other = flights.run('b', async () => 'b')
  expect(await Promise.allSettled(joined)).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }])
  expect(await other).toBe('b')
  expect(await flights.run('a', work)).toBe('done')
  // Three calls under `a`, two runs: the joined pair shared the failing one, the third began its
  // own.
  expect(work).toHaveBeenCalledTimes(2)
  expect(flights.has('a')).toBe(false)
})

test('a forgotten flight that ends late leaves its successor alone', async () => {
  const flights = new SingleFlight<string, string>()
  const ends: ((value: string) => void)[] = []
  const work = () => new Promise<string>((resolve) => ends.push(resolve))
  const old = flights.run('a', work)
  // Work starts one promise turn after `run`; without this wait `ends[0]` would not belong to the
  // old flight.
  await Promise.resolve()
  flights.forget('a')
  const fresh = flights.run('a', work)
  await Promise.resolve()
  ends[0]?.('old')
  expect(await old).toBe('old')
  // The old flight has finished its cleanup by now and must not have removed the newer entry.
  expect(flights.run('a', work)).toBe(fresh)
  ends[1]?.('fresh')
  expect(await fresh).toBe('fresh')
})
