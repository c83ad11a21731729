/*
 * Runs `retry` on a manual clock with scripted answers, one per attempt, and records when each
 * attempt starts.
 */
import { expect, test } from 'vitest'
import { ManualClock } from './manual-clock'
import { retry } from './retry'

test.each([
  ['succeeds at last', ['busy', 'busy', 'ok'], 'ok', [0, 100, 300]],
  ['gives up after its attempts with the last error', ['busy', 'busy', 'gone', 'ok'], 'gone', [0, 100, 300]],
  ['does not repeat what is refused', ['busy', 'refused', 'ok'], 'refused', [0, 100]],
])('%s', async (_case, answers, outcome, tries) => {
  const clock = new ManualClock()
  const at: number[] = []
  const result = retry(
    async (attempt) => {
      at.push(clock.monotonic())
      const answer = answers[attempt] as string
      if (answer !== 'ok') throw new Error(answer)
      return answer
    },
    {
      attempts: 3,
      // Pauses of 100 and then 200 put the three attempts at 0, 100 and 300.
      delayMs: (attempt) => 100 * 2 ** attempt,
      shouldRetry: (error) => (error as Error).message !== 'refused',
      clock,
    },
  ).catch((error: Error) => error.message)
  // Has to come before awaiting `result`, since the pauses end only when this clock moves.
  await clock.advance(10_000)
  expect([await result, at, clock.pending]).toEqual([outcome, tries, 0])
})
