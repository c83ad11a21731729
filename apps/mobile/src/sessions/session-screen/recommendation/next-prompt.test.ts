/*
 * Drives `NextPrompt` by a manual clock and a scripted `predict`, so that delays and retries can
 * be checked without waiting. The log tells a cached look from a real question, and each test
 * changes the inputs step by step as the screen would. The last test checks the swipe rule by
 * itself.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { NextPrompt, type NextPromptInputs } from './next-prompt'
import { swipeDismisses } from './swipe-dismisses'

/**
 * A real zero timeout runs after pending promise callbacks, so an answer has been handled before
 * the test looks.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve, 0))

/**
 * Dismissals are kept by scope outside the instance, hence a scope of its own for each test.
 */
function open(scope: string, answer: () => string | null | Error = () => null) {
  const clock = new ManualClock()
  const next = new NextPrompt(clock)
  const asked: string[] = []
  let inputs: NextPromptInputs = {
    ...{ scope, revision: 1, running: false, blocked: false, hasTerminalError: false },
    ...{ available: true, connectionEpoch: 0 },
    async predict(revision, cacheOnly) {
      asked.push(`${cacheOnly ? 'look' : 'think'} ${revision}`)
      const given = answer()
      if (given instanceof Error) throw given
      return given
    },
  }
  const pass = async (ms: number) => {
    await clock.advance(ms)
    await settle()
  }
  const change = (more: Partial<NextPromptInputs>) => {
    inputs = { ...inputs, ...more }
    next.update(inputs)
  }
  change({})
  return { next, asked, change, pass, shown: () => next.suggestion.get()?.prompt ?? null }
}

test('a turn that ended unseen is only looked up, again for a while', async () => {
  const { asked, pass } = open('unseen')
  // 499 + 1 reaches the first look at 500; the waits of 1,000, 3,000 and 5,000 bring three more,
  // and the last minute none.
  for (const ms of [499, 1, 1_000, 3_000, 5_000, 60_000]) await pass(ms)
  expect(asked).toEqual(['look 1', 'look 1', 'look 1', 'look 1'])
})

test('a watched turn is thought about once; what was put away stays away until the next turn', async () => {
  const { next, asked, change, pass, shown } = open('watched', () => 'Go on')
  change({ running: true })
  change({ running: false, revision: 2 })
  await pass(500)
  expect([asked, shown()]).toEqual([['think 2'], 'Go on'])
  next.dismiss()
  change({ connectionEpoch: 1 })
  // A second instance with the same scope stays silent at revision 2, because the dismissal is
  // shared.
  const again = open('watched', () => 'Go on')
  again.change({ revision: 2 })
  await pass(60_000)
  await again.pass(60_000)
  expect([asked, again.asked, shown()]).toEqual([['think 2'], [], null])
  // A new run deletes the dismissal, which lets revision 3 be suggested.
  change({ running: true })
  change({ running: false, revision: 3 })
  await pass(500)
  expect(shown()).toBe('Go on')
})

test('typing first prevents the question, and a failure is tried again only on a new connection', async () => {
  const { asked, change, pass } = open('typed', () => new Error('away'))
  change({ blocked: true })
  await pass(5_000)
  expect(asked).toEqual([])
  change({ blocked: false })
  await pass(500)
  // Another update on the same connection finds the failed request and leaves it at that.
  change({ blocked: true })
  change({ blocked: false })
  await pass(60_000)
  expect(asked).toEqual(['look 1'])
  change({ connectionEpoch: 1 })
  await pass(500)
  expect(asked).toEqual(['look 1', 'look 1'])
})

test('a swipe counts by its length or as a flick the same way', () => {
  // At width 400 the limit is min(90, 100) = 90: 60 falls short and 91 passes. 30 passes only with
  // a flick to its own side.
  const cases: [offset: number, velocity: number, expected: boolean][] = [
    [60, 0, false],
    [30, 600, true],
    [30, -600, false],
    [-91, 0, true],
  ]
  for (const [offset, velocity, expected] of cases) expect(swipeDismisses(offset, velocity, 400)).toBe(expected)
})
