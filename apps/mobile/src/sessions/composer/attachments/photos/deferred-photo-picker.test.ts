/*
 * Drives picked photos through resolving, releasing and cancelling with a fake picker whose `load`
 * each test supplies.
 */
import { expect, test, vi } from 'vitest'
import { type LoadedPhoto, type PhotoPickerModule, pickDeferredLibraryPhotos } from './deferred-photo-picker'

/**
 * Picks a single item and hands back its `resolve` with the picker, so that a test can time the
 * fetch itself and look at the calls.
 */
async function pick(load: () => Promise<LoadedPhoto>, mediaType: 'image' | 'video' = 'image') {
  const picker = {
    pickMedia: async () => [{ id: 'p', mediaType, previewUri: 'file:///small.jpg', name: 'IMG_1.jpg' }],
    load,
    cancel: vi.fn(),
    release: vi.fn(),
  } satisfies PhotoPickerModule
  const [candidate] = (await pickDeferredLibraryPhotos({ limit: 1, videos: true }, picker)) ?? []
  if (!candidate?.resolve) throw new Error('Nothing was picked')
  return { picker, candidate, resolve: candidate.resolve }
}

test('the bytes of a photo are fetched when its upload starts, and let go of once', async () => {
  const { picker, candidate, resolve } = await pick(async () => ({ uri: 'file:///whole.png', fileName: 'whole.png' }))
  expect(candidate).toMatchObject({ kind: 'image', uri: 'file:///small.jpg' })
  expect(await resolve(new AbortController().signal)).toMatchObject({ uri: 'file:///whole.png', mimeType: 'image/png' })
  // Both callbacks lead to the same guarded release, so the second must not reach the picker.
  candidate.onConsumed?.()
  candidate.onAbandoned?.()
  expect(picker.release).toHaveBeenCalledOnce()
  // Once released, the photo cannot be fetched again, even with a fresh signal.
  await expect(resolve(new AbortController().signal)).rejects.toThrow('cancelled')
})

test('a photo that is not wanted any more is not fetched to the end', async () => {
  const controller = new AbortController()
  // The abort happens while `load` runs, yet `load` still succeeds: the result must be refused
  // afterwards, not only before the start.
  const { picker, resolve } = await pick(async () => {
    controller.abort()
    return { uri: 'file:///whole.png' }
  })
  await expect(resolve(controller.signal)).rejects.toThrow('cancelled')
  expect(picker.cancel).toHaveBeenCalledWith('p')
  // A video that loads without an address is an error, whereas a missing picker gives null.
  const video = await pick(async () => ({}), 'video')
  await expect(video.resolve(new AbortController().signal)).rejects.toThrow('The file could not be read')
  expect(await pickDeferredLibraryPhotos({ limit: 1, videos: true }, null)).toBe(null)
})
