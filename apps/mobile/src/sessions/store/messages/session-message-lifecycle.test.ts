/*
 * Drives a fresh lifecycle controller through visits, background reads and held work, and checks
 * who may commit and when a left session is reclaimed. Reclaims run on a microtask, so the tests
 * call `settle` before they look at the recorded requests.
 */
import { expect, test } from 'vitest'
import { settle } from '@/lib/manual-clock'
import { createSessionMessageLifecycleController } from './session-message-lifecycle'

/**
 * `reclaimed` records refused requests as well as granted ones.
 */
function create(isReleased: () => boolean = () => true) {
  const lifecycle = createSessionMessageLifecycleController()
  const reclaimed: unknown[] = []
  lifecycle.setReclaimer((sessionId, request) => {
    reclaimed.push([sessionId, request])
    return isReleased()
  })
  return { lifecycle, reclaimed }
}

test('only the visit that began a read may write it', () => {
  const { lifecycle } = create()
  const first = lifecycle.enter('s')
  const second = lifecycle.enter('s')
  // The second `enter` made a newer generation, so this stale leave changes nothing and the second
  // visit can still commit.
  expect(lifecycle.leave('s', 'back', first)).toBe(false)
  expect([lifecycle.canCommit(first), lifecycle.canCommit(second)]).toEqual([false, true])
  lifecycle.leave('s', 'back', second)
  expect(lifecycle.canCommit(second)).toBe(false)
})

test('a read in the background commits only while nobody has opened the session and no account was left', () => {
  const { lifecycle } = create()
  const early = lifecycle.captureUnentered('s')
  expect(lifecycle.canCommitUnentered(early)).toBe(true)
  lifecycle.reset()
  expect(lifecycle.canCommitUnentered(early)).toBe(false)
  const late = lifecycle.captureUnentered('s')
  // The session is off screen again, but its generation is no longer 0, which is enough to refuse.
  lifecycle.leave('s', 'back', lifecycle.enter('s'))
  expect(lifecycle.canCommitUnentered(late)).toBe(false)
})

test('a left session is given back once, after the last work on it has ended', async () => {
  const { lifecycle, reclaimed } = create()
  const work = lifecycle.acquireWork('s', true)
  lifecycle.enter('s')
  lifecycle.leave('s', 'back')
  await settle()
  expect(reclaimed).toEqual([])
  work.release()
  // The token is already gone, so neither this release nor the update after it schedules another
  // reclaim.
  work.release()
  work.update(true)
  await settle()
  expect(reclaimed).toEqual([['s', 'back']])
  expect(lifecycle.inspect('s')).toMatchObject({ pendingReclaim: null, workCount: 0 })
})

test('coming back before the reclaim runs keeps everything', async () => {
  const { lifecycle, reclaimed } = create()
  lifecycle.enter('s')
  lifecycle.leave('s', 'back')
  // Entering clears the pending request, so the microtask that was already queued finds nothing to
  // reclaim.
  lifecycle.enter('s')
  await settle()
  expect(reclaimed).toEqual([])
})

test('a refused reclaim waits for the next chance', async () => {
  let released = false
  const { lifecycle, reclaimed } = create(() => released)
  lifecycle.leave('s', 'back')
  await settle()
  released = true
  expect(lifecycle.inspect('s').pendingReclaim).toBe('back')
  lifecycle.retryPendingReclaim('s')
  // Both retries share one scheduled microtask: one refused call and one granted call make two.
  lifecycle.retryPendingReclaim('s')
  await settle()
  expect(reclaimed).toHaveLength(2)
  expect(lifecycle.inspect('s').pendingReclaim).toBeNull()
})

// `forget` keeps the entry but raises its work epoch, while `reset` removes the entry; either way
// the old handle no longer counts as held.
test.each(['forget', 'reset'] as const)('work that was taken before "%s" has no effect after it', async (end) => {
  const { lifecycle, reclaimed } = create()
  const work = lifecycle.acquireWork('s', true)
  lifecycle[end]('s')
  work.update(true)
  expect(lifecycle.hasLocalWork('s')).toBe(false)
  lifecycle.leave('s', 'back')
  await settle()
  expect(reclaimed).toHaveLength(1)
})
