import { expect, test, vi } from 'vitest'
import { CodedError } from '@/lib/coded-error'
import type { PhotoLibrary } from '@/platform/files/photo-library'
import { loadContextSheetMedia, resolveContextSheetMediaAssetForUpload } from './context-sheet-media'

const asset = { id: '1', filename: 'IMG_1.HEIC', uri: 'library://1', width: 4032, height: 3024 }

test('a phone that keeps its photos to itself is asked for nothing; one that does not is asked once', async () => {
  // No library is passed here, so the platform decides, and the answer comes without an error.
  expect(await loadContextSheetMedia('recent')).toEqual({ status: 'unavailable', assets: [] })
  const library = {
    readPermission: async () => ({ granted: false, canAskAgain: true }),
    requestPermission: vi.fn(async () => ({ granted: true, canAskAgain: true })),
    newest: async () => [asset],
  } as unknown as PhotoLibrary
  expect(await loadContextSheetMedia('recent', undefined, library)).toEqual({ status: 'ready', assets: [asset] })
  // Reading still says that the user can be asked, so the request is made again and its refusal
  // decides the status.
  library.requestPermission = async () => ({ granted: false, canAskAgain: false })
  expect((await loadContextSheetMedia('recent', undefined, library)).status).toBe('denied')
})

test('a photo of the library becomes a file that everybody can open', async () => {
  const change = vi.fn(async () => ({ uri: 'file:///a.jpg', width: 2048, height: 1536 }))
  const library = { info: async () => ({ localUri: ' file:///a.heic ' }) }
  // The long edge shrinks from 4032 to 2048 and the short one with it: 3024 × 2048 / 4032 = 1536.
  // The blanks around the local address must be gone before the conversion.
  expect(await resolveContextSheetMediaAssetForUpload(asset, { library, change })).toEqual({
    ...{ filename: 'IMG_1.jpg', uri: 'file:///a.jpg', width: 2048, height: 1536 },
    optimized: true,
  })
  expect(change).toHaveBeenCalledWith('file:///a.heic', { resize: { width: 2048 }, format: 'jpeg', compress: 0.9 })
  // With this error code the photo's own address and measurements are used, and a JPEG name leaves
  // it unconverted.
  const unknown = { info: () => Promise.reject(new CodedError('ERR_UNABLE_TO_LOAD')) }
  const jpeg = { ...asset, filename: 'a.jpg' }
  expect(await resolveContextSheetMediaAssetForUpload(jpeg, { library: unknown, change })).toEqual({
    ...{ filename: 'a.jpg', uri: 'library://1', width: 4032, height: 3024 },
  })
})
