import { expect, test } from 'vitest'
import { createDurableOutbox } from '../records/durable-outbox'
import { buildOutboxItem } from '../records/outbox-item'
import type { OutboxRecord } from '../records/outbox-record'
import { takeMessagesAlong } from './take-messages-along'

test('messages that never went out follow the companion, in their order; others stay', async () => {
  const rows = new Map<string, string>()
  const outbox = createDurableOutbox({
    getAllKeys: async () => [...rows.keys()],
    getItem: async (key) => rows.get(key) ?? null,
    setItem: async (key, value) => void rows.set(key, value),
    removeItem: async (key) => void rows.delete(key),
  })
  await outbox.activate('ada')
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
  await write('second')
  await takeMessagesAlong(outbox, { deviceId: 'desk', sessionId: 'old' }, { deviceId: 'attic', sessionId: 'new' })
  const placesOf = ({ deviceId, item }: OutboxRecord) => `${item.clientId}: ${deviceId}, ${item.sessionId}`
  expect(outbox.getSnapshot().map(placesOf)).toEqual([
    'begun: desk, old',
    'taken back: desk, old',
    'to somebody else: desk, other',
    'first: attic, new',
    'second: attic, new',
  ])
})
