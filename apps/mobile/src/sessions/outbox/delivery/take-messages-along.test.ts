/*
 * Runs takeMessagesAlong on a real durable outbox over the key-value store and the file layer. One
 * conversation is filled with messages in different states, one more belongs to another session,
 * and after the move the place, the order and the files of the records are compared.
 */
import { expect, test } from 'vitest'
import { files } from '@/platform/files/files'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { createDurableOutbox } from '../records/durable-outbox'
import { buildOutboxItem } from '../records/outbox-item'
import type { OutboxRecord } from '../records/outbox-record'
import { durableOutboxDirectory, durableOutboxUploadUri } from '../records/retained-files'
import { takeMessagesAlong } from './take-messages-along'

test('messages that never went out follow the companion, in their order and with their files; others stay', async () => {
  const outbox = createDurableOutbox(keyValueStore)
  await outbox.activate('ada')
  // A record is by default queued, on desk and in session old. What is passed in `more` is spread
  // last, so it can replace any of these fields.
  const write = (clientId: string, more: Partial<OutboxRecord> = {}, sessionId = 'old') => {
    const item = buildOutboxItem({
      ...{ clientId, sessionId, text: clientId, permissionModeAtSend: 'ask', readyAttachments: [], claimedUploads: [] },
    })
    const record = { accountId: 'ada', deviceId: 'desk', item, uploads: [], createdAt: 1 }
    return outbox.add({ version: 1, state: 'queued', ...record, ...more })
  }
  await write('first')
  await write('begun', { state: 'sending', enqueueStarted: true })
  await write('taken back', { cancelRequested: true })
  await write('to somebody else', {}, 'other')
  const uploads = [{ slot: 0, fileName: 'slot-0-a.png', name: 'a.png', mimeType: 'image/png', kind: 'image', size: 5 }]
  const photographed = await write('second', { uploads })
  // Only this message gets its file on disk. 'photo lost' names the same upload but has nothing to
  // copy, so it has to stay where it is.
  await files.writeText(durableOutboxUploadUri(photographed, { fileName: 'slot-0-a.png' }), 'photo')
  await write('photo lost', { uploads })
  await takeMessagesAlong(outbox, { deviceId: 'desk', sessionId: 'old' }, { deviceId: 'attic', sessionId: 'new' })
  const placesOf = ({ deviceId, item }: OutboxRecord) => `${item.clientId}: ${deviceId}, ${item.sessionId}`
  // A moved message is added anew before its old record is removed, so the moved ones stand behind
  // the four that stay, with first still ahead of second.
  expect(outbox.getSnapshot().map(placesOf)).toEqual([
    'begun: desk, old',
    'taken back: desk, old',
    'to somebody else: desk, other',
    'photo lost: desk, old',
    'first: attic, new',
    'second: attic, new',
  ])
  const moved = outbox.getSnapshot().at(-1) as OutboxRecord
  // What was uploaded for the old computer may not reach the new one.
  expect(moved.refreshUploads).toBe(true)
  const copies = moved.uploads.map((entry) => files.readText(durableOutboxUploadUri(moved, entry)))
  expect(await Promise.all(copies)).toEqual(['photo'])
  expect(await files.info(durableOutboxDirectory(photographed))).toBeNull()
})
