/*
 * Runs the upload queue against fake uploads and a clock that moves only when told to. startQueue
 * records every effect in plain arrays, so a test enqueues pictures, lets the queue settle, ends
 * uploads by their index and compares what was recorded. The cases cover removal, failure and
 * retry, the time limit on loading, and uploads claimed for a message.
 */
import { expect, test, vi } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import type { MobileAttachment } from '../../../outbox/attachments/attachment-record'
import { createAttachmentUploadQueue } from './attachment-upload-queue'
import type { AttachmentUploadCandidate, PendingAttachmentUpload } from './upload-candidate'

const photo = (fields: Partial<AttachmentUploadCandidate> = {}): AttachmentUploadCandidate => ({
  kind: 'image',
  uri: 'file:///picked.jpg',
  name: 'picked.jpg',
  size: 9,
  ...fields,
})

/** A queue whose uploads end when the test says so. */
function startQueue() {
  const clock = new ManualClock()
  // Kept in the order in which uploads start. A retry adds a new entry, which is why a retried
  // upload is finished below at index 1.
  const uploads: { resolve: (record: MobileAttachment) => void; reject: (error: Error) => void; token: string }[] = []
  const world = { rows: [] as PendingAttachmentUpload[], composer: [] as string[], discarded: [] as string[] }
  const removed: string[] = []
  const errors: string[] = []
  const queue = createAttachmentUploadQueue({
    clock,
    upload: (_description, _uri, { token }) =>
      new Promise((resolve, reject) => void uploads.push({ resolve, reject, token })),
    discard: ({ id }) => void world.discarded.push(id),
    // The small copy has a uri of its own, so that the tests can tell its deletion from that of
    // the picked file.
    preprocess: async (image) => ({ ...image, uri: 'file:///small.jpg' }),
    statSize: async () => 9,
    assertSize: () => undefined,
    // Works in two steps: the record enters the composer only when the queue calls the function
    // that this promise yields.
    onUploaded:
      async ({ record }) =>
      () =>
        void world.composer.push(record.id),
    onFailed: (error) => void errors.push((error as Error).message),
    onPendingChange: (rows) => {
      world.rows = rows
    },
  })
  const cleanupLocalUris = (uris: readonly string[]) => void removed.push(...uris)
  // Advancing by zero lets waiting promise steps run without bringing any time limit nearer.
  const settle = () => clock.advance(0)
  const finish = async (at: number, id = `record-${at}`) => {
    uploads[at]?.resolve({ id } as MobileAttachment)
    await settle()
  }
  return { queue, clock, uploads, world, removed, errors, cleanupLocalUris, settle, finish }
}

test('what is removed during its upload never reaches the composer, and its object is deleted', async () => {
  const { queue, world, removed, cleanupLocalUris, settle, finish } = startQueue()
  const onAbandoned = vi.fn()
  queue.enqueue([photo({ cleanupLocalUris, onAbandoned }), photo()], { token: 'token' })
  await settle()
  expect(world.rows).toHaveLength(2)
  queue.remove(world.rows[0]?.localId ?? '')
  expect(world.rows).toHaveLength(1)
  // The upload of the removed photo still ends here, and its record must go to discard instead of
  // the composer.
  await finish(0)
  await finish(1)
  expect(world).toEqual({ rows: [], composer: ['record-1'], discarded: ['record-0'] })
  // Only the first photo was given cleanupLocalUris, so both deleted files are its own.
  expect(removed.sort()).toEqual(['file:///picked.jpg', 'file:///small.jpg'])
  expect(onAbandoned).toHaveBeenCalledOnce()
})

test('a failed upload stays with its own file and is tried again with a new token', async () => {
  const { queue, uploads, world, removed, errors, cleanupLocalUris, settle, finish } = startQueue()
  // A token that turns out null fails before upload is called, so uploads[0] below belongs to the
  // first retry.
  queue.enqueue([photo({ cleanupLocalUris })], { token: Promise.resolve(null) })
  await settle()
  expect(errors).toEqual(['Sign in again to upload pictures'])
  queue.retry(world.rows[0]?.localId ?? '', 'second')
  await settle()
  uploads[0]?.reject(new Error('The network is gone'))
  await settle()
  expect(world.rows).toMatchObject([{ failed: true, previewUri: 'file:///picked.jpg' }])
  // A failure deletes only the small copy; the picked file stays for the next attempt.
  expect(removed).toEqual(['file:///small.jpg'])
  queue.retry(world.rows[0]?.localId ?? '', 'third')
  await settle()
  await finish(1)
  expect(uploads.map(({ token }) => token)).toEqual(['second', 'third'])
  expect(world).toMatchObject({ rows: [], composer: ['record-1'] })
})

test('loading a photo has a time limit, its upload has none', async () => {
  const { queue, clock, world, errors, removed, cleanupLocalUris, settle, finish } = startQueue()
  let load = (_file: { uri: string }) => {}
  const resolve = () => new Promise<{ uri: string }>((loaded) => (load = loaded))
  queue.enqueue([photo({ uri: '', cleanupLocalUris, resolve }), photo()], { token: 'token' })
  // After these three minutes the photo that never loads is given up. The second photo's upload is
  // still open an hour later and ends normally, at index 0 because the first never got as far as
  // uploading.
  await clock.advance(180_000)
  expect(errors).toEqual(['The upload took too long. Try again.'])
  // A picture that loads after the limit is not uploaded any more, but its file must still be
  // deleted.
  load({ uri: 'file:///late.jpg' })
  await settle()
  expect(removed).toContain('file:///late.jpg')
  await clock.advance(3_600_000)
  await finish(0)
  expect(world.composer).toEqual(['record-0'])
  expect(clock.pending).toBe(0)
})

test.each([
  { taken: true, outcome: { rows: [], composer: [], discarded: ['record-0'] } },
  { taken: false, outcome: { rows: [], composer: ['record-0'], discarded: [] } },
])('an upload that a message takes over waits for its fate: $taken', async ({ taken, outcome }) => {
  const { queue, world, removed, cleanupLocalUris, settle, finish } = startQueue()
  queue.enqueue([photo({ cleanupLocalUris })], { token: 'token' })
  await settle()
  // Claiming takes the row away at once. The finished upload then waits, neither in the composer
  // nor discarded and with its local files kept, until end is called: true discards the record,
  // false hands it to the composer.
  const [claim] = queue.claimAll()
  expect(world.rows).toEqual([])
  await finish(0)
  expect(world.composer).toEqual([])
  expect(await claim?.prepare()).toMatchObject({ uri: 'file:///small.jpg' })
  expect(removed).toEqual([])
  claim?.end(taken)
  await settle()
  expect(world).toEqual(outcome)
})
