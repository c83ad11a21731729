/*
 * Exercises the copying of attachments into the outbox folder and the sweep that precedes the
 * first copy. The damaged row and the orphan must be written before retainOutboxFile is first
 * called, because that call starts the sweep and it runs once in a run.
 */
import { expect, test } from 'vitest'
import { files } from '@/platform/files/files'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { buildOutboxItem } from './outbox-item'
import { DURABLE_OUTBOX_PREFIX } from './outbox-record'
import { durableOutboxDirectory, removeOutboxFiles, retainOutboxFile } from './retained-files'

const recordOf = (sessionId: string) => {
  const input = { clientId: 'c/..', sessionId, text: '', permissionModeAtSend: 'ask' }
  const item = buildOutboxItem({ ...input, readyAttachments: [], claimedUploads: [] })
  return { accountId: 'global:a', deviceId: '..', item }
}
const root = `${files.documentDirectory}message-outbox/`

test('copies stay in their own folder, whatever a computer calls its sessions, and a damaged row stops none', async () => {
  await keyValueStore.setItem(`${DURABLE_OUTBOX_PREFIX}a/b/c/d`, 'damaged')
  const orphan = `${root}a/b/c/d/slot-0-old.png`
  await files.writeText(orphan, 'old')
  const uri = `${files.cacheDirectory}photo`
  await files.writeText(uri, 'photo')
  // Size 0 means that the size is not known, so the copy is measured instead: the text "photo"
  // gives the 5 expected below.
  const source = { uri, name: 'IMG.1.HEIC', mimeType: 'image/heic', kind: 'image', size: 0 }

  for (const sessionId of ['..', '../../..', 'plain']) {
    const record = recordOf(sessionId)
    const entry = await retainOutboxFile(record, 2, source)
    expect(entry).toMatchObject({ slot: 2, size: 5, fileName: expect.stringMatching(/^slot-2-[a-z0-9]+\.heic$/) })
    // Resolving the address collapses parent steps, so a name that climbs would fail the two
    // checks that follow.
    const folder = new URL(durableOutboxDirectory(record)).href
    expect(folder.startsWith(root)).toBe(true)
    // Four names and the empty piece after the closing slash make 5.
    expect(folder.slice(root.length).split('/')).toHaveLength(5)
    expect(await files.list(folder)).toEqual([entry.fileName])
    await removeOutboxFiles(record)
    expect(await files.info(folder)).toBeNull()
  }
  // Its record may be the one that nobody can read.
  expect(await files.info(orphan)).not.toBeNull()

  // An empty source fails even when no size is expected; the failed copy is taken away while its
  // folder stays.
  await files.writeText(uri, '')
  await expect(retainOutboxFile(recordOf('empty'), 0, source)).rejects.toThrow('OUTBOX_FILE_COPY_FAILED')
  expect(await files.list(durableOutboxDirectory(recordOf('empty')))).toEqual([])
})
