/*
 * Runs the cache of peer files against the platform's file store, from staging through keeping and
 * reading to clearing. Caches are shared by scope within the process, so each test opens one under
 * a random scope and starts with nothing kept.
 */
import { expect, test } from 'vitest'
import { randomUuid } from '@/platform/device/crypto'
import { files } from '@/platform/files/files'
import { clearPeerFileCaches, createPeerFileCache, newStagedPath, stageFile } from './peer-file-cache'
import { peerMediaUri } from './peer-media'
import type { RemoteMediaResult } from './remote-media'

const always = () => true
async function stagedFile(size: number, version: string): Promise<RemoteMediaResult> {
  const path = await newStagedPath()
  await files.writeBytes(path, new Uint8Array(size))
  return (await stageFile(path, { size, version, mimeType: 'text/plain' })) as RemoteMediaResult
}

test('a kept file is handed out as a copy, in the version that is asked for, until it is outdated', async () => {
  const cache = await createPeerFileCache(randomUuid())
  const version = 'a'.repeat(64)
  const file = { size: 5, mimeType: 'text/plain', version }
  await cache.store('mac', 'one', await stagedFile(5, version))

  const [first, second] = [await cache.read('mac', 'one', file, always), await cache.readLatest('mac', 'one', always)]
  expect([first, second]).toMatchObject([file, file])
  // Every read copies the kept file to a new staged path, so releasing one result leaves the other
  // readable.
  expect(peerMediaUri(first as RemoteMediaResult)).not.toBe(peerMediaUri(second as RemoteMediaResult))
  expect(await cache.read('mac', 'one', { ...file, version: 'b'.repeat(64) }, always)).toBeNull()
  expect(await cache.readLatest('pc', 'one', always)).toBeNull()

  // The announced 2 GiB exceed the 1 GiB that the cache may hold, and the file already kept must
  // survive the request.
  await cache.prune('mac', 'two', 2_147_483_648)
  expect(await cache.readLatest('mac', 'one', always)).toMatchObject(file)
  await cache.invalidate('mac', 'one')
  expect(await cache.readLatest('mac', 'one', always)).toBeNull()
})

test('nothing stays when an account signs out, nor what arrives afterwards', async () => {
  const kept = () => Promise.all(['peer-files', 'peer-staged'].map((name) => files.list(files.cacheDirectory + name)))
  const cache = await createPeerFileCache(randomUuid())
  await cache.store('mac', 'one', await stagedFile(5, 'a'.repeat(64)))
  await clearPeerFileCaches()
  expect(await kept()).toEqual([[], []])
  // The old cache object is still in hand after the clearing. Its late store must keep nothing, so
  // only the newly staged file is listed.
  await cache.store('mac', 'two', await stagedFile(5, 'a'.repeat(64)))
  expect(await kept()).toEqual([[], [expect.any(String)]])
})
