/*
 * Exercises the outbox ledger against an in-memory disk: adding, updating, removing, reloading,
 * switching accounts and reconciling drafts. Most tests activate an account first, add records
 * built by one helper, and then compare the published snapshot with what the disk holds. Handing
 * the same disk to a second outbox stands for a restart of the app. Several calls are deliberately
 * started without awaiting them, because the order in which they pass the serial queue is what is
 * being tested.
 */
import { describe, expect, test } from 'vitest'
import { textComposerDocument } from '../../composer/document/composer-document'
import { createDurableOutbox } from './durable-outbox'
import { buildOutboxItem } from './outbox-item'
import { DURABLE_OUTBOX_PREFIX, isDurableOutboxUnsent, type OutboxRecord } from './outbox-record'

/**
 * A Map behind the async interface of the store. `rows` is exposed so that a test can plant rows
 * or count them without going through the outbox; a missing key reads as null, which the loader
 * skips.
 */
function createDisk() {
  const rows = new Map<string, string>()
  return {
    rows,
    getAllKeys: async () => [...rows.keys()],
    getItem: async (key: string) => rows.get(key) ?? null,
    setItem: async (key: string, value: string) => void rows.set(key, value),
    removeItem: async (key: string) => void rows.delete(key),
  }
}

/**
 * `more` is spread last, so a test can override any default. The text equals the client id, and
 * the session is 'S' throughout, so the storage key of two records differs by client id alone.
 */
function recordOf(clientId: string, more: Partial<OutboxRecord> = {}): OutboxRecord {
  const input = { clientId, sessionId: 'S', text: clientId, permissionModeAtSend: 'ask' }
  const item = buildOutboxItem({ ...input, readyAttachments: [], claimedUploads: [] })
  return { version: 1, accountId: 'A', deviceId: 'D', item, uploads: [], state: 'queued', createdAt: 1, ...more }
}
const idsOf = (records: readonly OutboxRecord[]) => records.map(({ item }) => item.clientId)

test('of two writers who saw the same record, the second is refused', async () => {
  const outbox = createDurableOutbox(createDisk())
  await outbox.activate('A')
  const record = await outbox.add(recordOf('c'))
  // All three hold the same record object. The first write replaces it in the ledger, so the other
  // two no longer find the object they were given and fail as stale. The first patch also tries to
  // move the record to 'B' and 'E', but `update` puts the record's own account and device back
  // over the patch.
  const writes = await Promise.allSettled([
    outbox.update(record, { state: 'sending', accountId: 'B', deviceId: 'E' }),
    outbox.update(record, { state: 'failed' }),
    outbox.remove(record),
  ])
  expect(writes.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'rejected'])
  expect(outbox.getSnapshot()).toMatchObject([{ state: 'sending', accountId: 'A', deviceId: 'D' }])
  await expect(outbox.add(recordOf('c'))).rejects.toThrow('OUTBOX_DUPLICATE_ID')
  // The patch carries an item with client id 'd', which would give another storage key than the
  // one being written.
  await expect(outbox.update(outbox.getSnapshot()[0] as OutboxRecord, recordOf('d'))).rejects.toThrow(
    'OUTBOX_IDENTITY_CHANGED',
  )
})

test('records return in the order in which they were sent, whatever the clock did and whatever else lies there', async () => {
  const disk = createDisk()
  const first = createDurableOutbox(disk)
  await first.activate('A')
  await first.add(recordOf('a', { createdAt: 500 }))
  // The clock went back from 500 to 100. `add` sees 500 as the latest time and stores this record
  // with 501, so sorting by time after a reload still gives a, then b.
  await first.add(recordOf('b', { createdAt: 100 }))
  const [key, row] = [...disk.rows][0] as [string, string]
  disk.rows.set(`${DURABLE_OUTBOX_PREFIX}A/D/S/broken`, '{"version":1')
  // A valid row under a foreign key: its content computes to the key ending in 'a', not 'copied',
  // so the reader refuses it and 'a' does not show up twice.
  disk.rows.set(key.replace(/a$/, 'copied'), row)

  const second = createDurableOutbox(disk)
  await second.activate('A')
  expect(idsOf(second.getSnapshot())).toEqual(['a', 'b'])
  // Unreadable rows cost themselves only, and stay for whoever can read them.
  expect(disk.rows.size).toBe(4)
})

