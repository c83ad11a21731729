import { expect, test, vi } from 'vitest'
import { createDeferred } from '@/lib/deferred'
import { ManualClock, settle } from '@/lib/manual-clock'
import { createLowPriorityReadGate } from './low-priority-reads'

test('four run, equal ones that wait share a run, and nobody waits for ever', async () => {
  const clock = new ManualClock()
  const gate = createLowPriorityReadGate(undefined, undefined, clock)
  const slow = Array.from({ length: 4 }, () => createDeferred<string>())
  for (const { promise } of slow) void gate.run(null, () => promise)
  const shared = vi.fn(async () => 'shared')
  const waiting = Promise.all([gate.run('key', shared), gate.run('key', shared)])
  const own = vi.fn(async () => 'own')
  void gate.run(null, own)
  await settle()
  expect(shared).not.toHaveBeenCalled()
  slow[0]?.resolve('done')
  expect(await waiting).toEqual(['shared', 'shared'])
  await settle()
  expect([shared, own].map(({ mock }) => mock.calls.length)).toEqual([1, 1])

  void gate.run(null, () => new Promise(() => {}))
  const queued = Array.from({ length: 256 }, () => gate.run(null, own).catch((error: Error) => error.message))
  await expect(gate.run(null, own)).rejects.toMatchObject({ code: 'BACKPRESSURE' })
  await clock.advance(15_000)
  expect(new Set(await Promise.all(queued))).toEqual(new Set(['low-priority read waited too long for a slot']))
})
