/*
 * Runs the write helpers against each other in memory, with hand-made promises standing in for the
 * host's answers. The first test joins queue, guard and retry the way a real write uses them: take
 * a token, queue by field, then send only while the token is still the latest. The others take the
 * guard, the queue, the pending tracker and the field picker one at a time, each with its own
 * instance, so no state passes between tests.
 */
import { expect, test } from 'vitest'
import { settle } from '@/lib/manual-clock'
import {
  createLatestWriteGuard,
  createPendingWriteTracker,
  createSessionWriteQueue,
  pickWriteFields,
  retryPatchWhileLatest,
  writeGuardFields,
} from './session-meta-writes'

test('pinning and unpinning at once: the second waits for the first, which then sends nothing any more', async () => {
  const queue = createSessionWriteQueue()
  const guard = createLatestWriteGuard()
  const sent: unknown[] = []
  let finishRename = () => {}
  const write = (patch: object, answer: Promise<void> = Promise.resolve()) => {
    const fields = Object.keys(patch)
    // The token is taken at once, while the queued send starts later in a promise callback. So
    // unpin raises the count of pinnedAt to 2 before pin, which remembers 1, gets to check it.
    const { isLatest } = guard.begin('s', writeGuardFields(patch))
    return queue.enqueue('s', fields, () =>
      retryPatchWhileLatest(isLatest, async () => {
        sent.push(patch)
        await answer
        return patch
      }),
    )
  }
  // Left unanswered on purpose: were the queue to block the whole session instead of single
  // fields, awaiting pin below would hang.
  const rename = write({ title: 'New' }, new Promise((resolve) => (finishRename = resolve)))
  const pin = write({ pinnedAt: 'now' })
  const unpin = write({ pinnedAt: null })
  expect(await pin).toBeNull()
  expect(await unpin).toEqual({ pinnedAt: null })
  expect(sent).toEqual([{ title: 'New' }, { pinnedAt: null }])
  finishRename()
  await rename
})

test('a removal overtakes writes of every other field', () => {
  const guard = createLatestWriteGuard()
  const rename = guard.begin('s', ['title'])
  // Watches status without raising its count: it remembers 0, and the archiving below makes that
  // 1.
  const confirmation = guard.begin('s', ['archive-preflight'], ['status'])
  const other = guard.begin('t', ['title'])
  guard.begin('s', writeGuardFields({ status: 'archived' }))
  expect([rename, confirmation, other].map((token) => token.isLatest())).toEqual([false, false, true])
})

test('a failed write does not keep the next one from running', async () => {
  const queue = createSessionWriteQueue()
  const failed = queue.enqueue('s', ['title'], async () => {
    throw new Error('refused')
  })
  // Shares title with the failed write, so it waits for that one; the queue swallows the error
  // only for those behind it, and the first caller still gets the rejection.
  const next = queue.enqueue('s', ['title', 'status'], async () => 'done')
  await expect(failed).rejects.toThrow('refused')
  expect(await next).toBe('done')
  await settle()
})

test('a pushed value is hidden while the phone writes the same field, and remembered once', () => {
  const writes = createPendingWriteTracker()
  const release = writes.track('s', ['title'])
  const current = { id: 's', title: 'Mine', status: 'active' as const, createdAt: '', updatedAt: '' }
  expect(writes.filterPatch('s', { title: 'Theirs', preview: 'x' }, current)).toEqual({ preview: 'x' })
  expect([1, 2].map(() => writes.consumeMaskedPush('s', ['title']))).toEqual([true, false])
  // The pushed title equals the shown one, so it is held back but leaves no mark.
  expect(writes.filterPatch('s', { title: 'Mine' }, current)).toEqual({})
  expect(writes.consumeMaskedPush('s', ['title'])).toBe(false)
  // Two writes of title are now counted; the doubled release may take off only one.
  writes.track('s', ['title'])
  release()
  release()
  expect(writes.pendingFields('s')).toEqual(['title'])
})

test('an answer gives the fields that were written, and its time only when that is newer', () => {
  const answer = { pinnedAt: null, title: 'x', updatedAt: '2026-01-02' }
  expect(pickWriteFields(answer, ['pinnedAt'], '2026-01-03')).toEqual({ pinnedAt: null })
  expect(pickWriteFields(answer, ['pinnedAt'], '2026-01-01')).toEqual({ pinnedAt: null, updatedAt: '2026-01-02' })
})
