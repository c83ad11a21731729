/*
 * Covers how remote reads and subscriptions behave when they overlap, fail or come late. Runs are
 * held open by the tests and time is moved by hand, with a `ManualClock` or fake timers, so each
 * order of events is chosen and no test waits for real pauses.
 */
import { expect, test, vi } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { startFocusedTopicSubscription } from './focused-topic'
import { createRemoteReadRecovery } from './read-recovery'
import { startBoundedStartupRead } from './startup-read'
import { createRemoteSyncCoordinator, type RemoteSyncRun } from './sync-coordinator'
import { createRemoteSyncReopenCoordinator } from './sync-reads'

/**
 * A timer fires only after the promise callbacks already queued, so a follow-up read has had its
 * chance to start.
 */
const turn = () => new Promise((resolve) => setTimeout(resolve, 0))

/**
 * Each run stays open until the test calls its `end`, with an error to make it fail.
 */
function recordedRuns() {
  const runs: (RemoteSyncRun & { end: (error?: Error) => void })[] = []
  const coordinator = createRemoteSyncCoordinator(
    (run) =>
      new Promise<void>((resolve, reject) => {
        runs.push({ ...run, end: (error) => (error ? reject(error) : resolve()) })
      }),
  )
  return { runs, coordinator }
}

test('what is asked for during a read becomes one read behind it', async () => {
  const { runs, coordinator } = recordedRuns()
  const done = coordinator.request({ reason: 'focus' })
  for (const reason of ['changed', 'focus', 'changed']) void coordinator.request({ reason })
  runs[0]?.end()
  await turn()
  // Three requests came in during the first read, yet `changed` is listed once, and the order is
  // that of first asking.
  expect(runs[1]).toMatchObject({ reasons: ['changed', 'focus'], replaceMessages: false })
  runs[1]?.end()
  await done
  expect(runs).toHaveLength(2)
})

test('a replacing request overtakes the read under way and what waited behind it', async () => {
  const { runs, coordinator } = recordedRuns()
  const done = coordinator.request({ reason: 'manual' })
  void coordinator.request({ reason: 'changed' })
  void coordinator.request({ reason: 'rewind-commit', replaceMessages: true })
  // The overtaken read is stale at once, while it is still running.
  expect(runs[0]?.isStale()).toBe(true)
  await turn()
  // The second run starts although the first has not ended, and the waiting `changed` is gone from
  // its reasons.
  expect(runs[1]).toMatchObject({ reasons: ['rewind-commit'], replaceMessages: true })
  runs[0]?.end(new Error('too late to matter'))
  runs[1]?.end()
  // The late error of the overtaken run is swallowed: who asked first gets the outcome of the
  // replacing one.
  await expect(done).resolves.toBeUndefined()
})

test('the first failure of a read that was not overtaken reaches who asked', async () => {
  const { runs, coordinator } = recordedRuns()
  const done = coordinator.request({ reason: 'manual' })
  void coordinator.request({ reason: 'changed' })
  runs[0]?.end(new Error('refused'))
  await turn()
  runs[1]?.end()
  // The second read succeeds, but that does not cover up the failure of the first.
  await expect(done).rejects.toThrow('refused')
})

test('readers that saw one link fail share one new link', async () => {
  let opened = 0
  const links = createRemoteSyncReopenCoordinator(async () => {
    opened += 1
  })
  const seen = links.captureVersion()
  // Both pass the version seen before the failure, so the second finds a reopening that already
  // answers it.
  await Promise.all([links.reopenAfter(seen), links.reopenAfter(seen)])
  expect(opened).toBe(1)
  // A version captured afresh stands for the new link, so its failure opens another.
  await links.reopenAfter(links.captureVersion())
  expect(opened).toBe(2)
})

test('failures that heal are tried again with growing pauses, others are not', async () => {
  const clock = new ManualClock()
  const retries: number[] = []
  const recovery = createRemoteReadRecovery(
    () => retries.push(clock.now()),
    () => true,
    clock,
  )
  // Times are compared with the start, so the clock may begin anywhere.
  const start = clock.now()
  recovery.failed(new Error('[NOT_FOUND] gone'))
  await clock.advance(60_000)
  expect(retries).toEqual([])
  const silent = new Error('[INVOKE_TIMEOUT] no answer')
  recovery.failed(silent)
  // Reported while a retry is pending, so it neither adds one nor lengthens the next pause.
  recovery.failed(silent)
  await clock.advance(900)
  recovery.failed(silent)
  await clock.advance(1_800)
  // The minute spent on the first error brought no retry. Then 60,000 + 900 = 60,900, and the next
  // pause is twice as long: 60,900 + 1,800 = 62,700.
  expect(retries.map((at) => at - start)).toEqual([60_900, 62_700])
})

test('slow storage does not hold the screen back, and still arrives', async () => {
  const clock = new ManualClock()
  let answer = (_: string) => {}
  // The promise's `resolve` is kept in `answer`, so the test decides when storage responds.
  const read = startBoundedStartupRead(new Promise<string>((resolve) => (answer = resolve)), 'empty', 2_000, clock)
  await clock.advance(2_000)
  expect(await read.initial).toEqual({ timedOut: true, value: 'empty' })
  answer('kept')
  // `completion` follows the storage itself, so the real value arrives although `initial` has
  // already settled for the fallback.
  expect(await read.completion).toEqual({ ok: true, value: 'kept' })
})

test('a topic is asked for again after a failure that heals, until nobody wants it any more', async () => {
  vi.useFakeTimers()
  const asked: string[] = []
  const subscribe = async (owner: string) => {
    asked.push(owner)
    throw new Error('[REQUEST_TIMEOUT] no answer')
  }
  const unsubscribe = async () => undefined
  const release = startFocusedTopicSubscription({
    deviceId: 'd',
    owner: 'o',
    topic: 'sessions',
    subscribe,
    unsubscribe,
  })
  // Long enough for the first request and one retry.
  await vi.advanceTimersByTimeAsync(600)
  expect(asked).toHaveLength(2)
  release()
  await vi.advanceTimersByTimeAsync(60_000)
  // Both requests used one key, so a single unsubscribe covers whichever of them got through.
  expect(new Set(asked).size).toBe(1)
  // A minute after the release the count is still two, so the pending retry asked for nothing.
  expect(asked).toHaveLength(2)
  vi.useRealTimers()
})
