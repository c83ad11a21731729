/*
 * Pins how a pool shares its places between two kinds of peer: places kept for one kind stay
 * closed to the other, and waiting peers go before new ones.
 */
import { expect, test } from 'vitest'
import { DirectCapacityPool } from './capacity-pool.ts'

test('no kind of peer takes what is kept for the other', () => {
  for (const [limit, reserved] of [
    [65, 0],
    [0, 0],
    [16, 9],
    [1.5, 0],
  ])
    expect(() => new DirectCapacityPool(limit, reserved)).toThrow('DIRECT_CAPACITY_INVALID')
  const pool = new DirectCapacityPool(16, 8)
  for (let at = 0; at < 8; at++) pool.acquire(`d${at}`, 'device')
  // Of 16 places 8 are reserved, so a ninth device is refused although only 8 are taken.
  expect(() => pool.acquire('d8', 'device')).toThrow('DIRECT_CAPACITY_FULL')
  expect(() => pool.acquire('d0', 'share')).toThrow('DIRECT_CONNECTION_EXISTS')
  const release = pool.acquire('s0', 'share')
  release()
  // The second call must change nothing, or the count would fall below the eight devices still
  // connected.
  release()
  expect(pool.snapshot()).toMatchObject({ active: 8, device: 8, share: 0 })
})

test('waiting peers are served in turn of their kinds, and nobody passes them', async () => {
  const pool = new DirectCapacityPool(4, 2)
  const ends = [pool.acquire('d', 'device'), pool.acquire('s', 'share')]
  const served: string[] = []
  const wait = (name: string, kind: 'device' | 'share') =>
    pool.wait(kind, () => {
      served.push(name)
      ends.push(pool.acquire(name, kind))
    })
  wait('A', 'device')
  wait('B', 'device')
  wait('C', 'share')
  // Two of four places are free, yet the newcomer may not overtake the queue.
  expect(() => pool.acquire('newcomer', 'device')).toThrow('DIRECT_CAPACITY_FULL')
  // Waiting callbacks run in a microtask, so the test has to yield before it looks.
  await Promise.resolve()
  expect(served).toEqual(['A', 'C'])
  expect([pool.needsSlotFrom('device'), pool.needsSlotFrom('share')]).toEqual([true, false])
  ends[0]?.()
  await Promise.resolve()
  expect(served).toEqual(['A', 'C', 'B'])
})