test('another account sees nothing of the first, and writes of the first no longer count', async () => {
  const disk = createDisk()
  const outbox = createDurableOutbox(disk)
  await outbox.activate('A')
  const record = await outbox.add(recordOf('c'))
  // None of these three is awaited yet. The update begins under generation 1, B is generation 2
  // and the return to A is generation 3. The account name is 'A' again when the update gets its
  // turn, yet it is refused, because the generation is compared as well.
  const late = outbox.update(record, { state: 'failed' })
  const overtaken = outbox.activate('B')
  const back = outbox.activate('A')
  await expect(late).rejects.toThrow('OUTBOX_OWNER_CHANGED')
  await expect(overtaken).rejects.toThrow('OUTBOX_OWNER_CHANGED')
  await back
  // The refused update never reached the disk, so the reload finds the state as it was added.
  expect(outbox.getSnapshot()).toMatchObject([{ state: 'queued' }])
  await outbox.activate('B')
  expect(outbox.getSnapshot()).toEqual([])
})

test('a disk that fails once is read again before the next write', async () => {
  const disk = createDisk()
  await disk.setItem('other', '')
  const { getAllKeys } = disk
  disk.getAllKeys = () => Promise.reject(new Error('disk'))
  const outbox = createDurableOutbox(disk)
  await expect(outbox.activate('A')).rejects.toThrow('disk')
  disk.getAllKeys = getAllKeys
  // There is no second `activate` here: `add` awaits `ready`, which loads again because the last
  // load failed. The row 'other' lacks the account's prefix and is passed over.
  await outbox.add(recordOf('c'))
  expect(idsOf(outbox.getSnapshot())).toEqual(['c'])
})

test('a draft is reconciled once; one that fails keeps its turn', async () => {
  const failing = new Set(['b'])
  const reconciled: string[] = []
  const outbox = createDurableOutbox(createDisk(), async ({ item }) => {
    if (failing.has(item.clientId)) throw new Error('draft')
    reconciled.push(item.clientId)
  })
  await outbox.activate('A')
  const draftHandoff = { before: textComposerDocument('x'), after: textComposerDocument('') }
  for (const clientId of ['a', 'b', 'c']) await outbox.add(recordOf(clientId, { draftHandoff }))
  // 'a' is done and its handoff erased, 'b' throws and ends the loop, so 'c' is not reached. The
  // later call for 'S' therefore handles b and c, and a is not repeated.
  await expect(outbox.reconcileDrafts('S')).rejects.toThrow('draft')
  failing.clear()
  // These handoffs name no scope, so the record's session 'S' stands in for it; 'other' matches
  // neither and nothing runs.
  await outbox.reconcileDrafts('other')
  await outbox.reconcileDrafts('S')
  expect(reconciled).toEqual(['a', 'b', 'c'])
  expect(outbox.getSnapshot().some((record) => record.draftHandoff)).toBe(false)
})

describe('what was never sent', () => {
  test.each<[Partial<OutboxRecord>, boolean]>([
    [{}, true],
    [{ sendAtMs: 1 }, false],
    [{ enqueueStarted: false, sendAtMs: 1 }, true],
    [{ enqueueStarted: true }, false],
  ])('%j: %s', (fields, isUnsent) => {
    // An `enqueueStarted` that is set decides alone, even against a `sendAtMs`; without it, a send
    // time is enough to count as possibly sent.
    expect(isDurableOutboxUnsent(recordOf('c', fields))).toBe(isUnsent)
  })
})
