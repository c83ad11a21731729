/*
 * Runs the disk cache against the app's file layer, with a new folder for each test that stores
 * something. The tests follow copies through eviction, protection, a restart and clearing, with a
 * limit of 100 bytes so that a few small files fill it.
 */
import { expect, test } from 'vitest'
import { randomUuid } from '@/platform/device/crypto'
import { files } from '@/platform/files/files'
import { cacheKeyOf, createRemoteMediaDiskCache } from './remote-media-disk-cache'

const newFolder = () => `${files.cacheDirectory}${randomUuid()}/`
const text = (length: number) => btoa('x'.repeat(length))

test('media are named alike on every phone', () => {
  expect([cacheKeyOf('abc'), cacheKeyOf('')]).toEqual(['1a47e90bf32dabb503', '811c9dc5811c9dc500'])
})

test('what was used last stays when there is no more room, and so does what is being played', async () => {
  let time = 0
  // Each reading of this clock is one higher, so no two uses tie and the order of eviction is
  // fixed.
  const cache = createRemoteMediaDiskCache(newFolder(), { maxBytes: 100, now: () => ++time })
  const kept = async (...urls: string[]) => Promise.all(urls.map(async (url) => (await cache.lookup(url)) !== null))
  for (const url of ['a', 'b']) expect(await cache.storeBytes(url, text(50), 'image/png')).toBe(true)
  // This makes a newer than b, so storing c (150 bytes in all) evicts b.
  await cache.lookup('a')
  expect(await cache.storeBytes('c', text(50), 'image/png')).toBe(true)
  expect(await kept('a', 'b', 'c')).toEqual([true, false, true])

  const release = cache.protect('a')
  // With a protected, removing c still leaves 110 bytes, so d itself goes as well.
  await cache.storeBytes('d', text(60), 'image/png')
  expect(await kept('a', 'c', 'd')).toEqual([true, false, false])
  release()
  expect(await cache.storeBytes('d', text(60), 'image/png')).toBe(true)
  expect(await kept('a', 'd')).toEqual([false, true])
  // One byte over the limit fails before the rename, so the earlier d survives.
  expect(await cache.storeBytes('d', text(101), 'image/png')).toBe(false)
  expect(await kept('d')).toEqual([true])
})

test('the next start finds the files and removes what was left half written; once cleared nothing comes back', async () => {
  const folder = newFolder()
  const open = () => createRemoteMediaDiskCache(folder, { maxBytes: 100 })
  await open().storeBytes('a', text(10), 'image/png')
  await files.writeText(`${folder}left.tmp`, 'half')
  const cache = open()
  // The first lookup loads the index, and that load is what sweeps away the stray file.
  expect(await cache.lookup('a')).toMatchObject({ mimeType: 'image/png', size: 10 })
  expect(await files.info(`${folder}left.tmp`)).toBeNull()

  // Not awaited, so that clear overtakes it.
  const late = cache.storeBytes('b', text(10), 'image/png')
  await cache.clear()
  expect([await late, await cache.lookup('a'), await files.list(folder)]).toEqual([false, null, []])
})
