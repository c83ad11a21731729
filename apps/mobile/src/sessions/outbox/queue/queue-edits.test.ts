/*
 * Exercises the lock, rewind and presentation helpers of the queue without rendering anything.
 * Signals, stops and sleeps are mocks, so order and counts can be checked without real waiting.
 */
import { expect, test, vi } from 'vitest'
import { commitMessageEditRewind } from '../editing/message-edit'
import { acquireQueueEditLock, commitQueueEdit, releaseQueueEditLock } from './queue-edit-lock'
import { queueItemVisibleText, queueMoveTargetIndex } from './queue-presentation'

test('one input is locked at a time, and each lock is given back once', async () => {
  const told: string[] = []
  const signal = vi.fn(async (clientId: string, isLocked: boolean) => {
    // Recording after an await makes the list show the order in which signals complete, not just
    // start.
    await null
    told.push(`${clientId} ${isLocked}`)
  })
  const first = acquireQueueEditLock(null, 'a', signal)
  expect(acquireQueueEditLock(first, 'a', signal)).toBe(first)
  const second = acquireQueueEditLock(first, 'b', signal)
  await second.ready
  expect(told).toEqual(['a true', 'a false', 'b true'])

  expect(await commitQueueEdit(second, async () => false)).toBe(false)
  // This release fails and is forgotten, so the release within the next commit signals again. The
  // one after that finds the succeeded release and signals nothing, which leaves a single 'b
  // false'.
  signal.mockRejectedValueOnce(new Error('offline'))
  await expect(releaseQueueEditLock(second)).rejects.toThrow('offline')
  expect(await commitQueueEdit(second, async () => true)).toBe(true)
  await releaseQueueEditLock(second)
  expect(told).toEqual(['a true', 'a false', 'b true', 'b false'])
})

test('an edit stops the agent once and waits until it has stopped', async () => {
  const running = Object.assign(new Error('busy'), { code: 'SESSION_RUNNING' })
  const rewindCommit = vi.fn().mockRejectedValueOnce(running).mockRejectedValueOnce(running).mockResolvedValue('done')
  const requestStop = vi.fn()
  const sleep = vi.fn(async () => undefined)
  expect(await commitMessageEditRewind({ rewindCommit, requestStop, sleep, allowFileRestore: false })).toBe('done')
  expect(rewindCommit).toHaveBeenLastCalledWith({ requireLatestUser: true, allowFileRestore: false })
  // Two busy rejections give two sleeps of 750 but a single stop request; the third attempt
  // succeeds.
  expect([requestStop.mock.calls.length, sleep.mock.calls]).toEqual([1, [[750], [750]]])
  rewindCommit.mockReset().mockRejectedValue(running)
  await expect(commitMessageEditRewind({ rewindCommit, sleep })).rejects.toBe(running)
  // One first attempt and twenty repeats, counted afresh because of the reset above.
  expect(rewindCommit).toHaveBeenCalledTimes(21)
})

test('what an automation sends reads as its author wrote it', () => {
  const origin = { kind: 'scheduler' }
  const persistedContent = JSON.stringify({ text: 'See aaaa now' })
  const pastedTextRanges = [{ start: 4, end: 8, display: '[paste]' }]
  const chatMessage = { role: 'user', pastedTextRanges } as const
  expect(queueItemVisibleText({ text: 'raw', persistedContent, origin, chatMessage })).toBe('See [paste] now')
  // Without an origin the item counts as the user's own, so its persisted content is ignored.
  expect(queueItemVisibleText({ text: 'raw', persistedContent, chatMessage })).toBe('raw')
  expect([
    queueMoveTargetIndex(0, 3, 'up'),
    queueMoveTargetIndex(0, 3, 'down'),
    queueMoveTargetIndex(2, 3, 'down'),
  ]).toEqual([null, 2, null])
})
