/*
 * Writes home list snapshots to the key-value store and reads them back, to check the limits on
 * computers, tasks and text. Two tests cover a write that comes too late, after a sign-out or a
 * change of account, with the delayed ones run by a manual clock. The tests share the store, so
 * the cache is emptied before each.
 */
import { beforeEach, expect, test } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { ManualClock } from '@/lib/manual-clock'
import { keyValueStore } from '@/platform/storage/key-value-store'
import type { RemoteSession } from '@/sessions/store/remote-session'
import {
  cacheHomeListSnapshot,
  clearCachedHomeListSnapshot,
  getCachedHomeListSnapshot,
  scheduleHomeListSnapshotPersist,
} from './home-list-snapshot'

/**
 * `at` counts minutes from the start of 2026, so a larger one is a newer task.
 */
const session = (deviceId: string, at: number, more: Partial<RemoteSession> = {}): RemoteSession => {
  const time = new Date(Date.UTC(2026, 0, 1) + at * 60_000).toISOString()
  const id = `${deviceId}-${at}`
  const place = { deviceLinkDeviceId: deviceId, deviceLinkDeviceName: deviceId }
  return { id, title: id, status: 'active', createdAt: time, updatedAt: time, ...place, ...more }
}
const sizes = async () =>
  (await getCachedHomeListSnapshot('me')).map(({ deviceId, sessions }) => [deviceId, sessions.length])

beforeEach(() => clearCachedHomeListSnapshot())

test('keeps the latest tasks of the latest computers, and what a row needs of them', async () => {
  // With big there are ten computers, two over the limit of 8: pc0 and pc1 are the oldest and drop
  // out.
  const computers = Array.from({ length: 9 }, (_, at) => session(`pc${at}`, at))
  const many = Array.from({ length: 150 }, (_, at) => session('big', 1_000 + at, { title: 'x'.repeat(300) }))
  // Both are newer than pc8's own task, so if either counted, pc8 would hold more than 1.
  const hidden = [session('pc8', 99, { status: 'deleted' }), session('pc8', 98, { brumeRole: 'worker' })]
  await cacheHomeListSnapshot('me', [...computers, ...many, ...hidden])
  expect(await sizes()).toEqual([['big', 100], ...[8, 7, 6, 5, 4, 3, 2].map((at) => [`pc${at}`, 1])])
  const [big] = await getCachedHomeListSnapshot('me')
  expect(big?.sessions[0]).toMatchObject({ id: 'big-1149', title: 'x'.repeat(240), agentKind: 'cc' })
  expect(await getCachedHomeListSnapshot('somebody else')).toEqual([])
})

test('too much text means fewer tasks of every computer', async () => {
  // Each character takes 3 bytes, so a task has at least 2,160: 300 tasks pass 648,000 and miss
  // the limit of 524,288, while 3 times 40 fit.
  const wide = { title: '分'.repeat(240), preview: '分'.repeat(240), workingDir: '分'.repeat(240) }
  const sessions = ['a', 'b', 'c'].flatMap((pc) => Array.from({ length: 100 }, (_, at) => session(pc, at, wide)))
  await cacheHomeListSnapshot('me', sessions)
  expect(await sizes()).toEqual([
    ['a', 40],
    ['b', 40],
    ['c', 40],
  ])
})

test('signing out leaves nothing behind, also of a write on its way', async () => {
  const clock = new ManualClock()
  scheduleHomeListSnapshotPersist('me', () => [session('pc', 1)], 1_200, clock)
  // Begins before the clear, so it has noted the old `clears` and must take back what it stored.
  const writing = cacheHomeListSnapshot('me', [session('pc', 1)])
  await clearCachedHomeListSnapshot(clock)
  await writing
  await clock.advance(5_000)
  expect((await keyValueStore.getAllKeys()).filter((key) => key.includes('mobileHomeListCache'))).toEqual([])
})

test('after a switch the tasks of one account are not kept as those of the other', async () => {
  const clock = new ManualClock()
  setMobileAuthOwner('me')
  await cacheHomeListSnapshot('me', [session('mine', 1)])
  scheduleHomeListSnapshotPersist('me', () => [session('theirs', 1)], 1_200, clock)
  // The owner was noted at scheduling, so the timer finds another one and drops the write.
  setMobileAuthOwner('them')
  await clock.advance(1_200)
  expect(await sizes()).toEqual([['mine', 1]])
})
