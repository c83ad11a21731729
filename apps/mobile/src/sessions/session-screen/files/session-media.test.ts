/*
 * Runs createSessionMedia against a disk cache in the test file system, with the computer's
 * answers and the upload API replaced by mocks. Each start() builds its own cache, and the tests
 * then resolve the same picture repeatedly. Text stands in for image bytes, so reading the
 * resolved address back tells which answer was stored, and the number of fetches tells whether the
 * cache was used.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createMediaObjects } from '@/device-link/media/media-objects'
import { recordPeerMedia } from '@/device-link/media/peer-media'
import type { RemoteMediaResult } from '@/device-link/media/remote-media'
import { createRemoteMediaDiskCache } from '@/device-link/media/remote-media-disk-cache'
import { REMOTE_MEDIA_NEVER_EXPIRES } from '@/device-link/media/resolved-remote-media'
import { createDeferred } from '@/lib/deferred'
import { randomUuid } from '@/platform/device/crypto'
import { files } from '@/platform/files/files'
import { createSessionMedia } from './session-media'

const url = 'zqt-file://open?path=%2Fwork%2Fbed.png'
const picture = { kind: 'image', url }
/**
 * The text becomes the file's content, so shownText can compare it directly after the bytes went
 * through the cache.
 */
const inline = (text: string) => ({ mimeType: 'image/png', size: text.length, inlineBase64: btoa(text) })

/**
 * `answer` is asked anew on each fetch and sees its options, so a test can change the reply over
 * time or by thumbnail.
 */
function start(answer: (url: string, options: { thumbnail?: boolean }) => RemoteMediaResult) {
  // A random directory keeps the tests from seeing each other's copies. The limit of 1,000 bytes
  // is what the 2,000-byte files of the last test exceed.
  const cache = createRemoteMediaDiskCache(`${files.cacheDirectory}${randomUuid()}/`, { maxBytes: 1_000 })
  const fetchRemoteMedia = vi.fn(async (url: string, options: object) => answer(url, options))
  const apiFetch = vi.fn(async (_path: string, _options: { method?: string }) => ({
    getUrl: 'https://objects.test/bed',
    expiresAt: '2099-01-01T00:00:00.000Z',
  }))
  // Each computer opened here shares the one cache, so only the device id within the cache key
  // keeps their pictures apart.
  const open = (deviceId: string) =>
    createSessionMedia({ deviceId, objects: createMediaObjects(apiFetch), openCache: () => cache, fetchRemoteMedia })
  const removals = () => apiFetch.mock.calls.filter(([, { method }]) => method === 'DELETE').length
  return { media: open('pc'), open, cache, fetchRemoteMedia, removals }
}
const shownText = async (resolved: Promise<{ url: string }>) => files.readText((await resolved).url)

test('a picture that was seen is shown from the phone, each computer having its own, until it is asked for anew', async () => {
  let version = 'first'
  const { media, open, fetchRemoteMedia } = start(() => inline(version))
  expect(await shownText(media.resolve(picture))).toBe('first')
  // From now on a fetch would bring "second", so reading "first" again proves that the copy was
  // used.
  version = 'second'
  expect(await media.resolve(picture)).toMatchObject({ expiresAt: REMOTE_MEDIA_NEVER_EXPIRES, previewable: true })
  expect(await shownText(media.resolve(picture))).toBe('first')
  expect(fetchRemoteMedia).toHaveBeenCalledTimes(1)
  expect(await shownText(open('laptop').resolve(picture))).toBe('second')
  // skipCache passes over the lookup but still stores what it fetched.
  expect(await shownText(media.resolve(picture, { skipCache: true }))).toBe('second')
})

test('a small rendering never stands for the whole picture, but the whole one serves for both', async () => {
  const { media, fetchRemoteMedia } = start((_url, { thumbnail }) => inline(thumbnail ? 'small' : 'whole'))
  const thumbnail = { ...picture, thumbnail: true }
  expect(await shownText(media.resolve(thumbnail))).toBe('small')
  expect(await shownText(media.resolve(picture))).toBe('whole')
  // Both renderings are stored by now, and the thumbnail's own entry is looked up before the whole
  // picture, so this is still "small" without a third fetch.
  expect(await shownText(media.resolve(thumbnail))).toBe('small')
  expect(fetchRemoteMedia).toHaveBeenCalledTimes(2)

  // A fresh address with no thumbnail entry: the whole picture is fetched once, and the thumbnail
  // lookup then falls back to it. That makes three fetches, not four.
  const other = { kind: 'image', url: `${url}&v=2` }
  await media.resolve(other)
  expect(await shownText(media.resolve({ ...other, thumbnail: true }))).toBe('whole')
  expect(fetchRemoteMedia).toHaveBeenCalledTimes(3)
})

test('an uploaded picture is shown at once, kept meanwhile, and then removed from where it was uploaded', async () => {
  // Holds the copying open, so that the test can look at the state before the bytes have arrived.
  const download = createDeferred<Response>()
  vi.stubGlobal('fetch', () => download.promise)
  onTestFinished(() => void vi.unstubAllGlobals())
  const { media, fetchRemoteMedia, removals } = start(() => ({ mimeType: 'image/png', size: 5, ossKey: 'bed' }))
  const onLocalCopy = vi.fn()
  expect(await media.resolve(picture, {}, { onLocalCopy })).toMatchObject({ url: 'https://objects.test/bed' })
  // Released while the copy is unfinished: release() has to wait for the pending store before it
  // removes the object.
  media.release()
  // Lets the waiting promise callbacks run first; a removal that came too early would be counted
  // below.
  await new Promise(setImmediate)
  expect(removals()).toBe(0)
  download.resolve(new Response('whole'))
  // The finished copy and the earlier release() can both ask for the removal, so the exact number
  // is left open.
  await vi.waitFor(() => expect(removals()).toBeGreaterThan(0))
  expect(await shownText(Promise.resolve(onLocalCopy.mock.lastCall?.[0]))).toBe('whole')
  expect(await shownText(media.resolve(picture))).toBe('whole')
  expect(fetchRemoteMedia).toHaveBeenCalledTimes(1)
})

test('a file that lies here for a moment is copied; without room a film fails, and a picture is shown as it came', async () => {
  // The result carries no address of its own. recordPeerMedia ties it to the file and to its
  // cleanup, which is why the tests answer with this same object.
  async function staged(mimeType: string, size: number) {
    const uri = `${files.cacheDirectory}${randomUuid()}`
    const result = { mimeType, size }
    await files.writeText(uri, 'x'.repeat(size))
    recordPeerMedia(result, uri, () => files.remove(uri))
    return { result, uri }
  }
  const small = await staged('image/png', 10)
  const kept = await start(() => small.result).media.resolve(picture)
  expect(kept.url).not.toBe(small.uri)
  // The cleanup may finish after resolve() has returned, so its effect is waited for.
  await vi.waitFor(async () => expect(await files.info(small.uri)).toBeNull())
  expect((await files.info(kept.url))?.size).toBe(10)

  const film = await staged('video/mp4', 2_000)
  await expect(start(() => film.result).media.resolve({ kind: 'video', url })).rejects.toThrow('VIDEO_CACHE_FAILED')
  // Two files, because the picture is fetched a second time when the first one cannot be kept.
  // Each fetch takes one from the list, and the address of the second is the one shown.
  const large = [await staged('image/png', 2_000), await staged('image/png', 2_000)]
  const [, second] = large
  const shown = await start(() => large.shift()?.result ?? {}).media.resolve(picture)
  expect(shown.url).toBe(second?.uri)
})
