/*
 * Exercises how large rows are estimated and how the store keeps its message windows within
 * memory. The first two tests call the estimator directly. The others drive a whole store by its
 * public calls and look only at which rows are left in each window. Two different cuts show up
 * there: a window that nobody uses shrinks to one page, and whole windows go when the sum over all
 * sessions is too large.
 */
import { expect, test } from 'vitest'
import { settle } from '@/lib/manual-clock'
import { saveComposerDraft } from '../../composer/drafts/mobile-composer-drafts'
import { at, createTestStore, range, row, rows, session } from '../store-fixtures'
import { MESSAGE_BUDGET_MAX_BYTES, MESSAGE_BUDGET_MAX_ROWS } from './message-budget'
import { estimateMessageBytes, MESSAGE_ESTIMATE_BASE_BYTES, MESSAGE_ESTIMATE_MAX_BYTES } from './message-size'
import { createSessionMessageLifecycleController } from './session-message-lifecycle'

test.each([
  ['0123456789', 20],
  [{ a: 1 }, 66],
  [[1, 2], 72],
  ['x'.repeat(MESSAGE_ESTIMATE_MAX_BYTES), MESSAGE_ESTIMATE_MAX_BYTES - MESSAGE_ESTIMATE_BASE_BYTES],
])('the size of a row is that of its content, up to a limit', (content, bytes) => {
  // Text counts two bytes a character, so ten characters give 20. The last content would come to
  // twice the limit by itself, and base and content together stop at exactly the limit.
  expect(estimateMessageBytes(row(1, { content }))).toBe(MESSAGE_ESTIMATE_BASE_BYTES + bytes)
})

test('a row that holds itself is measured all the same', () => {
  // The object is its own property, so a walk without a guard against cycles would never return.
  // Only a lower bound is asked for.
  const content: { self?: unknown } = {}
  content.self = content
  expect(estimateMessageBytes(row(1, { content }))).toBeGreaterThan(MESSAGE_ESTIMATE_BASE_BYTES)
})

test('ten thousand messages in and out stay within memory, and those on screen never go', () => {
  const { store } = createTestStore()
  const ids = range(1, 60).map((number) => `s${number}`)
  store.setDeviceSessions('desk', 'Desk', [session('s'), session('waiting'), ...ids.map((id) => session(id))])
  store.enterSessionMessageDetail('s')
  store.setMessages('s', rows(...range(1, 500)))
  store.setMessages('waiting', [row(1, { id: undefined, role: 'user' })])
  saveComposerDraft('drafted', 'Half a thought')
  store.setMessages('drafted', rows(1))
  // Starts at the 500 rows of the visible session; the single rows of the other two sessions are
  // left out of the sum.
  const held = () => ids.reduce((sum, id) => sum + store.getMessages(id).length, 500)
  for (const id of ids) {
    // Work held during the write keeps the 170 rows from being cut to a page. After twenty
    // sessions 3,902 rows are held; the twenty-first makes 4,072, over the limit of 4,000, so the
    // least recently used session goes.
    const work = store.acquireSessionMessageWork(id, true)
    store.setMessages(id, rows(...range(1, 170)))
    work.release()
    expect(held()).toBeLessThanOrEqual(MESSAGE_BUDGET_MAX_ROWS)
  }
  expect(['s', 'waiting', 'drafted'].map((id) => store.getMessages(id).length)).toEqual([500, 1, 1])
  // The ones that were used last are still there.
  expect([store.getMessages('s1').length, store.getMessages('s60').length]).toEqual([0, 170])
})

test('a few huge answers count as much as many small ones', () => {
  const { store } = createTestStore()
  const huge = 'x'.repeat(MESSAGE_ESTIMATE_MAX_BYTES)
  // Each session takes about half of the byte limit, so the third write goes over it and the
  // oldest gives way. Their few rows are far from the row limit, so only bytes can decide here.
  const perSession = Math.ceil(MESSAGE_BUDGET_MAX_BYTES / MESSAGE_ESTIMATE_MAX_BYTES / 2)
  for (const id of ['a', 'b', 'c'])
    store.setMessages(
      id,
      range(1, perSession).map((number) => row(number, { content: huge })),
    )
  expect(['a', 'b', 'c'].map((id) => store.getMessages(id).length > 0)).toEqual([false, true, true])
})

test('a left session is cut back to its newest rows and all that exist only here', async () => {
  const lifecycle = createSessionMessageLifecycleController()
  const { store } = createTestStore({ lifecycle })
  const unsent = range(1, 5).map((number) => row(number, { id: undefined, clientId: `input${number}`, role: 'user' }))
  const authority = store.enterSessionMessageDetail('s')
  store.setMessages('s', [...unsent, ...rows(...range(6, 100))])
  // An open request counts as a reason to keep the window whole: after leaving, all 100 rows
  // remain until it is dismissed. Then the five unsent rows stay and the newest 75 others fill the
  // page of 80.
  store.setPendingInteractions('s', [{ request: { kind: 'permission', requestId: 'a' } }])
  lifecycle.leave('s', 'back', authority)
  await settle()
  expect(store.getMessages('s')).toHaveLength(100)
  store.dismissInteraction('s', 'a')
  await settle()
  expect(store.getMessages('s').map(({ createdAt }) => createdAt)).toEqual([...range(1, 5), ...range(26, 100)].map(at))
})

test('what a schedule did by itself goes when it is left, unless somebody opened it', async () => {
  const cached: unknown[] = []
  const { sessionBelongings } = await import('../session-belongings')
  const belongings = {
    ...sessionBelongings,
    // Replaces only the call that rewrites the copy on disk, to record its arguments.
    replaceCachedSessionMessages: async (...args: unknown[]) => void cached.push(args),
  }
  const { store } = createTestStore({ belongings })
  store.setDeviceSessions('desk', 'Desk', [session('run', { source: 'scheduler' })])
  expect(cached).toEqual([['desk', 'run', []]])
  store.appendMessage('run', row(1))
  expect(store.getMessages('run')).toEqual([])
  // Opening turns the session into a regular one, so the 100 rows written next are neither refused
  // nor cut.
  store.enterSessionMessageDetail('run')
  store.setMessages('run', rows(...range(1, 100)))
  expect([store.getSessionRetention('run'), store.getMessages('run').length]).toEqual(['regular', 100])
})
