/*
 * Drives the burn-in queue with a manual clock and a fake page, so that readiness, answers,
 * crashes and time limits happen exactly when a test says. The tests cover the order of jobs and
 * stray answers, the limit on crashes in a row, and the two timeouts together with disposal.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { createAnnotationBurnInQueue } from './annotation-burn-in-queue'

/** A queue with a page that does only what the test says. */
function startQueue() {
  const clock = new ManualClock()
  const page = { shown: null as number | null, mounts: 0, jobs: [] as string[] }
  const queue = createAnnotationBurnInQueue(
    {
      mount(key) {
        page.shown = key
        page.mounts += 1
      },
      unmount() {
        page.shown = null
      },
      // The new length of the list is above zero, so every injection counts as delivered.
      inject: (_key, { id }) => page.jobs.push(id) > 0,
    },
    { clock },
  )
  // Without a page the key is 0, which fits no mount, as keys start at 1.
  const say = (message: object, key = page.shown ?? 0) => queue.handleMessage(key, JSON.stringify(message))
  // The id doubles as the picture data, so an outcome tells which job it came from.
  const done = (id: string) => ({ id, ok: true, base64: id, mimeType: 'image/png', width: 1, height: 1 })
  const outcomes: string[] = []
  const burn = () =>
    queue.burnIn({ base64: 'AA==', mimeType: 'image/png', strokes: [] }).then(
      ({ base64 }) => void outcomes.push(base64),
      ({ message }) => void outcomes.push(message),
    )
  const settle = () => clock.advance(0)
  return { clock, queue, page, say, done, outcomes, burn, settle }
}

test('jobs run one at a time, and answers that belong to nobody change nothing', async () => {
  const { queue, page, say, done, outcomes, burn, settle } = startQueue()
  burn()
  burn()
  expect(page.jobs).toEqual([])
  say({ ready: true })
  expect(page.jobs).toEqual(['burn-1'])
  // Neither of the next two answers counts: burn-2 is not at the head yet, and 99 is not the
  // page's key. After the failure, the late success for burn-1 finds burn-2 at the head.
  say(done('burn-2'))
  say(done('burn-1'), 99)
  say({ id: 'burn-1', ok: false, error: 'image decode failed' })
  say(done('burn-1'))
  const release = queue.acquireWarm()
  say(done('burn-2'))
  await settle()
  expect(outcomes).toEqual(['annotation burn-in failed: image decode failed', 'burn-2'])
  expect(page.shown).toBe(1)
  release()
  // A second release of the same hold changes nothing.
  release()
  expect(page.shown).toBe(null)
})

test('a page that always dies is given up after the third time; a success in between starts the count anew', async () => {
  const { queue, page, say, done, outcomes, burn, settle } = startQueue()
  const crash = () => queue.handleProcessGone(page.shown ?? 0, 'load error')
  burn()
  burn()
  crash()
  say({ ready: true })
  say(done('burn-2'))
  // The empty queue dropped page 2, so these five jobs start page 3. Two crashes cost one job each
  // and bring pages 4 and 5; the third crash fails the remaining three jobs and mounts nothing
  // more.
  for (let count = 0; count < 5; count++) burn()
  crash()
  crash()
  await settle()
  expect(outcomes).toHaveLength(4)
  expect(page.shown).not.toBe(null)
  crash()
  await settle()
  expect(outcomes).toHaveLength(7)
  expect(page.shown).toBe(null)
  expect(page.mounts).toBe(5)
})

test('a silent page is not waited for longer than its limits', async () => {
  const { clock, page, say, outcomes, burn, queue, settle } = startQueue()
  burn()
  await clock.advance(10_000)
  expect(outcomes).toEqual(['annotation burn-in webview failed to initialize'])
  expect(page.shown).toBe(null)
  burn()
  say({ ready: true })
  await clock.advance(30_000)
  expect(outcomes[1]).toBe('annotation burn-in timed out')
  burn()
  queue.dispose()
  await settle()
  expect(outcomes[2]).toBe('annotation burn-in host unmounted')
  expect(clock.pending).toBe(0)
})
