/*
 * Runs the annotation editing against a small composer in memory and real calls to the file layer.
 * Pictures are plain text files here, so a test can tell by reading one whether it is the clean
 * picture or a marked one. Uploads do not run: candidates pile up in a queue, and a test ends one
 * by calling finishUpload or onAbandoned itself.
 */
import { expect, test } from 'vitest'
import { files } from '@/platform/files/files'
import type { MobileAttachment } from '../../outbox/attachments/attachment-record'
import type { AttachmentUploadCandidate } from '../attachments/uploads/upload-candidate'
import { createAnnotationEditing } from './annotation-editing'

const stroke = (x: number) => ({ points: [{ x, y: 0.5 }] })
const SMALL = { mimeType: 'image/jpeg', naturalWidth: 100, naturalHeight: 100 }

/**
 * A given `burnIn` takes the place of the fake one, which lets a test make the burn fail.
 */
async function startComposer(burnIn?: () => Promise<never>) {
  const photo = `${files.cacheDirectory}picked.jpg`
  await files.writeText(photo, 'clean')
  const burned: string[] = []
  const queued: AttachmentUploadCandidate[] = []
  const composer = { attachments: [{ id: 'a' }] as MobileAttachment[] }
  // Lives outside the editing object, so a second object made by `open` sees the same pending and
  // finished edits.
  const held = { annotated: new Map(), marking: new Map() }
  const open = () =>
    createAnnotationEditing(
      () => ({
        getAttachments: () => composer.attachments,
        getFreeSlots: () => 1,
        removeAttachment(id) {
          composer.attachments = composer.attachments.filter((attachment) => attachment.id !== id)
          editing.forgetAttachment(id)
        },
        enqueue: (candidate) => void queued.push(candidate),
        async burnIn({ base64, strokes }) {
          if (burnIn) return burnIn()
          // Notes the text of the picture that came in and the number of strokes, which shows
          // whether a burn began from the clean picture.
          burned.push(`${atob(base64)} with ${strokes.length}`)
          return { base64: btoa('marked'), mimeType: 'image/jpeg', width: 100, height: 100 }
        },
      }),
      held,
    )
  const editing = open()
  const finishUpload = (id: string) => {
    // Takes the newest candidate. Decorating also removes the replaced attachment through the
    // options, so the list has to be read again afterwards, on the next line.
    const record = editing.decorateUploadedAttachment({ id } as MobileAttachment, queued.at(-1) as never)
    composer.attachments = [...composer.attachments, record]
    return record
  }
  // What lies in the two annotation folders; the picked photo is outside them and does not count.
  const kept = async () =>
    (
      await Promise.all(
        ['annotation-sources', 'annotation-output'].map((folder) => files.list(files.cacheDirectory + folder)),
      )
    ).flat()
  return { photo, open, editing, burned, queued, composer, finishUpload, kept }
}

test('a second edit starts from the clean picture, also after one was given up', async () => {
  const { photo, open, editing, burned, queued, composer, finishUpload, kept } = await startComposer()
  await editing.submit({ ...SMALL, displayUri: photo, strokes: [stroke(0.1)], replaces: 'a' })
  // Also for who comes back to the task.
  await expect(open().submit({ ...SMALL, displayUri: photo, strokes: [], replaces: 'a' })).rejects.toThrow(
    'still being uploaded',
  )
  expect(finishUpload('b')).toMatchObject({ annotated: true, annotationRegions: [{ x0: 0.1 }] })
  expect(composer.attachments.map(({ id }) => id)).toEqual(['b'])

  const strokes = [...editing.strokesOf('b'), stroke(0.9)]
  // No file stands under this address. The edit works because the source kept for 'b' is preferred
  // to what is displayed.
  await editing.submit({ ...SMALL, displayUri: 'file:///shown', strokes, replaces: 'b' })
  // Giving up clears the pending replacement of 'b', or the next submit would be refused. The
  // clean source stays, as the entry of 'b' still lists it.
  queued.at(-1)?.onAbandoned?.()
  await editing.submit({ ...SMALL, displayUri: 'file:///shown', strokes, replaces: 'b' })
  expect(burned).toEqual(['clean with 1', 'clean with 2', 'clean with 2'])

  expect(finishUpload('c').annotationRegions).toHaveLength(2)
  // With the strokes gone and a JPEG source, nothing is burnt: the kept clean file itself is
  // queued.
  await editing.submit({ ...SMALL, displayUri: 'file:///shown', strokes: [], replaces: 'c' })
  expect(await files.readText(queued.at(-1)?.uri ?? '')).toBe('clean')
  expect(finishUpload('d')).not.toHaveProperty('annotated')
  editing.forgetAllAttachments()
  // Forgetting does not wait for the deletion, hence the polling.
  await expect.poll(kept).toEqual([])
  expect(await files.readText(photo)).toBe('clean')
})

test('marks of an earlier device are drawn upon, and nobody knows where they were', async () => {
  const { photo, editing, composer, finishUpload } = await startComposer()
  // Marked, but without an entry in `held`: the clean picture is not known here. The new record is
  // marked too, yet carries no regions.
  composer.attachments = [{ id: 'a', annotated: true } as MobileAttachment]
  await editing.submit({ ...SMALL, displayUri: photo, strokes: [stroke(0.1)], replaces: 'a' })
  expect(finishUpload('b')).toEqual({ id: 'b', annotated: true })
})

test('a burn that fails leaves the composer and the disk as they were', async () => {
  const { photo, editing, queued, kept } = await startComposer(async () => {
    throw new Error('annotation burn-in timed out')
  })
  // Taken before the failures, to show that the source copied for the failed burn is removed
  // again.
  const before = await kept()
  await expect(editing.submit({ ...SMALL, displayUri: photo, strokes: [stroke(0.1)] })).rejects.toThrow('timed out')
  // An address of this kind is refused before any file is made.
  await expect(editing.submit({ ...SMALL, displayUri: 'content://1', strokes: [] })).rejects.toThrow('drawn on')
  expect(queued).toEqual([])
  expect(await kept()).toEqual(before)
})
