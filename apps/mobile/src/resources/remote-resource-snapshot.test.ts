/*
 * Checks the snapshot cache together with its normalizing, its shortened disk copy and the cached
 * chat data, using the key-value store beneath them. The tests cover damaged input, shared reads,
 * unchanged data, lost access and signing out in the middle of a change. They all work on
 * module-wide state, mostly under the account 'me', so the cache is cleared before each one.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { cacheChatRoster, cacheCloudHome, peekCachedChatRoster, peekCachedCloudHome } from './cached-chat'
import type { RemoteCollectionRow } from './remote-collection-rows'
import {
  cacheRemoteCollectionRows,
  clearRemoteResourceCache,
  forgetRemoteResource,
  markRemoteResourceRead,
  peekRemoteResourceSnapshot,
  readRemoteResourceSnapshot,
  subscribeRemoteResourceCache,
} from './remote-resource-snapshot'
import { diskCopyOf } from './snapshot-disk-copy'
import { normalizeSnapshot } from './snapshot-record'

const row = (id: string, lastReplyAt: number): RemoteCollectionRow => ({
  key: id,
  host: { deviceId: 'pc', deviceName: 'PC' },
  item: {
    ref: { collectionId: 'teammates', kind: 'bot', id },
    revision: '1',
    display: { title: id, lastReplyAt },
    links: [],
  },
})
/**
 * The cast lets a test pass unread counts that do not fit together.
 */
const group = (id: string, chatUnread?: object) => {
  const ref = { collectionId: 'bot-groups', kind: 'bot-group', id }
  const item = { ref, revision: '1', display: { title: id }, links: [] }
  return { key: `chat:${id}`, host: { deviceId: '', deviceName: '' }, item, chatUnread } as never
}

// Without this, rows cached by one test would already be in memory for the next, and the disk
// would not be asked.
beforeEach(clearRemoteResourceCache)

test('a stored snapshot with parts that make no sense loads without them', () => {
  const bad = normalizeSnapshot({
    home: [{ id: 'routines', title: 'Routines', resourceKind: 'routine' }, null],
    items: { routines: [], teammates: [row('fern', 1), { host: null }] },
    read: Object.fromEntries(Array.from({ length: 2_500 }, (_, at) => [`k${at}`, at])),
    readSequences: { a: 'x', b: '12' },
  })
  expect(bad.home).toEqual([])
  expect(Object.keys(bad.items)).toEqual(['teammates'])
  expect(bad.items.teammates).toHaveLength(1)
  // Of the 2,500 marks k0 to k2499 the first 500 are cut, so the entries added last survive.
  expect(Object.keys(bad.read)[0]).toBe('k500')
  // A sequence must be numeric, because it is later given to BigInt, which throws on 'x'.
  expect(bad.readSequences).toEqual({ b: '12' })
})

test('what is too long for the disk loses the longest silent rows first, then marks; memory keeps all', () => {
  const items = { teammates: Array.from({ length: 20 }, (_, at) => row(`mate ${at}`, at)) }
  const snapshot = { home: [], items, read: { a: 1, b: 2 }, readSequences: {} }
  // Half the full length forces a cut, and reading the copy back shows that it is still valid
  // JSON.
  const half = normalizeSnapshot(JSON.parse(diskCopyOf(snapshot, JSON.stringify(snapshot).length / 2)))
  const left = half.items.teammates?.map(({ item }) => item.ref.id) ?? []
  expect(left.at(-1)).toBe('mate 19')
  expect(left).not.toContain('mate 0')
  expect(half.read).toEqual({ a: 1, b: 2 })
  // Shortening must work on a copy, as the same rows are still shown from memory.
  expect(items.teammates).toHaveLength(20)
})

test('whoever asks at the start is answered by one look at the disk', async () => {
  const read = vi.spyOn(keyValueStore, 'getItem')
  // Neither call finds a snapshot in memory, so both have to join the same load.
  const [first, second] = await Promise.all([readRemoteResourceSnapshot('me'), readRemoteResourceSnapshot('me')])
  expect([first === second, read.mock.calls.length]).toEqual([true, 1])
})

test('a change of nothing is neither written nor told', async () => {
  await cacheRemoteCollectionRows('me', 'teammates', [row('fern', 1)])
  let told = 0
  const stop = subscribeRemoteResourceCache(() => {
    told += 1
  })
  // The row is built anew, so this passes only if contents are compared and not object identity.
  await cacheRemoteCollectionRows('me', 'teammates', [row('fern', 1)])
  stop()
  expect(told).toBe(0)
})

test('whoever lost access to a resource finds it nowhere', async () => {
  await cacheRemoteCollectionRows('me', 'teammates', [row('fern', 1), row('moss', 1)])
  await forgetRemoteResource('me', 'fern')
  expect(peekRemoteResourceSnapshot('me')?.items.teammates?.map(({ item }) => item.ref.id)).toEqual(['moss'])
})

test('signing out during a change leaves nothing on the disk', async () => {
  const change = markRemoteResourceRead('me', 'pc', 'fern', 5)
  // The clearing starts while the change is still on its way, so the change must notice it and
  // leave no key behind.
  await Promise.all([change, clearRemoteResourceCache()])
  expect((await keyValueStore.getAllKeys()).filter((key) => key.includes('remoteResources'))).toEqual([])
})

test('rooms keep their place though their counts make no sense; an unchanged home stays the same record', async () => {
  const unread = { count: 2, mentioned: false, threadCount: 3, threadMentioned: false }
  // Room 'a' claims 3 unread in threads but 2 in all, so its counts go while its row stays. For
  // 'b', 1,500 is capped at 999, and the repeated id 'a' is kept once.
  await cacheChatRoster('me', 'global', [group('a', unread), group('b', { ...unread, count: 1_500 })], ['a', 'b', 'a'])
  const roster = peekCachedChatRoster('me', 'global')
  expect(roster?.items.map(({ chatUnread }) => chatUnread?.count)).toEqual([undefined, 999])
  expect(roster?.ids).toEqual(['a', 'b'])

  const home = { supported: true, actors: [], deviceNames: [['pc', 'PC'] as const] }
  await cacheCloudHome('me', 'global', home, () => true)
  const first = peekCachedCloudHome('me', 'global')
  // The clone has equal contents but another identity; an unchanged home must not replace the
  // record already held.
  await cacheCloudHome('me', 'global', structuredClone(home), () => true)
  expect(peekCachedCloudHome('me', 'global')).toBe(first)
})
