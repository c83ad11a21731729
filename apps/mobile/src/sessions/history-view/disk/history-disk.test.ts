/*
 * Checks the two disk caches from the bottom up: first the keyed store over a folder in memory,
 * then whole views saved through an authority, then the copies of messages. The store tests build
 * their own folder, while the later ones go through module state that outlives a single test. Much
 * of it rests on timing: operations are begun without being awaited, then a clear, a replacement
 * or a change of account must make them come to nothing.
 */
import { historyWorkSummaries } from 'tamber-shared/history/history-items'
import { beforeEach, expect, test } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { ManualClock } from '@/lib/manual-clock'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { FakeHistoryHost } from '../history-fixtures'
import { HistoryViewController } from '../history-view-controller'
import { nextHistoryCacheReceipt } from '../reads/history-receipts'
import { clearHistoryDisk, historyDiskAuthority } from './history-disk-authority'
import type { HistoryDiskIO } from './history-disk-io'
import { HistoryDiskStore, historyValueBytes } from './history-disk-store'
import * as cache from './session-message-cache'
import { readHistoryDisk, writeHistoryDisk } from './stored-history-view'

beforeEach(() => setMobileAuthOwner('ann'))

/** A folder in memory. */
function memoryDisk(files = new Map<string, string>()) {
  const io: HistoryDiskIO = {
    files: async () => [...files.keys()],
    read: async (name) => files.get(name) ?? null,
    write: async (name, text) => void files.set(name, text),
    remove: async (name) => void files.delete(name),
  }
  return { files, io }
}
const always = () => true

test('a store keeps one file for each key, and nothing that no key names', async () => {
  const { files, io } = memoryDisk(
    new Map([
      ['view-x.json.tmp', ''],
      ['index.json', '{"a":{"file":"../x","bytes":1,"accessed":1}}'],
    ]),
  )
  // The planted entry names a file outside the accepted pattern, so loading the index drops it,
  // and the stray temporary file goes because no entry names it.
  const store = new HistoryDiskStore(io)
  expect(await store.read('a', always)).toBeNull()
  await store.write('a', 'one', always)
  await store.write('a', 'two', always)
  // Two files are the index and one value: the second write made a new file and removed the one
  // holding 'one'.
  expect([await store.read('a', always), files.size]).toEqual(['two', 2])
  expect(await new HistoryDiskStore(io).read('a', always)).toBe('two')
  // Value files vanish behind the store's back, as when the system empties the folder. The next
  // read finds none, drops the key and rewrites the index.
  for (const name of files.keys()) if (name !== 'index.json') files.delete(name)
  expect(await store.read('a', always)).toBeNull()
  expect(files.get('index.json')).toBe('{}')
})

test('a clear overtakes all that was begun before it', async () => {
  const { files, io } = memoryDisk()
  const store = new HistoryDiskStore(io)
  await store.write('a', 'one', always)
  const [read, write] = [store.read('a', always), store.write('b', 'two', always)]
  // The epoch rises as soon as clear is called, before its own turn in the queue. The waiting
  // write then stops before it makes a file, and the read discards what it found.
  await store.clear()
  expect([await read, await write, [...files.keys()]]).toEqual([null, false, ['index.json']])
})

test('a full store gives up what was not needed for the longest time, never what it writes', async () => {
  const { io } = memoryDisk()
  const store = new HistoryDiskStore(io, 100)
  // Two values of 60 bytes make 120, over the budget of 100, so writing b evicts a and leaves 60.
  for (const key of ['a', 'b']) await store.write(key, key.repeat(60), always)
  expect([await store.read('a', always), (await store.read('b', always))?.length]).toEqual([null, 60])
  expect(await store.write('c', 'c'.repeat(101), always)).toBe(false)
})

// Worked through for { a: 1 }: 16 for the object, 8 + 16 for the key and 32 + 16 for the number
// make 88. A Map is counted by its pairs in the same way.
test.each([
  ['', 2],
  ['ab', 14],
  [null, 32],
  [[], 16],
  [['ab'], 46],
  [{ a: 1 }, 88],
  [new Map([['k', 'v']]), 64],
])('the size of %j is judged before it is written out', (value, bytes) => {
  expect(historyValueBytes(value, 1_000)).toBe(bytes)
})

