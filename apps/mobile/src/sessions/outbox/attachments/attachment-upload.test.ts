/*
 * Checks uploads from the picked file to the stored object, first against a sandbox server, then
 * with a hand-made request and a manual clock for failures and silence. The setup points the
 * endpoints at the sandbox, signs in and sets the auth owner before a test runs. Without an owner
 * an upload counts as inactive and no thumbnail would be kept.
 */
import { parseAttachmentOssRef } from 'tamber-shared/attachments'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { EDITION_MANIFEST } from '@/auth/endpoints/builtin-manifests'
import { applyResolvedClientEndpoints } from '@/auth/session-realm'
import { ManualClock } from '@/lib/manual-clock'
import { files } from '@/platform/files/files'
import { startTestSandbox, type TestSandbox } from '../../../../../../packages/sandbox/src/testing/test-sandbox.ts'
import { discardMobileUploadedAttachment } from './attachment-objects'
import { putAttachmentWithRecovery } from './attachment-put'
import { type FileUploadOptions, uploadMobileAttachmentFromFile } from './attachment-upload'
import { getSentAttachmentThumbUri } from './sent-attachment-thumbs'

let sandbox: TestSandbox
let token: string
/**
 * The size is that of the text `photo`, which `upload` writes. The folder and the capitals in the
 * name are there to be removed from the record's name and extension.
 */
const photo = { name: 'holiday/Beach.PNG', size: 5, mimeType: 'image/png' }

beforeAll(async () => {
  sandbox = await startTestSandbox()
  applyResolvedClientEndpoints({ ...EDITION_MANIFEST, deviceLinkApiBaseUrl: sandbox.origin, region: null })
  token = (await sandbox.signIn('ada@example.com')).accessToken
  setMobileAuthOwner('ada')
})
afterAll(() => sandbox.close())

async function upload(options: Partial<FileUploadOptions> = {}, description = photo) {
  // A fresh path for each call, so that no test finds the file of another.
  const path = `${files.cacheDirectory}picked-${crypto.randomUUID()}`
  await files.writeText(path, 'photo')
  return uploadMobileAttachmentFromFile(description, path, { token, deviceId: 'desk', ...options })
}
/** The status of a read with the account's own right to the object. */
async function statusOf(path: string): Promise<number> {
  const key = parseAttachmentOssRef(path)?.ossKey
  // 200 as long as the object exists, 404 once it is deleted.
  return (await sandbox.call('POST', '/api/device-link/media/presign-get', { token, body: { key } })).status
}

test('a photo lies in the storage under its reference, and on the phone as it was sent', async () => {
  const attachment = await upload()
  expect(attachment).toMatchObject({ name: 'Beach.PNG', ext: '.png', category: 'image', url: attachment.path })
  expect(await statusOf(attachment.path)).toBe(200)
  // Can be read at once, because the upload waits for the thumbnail to be registered before it
  // returns.
  const kept = getSentAttachmentThumbUri(attachment.path)
  expect(kept && (await files.readText(kept))).toBe('photo')
  // Nothing is left of the copy that was made for the upload.
  expect((await files.list(files.cacheDirectory)).filter((name) => name.startsWith('device-link-upload-'))).toEqual([])

  discardMobileUploadedAttachment(attachment, { getToken: async () => token })
  // The discard is not awaited, so its effect has to be polled for.
  await vi.waitFor(async () => expect(await statusOf(attachment.path)).toBe(404))
})

test('an upload that fails leaves no object behind', async () => {
  const asked: string[] = []
  const request = async (path: string, { method }: { method: string }) => {
    asked.push(`${method} ${path.split('/').at(-1)}`)
    return { putUrl: 'http://storage', key: 'k' }
  }
  const refused = async () => ({ status: 403, body: '<Error><Code>AccessDenied</Code></Error>' })
  await expect(upload({ deps: { request, uploadFileNative: refused } })).rejects.toThrow('403 (AccessDenied)')
  // The refused transfer itself is not in this list; it shows that the delete follows the presign,
  // and that it was asked before the rejection came out.
  expect(asked).toEqual(['POST presign-put', 'DELETE media'])
  // Says 6 bytes where the file has 5: the size check rejects it before anything is sent.
  await expect(upload({}, { ...photo, size: 6 })).rejects.toThrow('expected 6, actual 5')
})

test('an upload lives for as long as bytes leave, and is tried once more when they stop', async () => {
  const clock = new ManualClock()
  const attempts: { signal: AbortSignal; sent: (bytes: number) => void; answer: (status: number) => void }[] = []
  const onLateSuccess = vi.fn()
  const put = putAttachmentWithRecovery(
    (signal, sent) =>
      new Promise((resolve) => void attempts.push({ signal, sent, answer: (status) => resolve({ status }) })),
    { clock, onLateSuccess },
    true,
  )
  // The promise rejects while the clock is still being advanced, before `expect` listens to it.
  // Without this handler that would be reported as an unhandled rejection.
  put.catch(() => undefined)
  // Three waits of 59 seconds make 177 in all, well over a minute, yet the attempt lives on
  // because progress restarts the wait each time.
  for (const bytes of [1, 2, 3]) {
    await clock.advance(59_000)
    attempts[0]?.sent(bytes)
  }
  // Now a full minute passes without progress, and the first attempt is aborted.
  await clock.advance(60_000)
  expect(attempts[0]?.signal.aborted).toBe(true)
  // Leaves time for the pause before the second attempt, which then gets its own silent minute.
  await clock.advance(800)
  await clock.advance(60_000)
  await expect(put).rejects.toThrow(/took too long/)
  expect(attempts).toHaveLength(2)
  // The aborted attempt succeeds after all. That must be reported, since an object may now lie in
  // the storage that nobody refers to.
  attempts[0]?.answer(200)
  await clock.advance(0)
  expect(onLateSuccess).toHaveBeenCalledOnce()
  // No timer may outlive the upload.
  expect(clock.pending).toBe(0)
})
