/*
 * Makes a picture's registration overlap with the start-up removal of unnamed files, and checks
 * that the removal takes the old file but not the new one.
 */
import { expect, test, vi } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { files } from '@/platform/files/files'
import { registerSentAttachmentThumb, resolveSentAttachmentThumb } from './sent-attachment-thumbs'

test('a picture that is kept while the leftovers of earlier runs are removed stays', async () => {
  setMobileAuthOwner('ada')
  const folder = `${files.documentDirectory}sent-attachment-thumbs/`
  await files.writeText(`${folder}leftover.png`, 'old')
  await files.writeText(`${files.cacheDirectory}photo.png`, 'photo')
  let noteKept: () => void = () => undefined
  const kept = new Promise<void>((resolve) => {
    noteKept = resolve
  })
  // Kept before the spy replaces it, so that the delayed call still lists the real folder.
  const list = files.list
  vi.spyOn(files, 'list').mockImplementation(async (path) => {
    await kept
    return list(path)
  })
  await registerSentAttachmentThumb('zqt-image://photo.png', `${files.cacheDirectory}photo.png`)
  // The listing now includes the new picture, although the removal collected its names earlier.
  noteKept()
  await vi.waitFor(async () => expect(await files.info(`${folder}leftover.png`)).toBeNull())
  expect(await resolveSentAttachmentThumb('zqt-image://photo.png')).toMatchObject({ size: 5 })
})
