/*
 * Plays a device that hands over shares one at a time and follows them through
 * receiveIncomingShares and shareBatches into createTakenShares. What counts is which copied files
 * are still on the disk, so each test starts with three fresh copies and a signed-in account.
 * Deletions are not awaited by the code under test, which is why the files are polled for.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { provideNativeModule } from '@/platform/device/native-module.node'
import { files } from '@/platform/files/files'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { receiveIncomingShares } from './receive-shares'
import { shareBatches } from './share-batches'
import { createTakenShares } from './taken-shares'

const copyOf = (at: number) =>
  `${files.cacheDirectory}zephyn-share-00000000-0000-4000-8000-00000000000${at}/photo${at}.png`
/**
 * The text comes first and is left out when files get their index, so copy 1 has index 0.
 */
const share = (id: string, text: string, copies: number[]) => {
  const payloads = [{ value: text, type: 'text' }, ...copies.map((at) => ({ value: copyOf(at), type: 'image' }))]
  return JSON.stringify({ version: 1, id, payloads })
}
/** A device with a queue of its own, of which it shows one share at a time. */
const waiting: string[] = []
const left = async () => {
  const sizes = await Promise.all([1, 2, 3].map((at) => files.info(copyOf(at))))
  return sizes.flatMap((info, at) => (info ? [at + 1] : []))
}

beforeEach(async () => {
  provideNativeModule('ZephynIncomingShare', {
    readSnapshot: () => waiting[0] ?? '',
    // Only the share in front can be cleared, by its exact text; the next then moves up.
    clearSnapshot: (text: string) => waiting[0] === text && waiting.shift() !== undefined,
  })
  for (const at of [1, 2, 3]) await files.writeText(copyOf(at), 'x')
  setMobileAuthOwner('ada')
})
afterEach(async () => {
  setMobileAuthOwner(null)
  await receiveIncomingShares()
})

it('gives back after a restart what was not up yet, and all of its share', async () => {
  waiting.push(share('a', 'Look', [1, 2, 3]), share('b', 'second', []))
  await receiveIncomingShares()
  shareBatches.choose('a', 'task')
  const before = createTakenShares(keyValueStore)
  // The first call marks the share as in hand before it awaits anything, so the second gets null.
  const [taken, again] = await Promise.all([before.take('a'), before.take('a')])
  expect([taken?.text, taken?.files.length, again]).toEqual(['Look', 3, null])
  before.noteTextStored('a')
  // An uploaded file keeps its copy while others of its share are open; only the forgotten one,
  // copy 2, goes.
  before.noteUploaded({ batchId: 'a', index: 0 })
  before.forgetFile({ batchId: 'a', index: 1 })
  await expect.poll(left).toEqual([1, 3])
  // The next share has come up, and the first is not offered again.
  await receiveIncomingShares()
  expect(shareBatches.head.get()?.id).toBe('b')

  // A second instance on the same storage stands for the restart. Upload marks are not read back,
  // so index 0 returns too.
  const after = createTakenShares(keyValueStore)
  expect(await after.reclaim(['other'])).toEqual([])
  const [back] = await after.reclaim(['task'])
  expect([back?.text, back?.files.map(({ index }) => index)]).toEqual(['', [0, 2]])
  expect(await after.reclaim(['task'])).toEqual([])
  for (const index of [0, 2]) after.noteUploaded({ batchId: 'a', index })
  await expect.poll(left).toEqual([])
  expect(await after.has('a')).toBe(false)
})

it('offers nobody what waited for somebody else, however much it was', async () => {
  waiting.push(share('a', 'mine', [1]), share('b', 'mine, too', [2]))
  await receiveIncomingShares()
  expect(shareBatches.head.get()?.id).toBe('a')
  setMobileAuthOwner(null)
  setMobileAuthOwner('grace')
  await receiveIncomingShares()
  expect([shareBatches.head.get(), waiting]).toEqual([null, []])
  // Copy 3 was in neither share, so it stays.
  await expect.poll(left).toEqual([3])
})
