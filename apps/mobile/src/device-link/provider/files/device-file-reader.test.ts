/*
 * Checks which road readDeviceFile takes, with plain functions as its sources. The defaults
 * describe a large file for which the direct way gives nothing, so the read ends in the storage; a
 * test changes just the sources it is about. The table compares results by identity, which shows
 * the source they came from.
 */
import { expect, test, vi } from 'vitest'
import { CodedError } from '@/lib/coded-error'
import { settle } from '@/lib/manual-clock'
import type { RemoteMediaResult } from '../../media/remote-media'
import { type DeviceFileSources, readDeviceFile } from './device-file-reader'

const V1 = '1'.repeat(64)
const V2 = '2'.repeat(64)
/**
 * This one and small only describe a file, so the reader goes on looking; transferRequired also
 * makes it skip the way inside the answer.
 */
const large = { size: 9_000_000, mimeType: 'video/mp4', version: V1, transferRequired: true }
const small = { size: 9, mimeType: 'image/png', version: V1 }
const staged = { ...small, ossKey: '' }
const uploaded = { ...large, ossKey: 'key' }
const inline = { ...small, inlineBase64: 'YQ==' }

function sources(changes: Partial<DeviceFileSources>) {
  return {
    prepare: async () => large as RemoteMediaResult,
    revalidate: async () => ({ version: V1 }),
    inline: async () => inline as RemoteMediaResult,
    // Null says that this way is not open, which is no failure, and the reader moves on to the
    // fallback.
    peer: async () => null,
    fallback: vi.fn(async () => uploaded as RemoteMediaResult),
    discard: vi.fn(),
    isCurrent: () => true,
    ...changes,
  }
}
/**
 * With the code 'NEVER' it marks a source that must not be called: the read would reject or, for
 * peer, end with the storage's result.
 */
const fails = (code: string) => async () => {
  throw new CodedError(code)
}

test.each<[string, Partial<DeviceFileSources>, RemoteMediaResult]>([
  ['a small file comes inside the answer', { prepare: async () => small }, inline],
  [
    'one from before is not asked for',
    { prepare: async () => small, inlineCache: { read: async () => staged, store() {} } },
    staged,
  ],
  ['an older computer answers at once', { prepare: async () => inline, inline: fails('NEVER') }, inline],
  ['a large file comes directly', { peer: async () => staged }, staged],
  ['a player gets a stream', { peerStream: async () => staged, peer: fails('NEVER') }, staged],
  ['a slow way gives way to the storage', { peer: fails('FILE_PEER_SLOW') }, uploaded],
])('%s', async (_name, changes, expected) => {
  expect(await readDeviceFile(sources(changes))).toBe(expected)
})

test("a file that changed on the way, or that nobody waits for, is nobody else's to deliver", async () => {
  const changed = sources({ peer: fails('FILE_PEER_CHANGED') })
  await expect(readDeviceFile(changed)).rejects.toMatchObject({ code: 'FILE_PEER_CHANGED' })
  expect(changed.fallback).not.toHaveBeenCalled()
  let isCurrent = true
  const left = sources({
    isCurrent: () => isCurrent,
    async peer() {
      // The caller leaves while the file is on its way, so the result that still arrives has to be
      // discarded.
      isCurrent = false
      return staged
    },
  })
  await expect(readDeviceFile(left)).rejects.toMatchObject({ code: 'FILE_PEER_CANCELLED' })
  expect(left.discard).toHaveBeenCalledWith(staged)
})

test('a copy on the phone is shown at once, and followed by a newer version', async () => {
  const retain = vi.fn(async () => {})
  const cacheFirst = { read: async () => staged, retain }
  expect(await readDeviceFile(sources({ cacheFirst }))).toBe(staged)
  // The check for a newer version runs on after the copy was returned, so it has to settle before
  // retain is examined.
  await settle()
  expect(retain).not.toHaveBeenCalled()
  await readDeviceFile(sources({ cacheFirst, revalidate: async () => ({ version: V2 }) }))
  await settle()
  expect(retain).toHaveBeenCalledWith(uploaded)
})