test('a view comes back from disk as it was shown, for the same account alone', async () => {
  const host = new FakeHistoryHost()
  host.running = true
  host.add('user', 'Go')
  host.call()
  const transport = { page: async () => host.page(), details: async () => Promise.reject(), expanded: async () => null }
  const view = new HistoryViewController(transport, undefined, new ManualClock())
  await view.refresh()
  const authority = historyDiskAuthority('desk', 's')
  expect(await writeHistoryDisk(authority, view.getSnapshot())).toBe(true)
  const restored = await readHistoryDisk(authority)
  expect(restored).toMatchObject({ ready: true, readReceipt: view.getSnapshot().readReceipt })
  // The live view still streams, but nothing that comes back from disk may claim to.
  expect(historyWorkSummaries(restored?.items ?? []).map(({ isStreaming }) => isStreaming)).toEqual([false, false])
  expect(historyWorkSummaries(view.getSnapshot().items)[0]?.isStreaming).toBe(true)
  // The account is part of the key, so a new authority for bob looks elsewhere, and the one
  // captured for ann is no longer current.
  setMobileAuthOwner('bob')
  expect(await readHistoryDisk(historyDiskAuthority('desk', 's'))).toBeNull()
  expect(await readHistoryDisk(authority)).toBeNull()
  setMobileAuthOwner('ann')
  const later = historyDiskAuthority('desk', 's')
  // Not awaited on purpose: the key's epoch is raised before the first wait, so the write below
  // already fails. The fresh authority at the end is valid, so its null means that the value
  // itself is gone.
  const cleared = clearHistoryDisk(undefined, 's')
  expect(await writeHistoryDisk(later, view.getSnapshot())).toBe(false)
  await cleared
  expect(await readHistoryDisk(historyDiskAuthority('desk', 's'))).toBeNull()
})

const row = (id: string, more: object = {}) => ({
  id,
  role: 'user',
  content: id,
  createdAt: `2026-01-01T00:00:${id}`,
  ...more,
})
const ids = async () => (await cache.getCachedSessionMessages('desk', 's')).map(({ id }) => id)

test('copies of messages keep what came while they were being written', async () => {
  const authority = cache.captureSessionMessageCacheWriteAuthority('desk', 's')
  // This receipt is drawn after the authority captured its own, which is why the merge keeps row
  // 03 although the writer never saw it.
  await cache.cacheSessionListMessage('desk', 's', row('03', { cacheReceipt: nextHistoryCacheReceipt() }))
  await cache.cacheSessionMessagesIfCurrent(authority, [row('01'), row('02')])
  expect(await ids()).toEqual(['01', '02', '03'])
  const outdated = cache.captureSessionMessageCacheWriteAuthority('desk', 's')
  // Replacing raises the key's epoch and skips the merge, so rows 01 to 03 disappear and the
  // authority captured just before can no longer write.
  await cache.replaceCachedSessionMessages('desk', 's', [row('09')])
  expect(await cache.cacheSessionMessagesIfCurrent(outdated, [row('01')])).toBe(false)
  expect(await ids()).toEqual(['09'])
  // The order matters: the read and the write are queued first, then the clear ends their
  // authorities at once and waits for both before it empties the storage.
  const [first, second, clear] = [
    ids(),
    cache.cacheSessionMessages('desk', 's', [row('01')]),
    cache.clearCachedSessionMessages(),
  ]
  expect(cache.captureSessionMessageCacheWriteAuthority('desk', 's')).toBeNull()
  await Promise.all([second, clear])
  expect([await first, await ids()]).toEqual([[], []])
})

test('what one account read of a computer is nothing to another that reaches it too', async () => {
  await cache.cacheSessionMessages('desk', 's', [row('01')])
  setMobileAuthOwner('bob')
  expect(await ids()).toEqual([])
  // Both accounts share one file here, as the key holds only computer and session. The stored
  // account key makes ann's rows count as none, so bob's write replaces them.
  await cache.cacheSessionListMessage('desk', 's', row('02'))
  expect(await ids()).toEqual(['02'])
})

test('copies are small, and those of older versions are found', async () => {
  const key = cache.sessionMessageCacheKey('abc', ' a b ')
  // Each hash is taken from the trimmed id before characters are replaced, so 'a b' and 'a_b'
  // differ in their hashes though both read a_b.
  expect(key).toBe('zqt.mobileSessionMessageCache.v1.abc.1a47e90b.a_b.10a3f9f2')
  const heavy = [
    row('01', { content: { text: 'a', base64: 'x', image: 'data:image/png;base64,xx' } }),
    row('02', { content: 'x'.repeat(250_000) }),
    row('03', { content: JSON.stringify({ base64: 'x'.repeat(20_000), text: 'b' }) }),
  ]
  // The entry names no account, so it counts as belonging to whoever reads it. Migration moves the
  // text unchanged; the rows are trimmed when they are read.
  await keyValueStore.setItem(key ?? '', JSON.stringify({ version: 1, messages: heavy }))
  await cache.migrateLegacySessionMessageCache()
  expect(await keyValueStore.getItem(key ?? '')).toBeNull()
  const [picture, long, json] = await cache.getCachedSessionMessages('abc', 'a b')
  expect([picture?.content, String(long?.content).length, json?.content]).toEqual([
    { text: 'a', image: '' },
    200_000,
    '{"text":"b"}',
  ])
})
