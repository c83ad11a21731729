/*
 * Follows shares from a fake device through SharedPayloadSource and the shareBatches queue to the
 * deletion of their files. The earlier tests cover which payloads are let through, which files may
 * be deleted, and that a broken snapshot doesn't block the next. The last one walks the shared
 * queue through sign-in, choice, hand-over and a change of account, so its steps depend on their
 * order.
 */
import { beforeEach, expect, it } from 'vitest'
import { invalidateMobileAuthOwnerForSwitch, setMobileAuthOwner } from '@/auth/auth-owner'
import { files } from '@/platform/files/files'
import { incomingShareText, shareBatches } from './share-batches'
import { deleteIncomingSharedFiles, sharedCopyAt } from './share-files'
import { SharedPayloadSource } from './shared-payloads'

/**
 * One digit short on purpose: copyOf adds it, so copyOf(1) lies in a folder ending in 1. A number
 * with two digits would no longer fit the pattern of a share folder. Each copy has its own folder
 * because deletion removes the whole folder.
 */
const FOLDER = 'zephyn-share-00000000-0000-4000-8000-00000000000'
const copyOf = (at: number) => `${files.cacheDirectory}${FOLDER}${at}/photo ${at}.png`

/** A device that holds one share until it is told that it was taken. */
function deviceWith(snapshot: string, refuses = false) {
  const device = {
    snapshot,
    readSnapshot: () => device.snapshot,
    clearSnapshot(text: string) {
      // Clears only the snapshot that was read, so a share that arrived in the meantime is not
      // lost.
      if (refuses || text !== device.snapshot) return false
      device.snapshot = ''
      return true
    },
  }
  return device
}
const share = (id: string, ...payloads: object[]) => JSON.stringify({ version: 1, id, payloads })

beforeEach(async () => {
  setMobileAuthOwner('ada')
  for (const at of [1, 2]) await files.writeText(copyOf(at), 'x')
})

it('offers what is there, and deletes one file without the others', async () => {
  // This copy was never written, so it drops out of the payloads while its neighbours keep their
  // order.
  const gone = copyOf(9)
  const entries = [{ value: 'Look' }, { value: copyOf(1) }, { value: gone }, { value: copyOf(2) }]
  const device = deviceWith(share('a', ...entries.map((entry, at) => ({ ...entry, type: at ? 'image' : 'text' }))))
  const waiting = await new SharedPayloadSource(device).read()
  expect(waiting?.payloads.map(({ value }) => value)).toEqual(['Look', copyOf(1), copyOf(2)])
  await deleteIncomingSharedFiles([copyOf(1)])
  expect([await files.info(copyOf(1)), (await files.info(copyOf(2)))?.size]).toEqual([null, 1])
  waiting?.acknowledge()
  expect(device.snapshot).toBe('')
})

it('neither sends nor deletes a file that a sender has only named', async () => {
  const own = `${files.documentDirectory}accounts.db`
  // Starts in the cache and names a genuine share folder, but the '..' in its parent path leads
  // out again.
  const sly = `${files.cacheDirectory}../documents/${FOLDER}1/accounts.db`
  // Here the plain text matches the share pattern, since %2F is no slash to it; decoding the name
  // reveals the way out.
  const encoded = `${files.cacheDirectory}${FOLDER}1/..%2F..%2Fdocuments%2Faccounts.db`
  await files.writeText(own, 'secret')
  const device = deviceWith(
    share('b', { value: own, type: 'file' }, { value: sly, type: 'file' }, { value: encoded, type: 'file' }),
  )
  expect(await new SharedPayloadSource(device).read()).toBeNull()
  await deleteIncomingSharedFiles([own, sly, encoded])
  expect(await files.readText(own)).toBe('secret')
  expect([sly, encoded].map(sharedCopyAt)).toEqual([null, null])
})

// Three ways to be broken: text that doesn't parse, version 2 where 1 is written elsewhere, and a
// list in place of an object.
it.each(['{', share('').replace('1', '2'), '[]'])('lets no broken share hold up the next: %s', async (snapshot) => {
  const device = deviceWith(snapshot)
  const source = new SharedPayloadSource(device)
  expect(await source.read()).toBeNull()
  device.snapshot = share('next', { value: 'hello', type: 'text' })
  expect((await source.read())?.id).toBe('next')
})

it('belongs to who shared it', async () => {
  // Being signed out is not the same as switching, so a share is still queued now, under an owner
  // without an account.
  setMobileAuthOwner(null)
  const stage = (id: string, value = 'words') =>
    shareBatches.stage({
      id,
      payloads: [{ value, shareType: value === 'words' ? 'text' : 'file' }],
      acknowledge() {},
      discard() {},
    })
  stage('early')
  // Whoever signs in first takes it over.
  setMobileAuthOwner('ada')
  expect(shareBatches.head.get()?.id).toBe('early')
  expect(shareBatches.choose('early', 'new')).toBe(true)
  stage('later', copyOf(2))
  // 'later' waits in second place, and only the head can be handed over.
  expect(shareBatches.consume('later')).toBeNull()
  expect(incomingShareText(shareBatches.consume('early')?.payloads ?? [])).toBe('words')
  // The id was noted as gone when it was consumed, and beginReading has not cleared that, so
  // staging it again has no effect.
  stage('early')
  expect(shareBatches.head.get()?.id).toBe('later')
  // A switch that ends where it began changes nothing; one to somebody else takes the files along.
  invalidateMobileAuthOwnerForSwitch()
  setMobileAuthOwner('ada')
  expect(shareBatches.head.get()?.id).toBe('later')
  // The batch leaves the queue at once, but its folder is deleted without being awaited; hence the
  // poll below.
  setMobileAuthOwner('grace')
  expect(shareBatches.head.get()).toBeNull()
  await Promise.resolve()
  await expect.poll(() => files.info(copyOf(2))).toBeNull()
})
