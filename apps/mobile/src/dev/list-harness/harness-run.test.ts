/*
 * Checks the limits on run options, the make-up of the invented conversation, and how waiting for
 * a list ends. A manual clock lets the test pass more than eight seconds of polling without really
 * waiting.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { readHarnessOptions, runKeyOf, sweepWhenSettled } from './harness-run'
import { buildListPerfMessages, buildListPerfRenderItems } from './long-conversation'

// Zero and words that are no number fall back to 300 and 45, while -3 is a number and is raised to
// 1.
test.each([
  [{}, '300|1|45|0|0'],
  [{ turns: '0', vel: 'abc' }, '300|1|45|0|0'],
  [{ turns: '5000', vel: '500', media: '0' }, '2000|0|200|0|0'],
  [{ turns: '-3', vel: '1', recycle: '1', run: 'b' }, '1|1|5|1|b'],
])('what the address says of a run is kept within limits: %j', (params, key) => {
  expect(runKeyOf(readHarnessOptions(params))).toBe(key)
})

test('a conversation is as long as asked, with or without what is dear to draw', () => {
  const endings = (media: boolean) =>
    buildListPerfMessages(4, { media }).flatMap(({ role, content }) =>
      role === 'assistant' ? [/mermaid|\\sum|```ts|third/.exec(Object(content).text)?.[0]] : [],
    )
  // Turns 0 to 3 in order: 0 divides by 8, 1 gets the plain list, 2 gets code and 3 the formula.
  expect(endings(true)).toEqual(['mermaid', 'third', '```ts', '\\sum'])
  expect(endings(false)).toEqual(['third', 'third', '```ts', 'third'])
  // Turns 0, 1 and 2 are below 2.5, which makes three pairs.
  expect(buildListPerfRenderItems(2.5)).toHaveLength(6)
})

test('a list that never fills the screen is given up after some seconds, and one that is left at once', async () => {
  const clock = new ManualClock()
  const told: string[] = []
  // 100 is not more than twice 60, so this list never counts as filled.
  const list = { metrics: () => ({ contentHeight: 100, viewportHeight: 60 }), scrollTo: () => {} }
  const start = () =>
    sweepWhenSettled(list, readHarnessOptions({ auto: '1' }), (status) => void told.push(status), clock)
  start()
  // The last look comes after 41 waits of 200 ms, at 8,200 ms.
  await clock.advance(8_100)
  expect(told).toEqual([])
  await clock.advance(200)
  expect(told).toEqual(['list never settled'])
  start()()
  await clock.advance(20_000)
  expect(told).toHaveLength(1)
})
