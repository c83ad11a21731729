/*
 * Runs a serial queue, slots and a worker pool against work that the tests end by hand, so that
 * the order of starts and the number at once can be read at each step. Each settle lets waiting
 * promises go on before the next look or the next end.
 */
import { expect, test } from 'vitest'
import { settle } from './manual-clock'
import { createSerialQueue } from './serial-queue'
import { createSlots } from './slots'
import { mapWithWorkers } from './worker-pool'

type Run = (work: () => Promise<string>) => Promise<string>

/** Work that ends when the test says so, and tells how much of it ran at once. */
function workshop() {
  const running = new Map<string, { end: () => void; fail: () => void }>()
  const state = { started: [] as string[], most: 0 }
  const work = (name: string) => () =>
    new Promise<string>((resolve, reject) => {
      state.started.push(name)
      const leave = (then: () => void) => () => {
        // Taken out before the promise settles, so that work started in answer to it isn't counted
        // beside it in most.
        running.delete(name)
        then()
      }
      running.set(name, { end: leave(() => resolve(name)), fail: leave(() => reject(new Error(name))) })
      state.most = Math.max(state.most, running.size)
    })
  return {
    state,
    work,
    // Does nothing for a name that isn't running, so work has to have started before a test can
    // end it.
    end: (name: string) => running.get(name)?.end(),
    fail: (name: string) => running.get(name)?.fail(),
  }
}

test.each<[string, Run, number]>([
  ['a serial queue', createSerialQueue(), 1],
  ['two slots', createSlots(2), 2],
])('%s starts work in order, never too much at once, and goes on after a failure', async (_name, run, atOnce) => {
  const { state, work, end, fail } = workshop()
  const results = Promise.allSettled(['a', 'b', 'c', 'd'].map((name) => run(work(name))))
  await settle()
  expect(state.started).toEqual(['a', 'b'].slice(0, atOnce))
  fail('a')
  await settle()
  for (const name of ['b', 'c', 'd']) {
    end(name)
    await settle()
  }
  expect((await results).map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled', 'fulfilled'])
  expect(state).toEqual({ started: ['a', 'b', 'c', 'd'], most: atOnce })
})

test('a worker pool keeps the order of the items, and begins nothing more after a failure', async () => {
  const { state, work, end, fail } = workshop()
  const good = mapWithWorkers(['a', 'b', 'c'], 2, (name) => work(name)())
  await settle()
  // b ends first and frees a worker for c, so the work ends as b, c, a, yet the results must come
  // as a, b, c.
  end('b')
  await settle()
  end('c')
  end('a')
  expect(await good).toEqual(['a', 'b', 'c'])
  expect(state.most).toBe(2)

  const bad = mapWithWorkers(['d', 'e', 'f'], 2, (name) => work(name)())
  // Attached before the failure, so the rejection never stands without a handler.
  const outcome = expect(bad).rejects.toThrow('d')
  await settle()
  fail('d')
  end('e')
  await outcome
  await settle()
  expect(state.started).not.toContain('f')
})
