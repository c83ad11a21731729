/*
 * Runs the delivery against an outbox kept in a map, a clock moved by hand and steps that succeed
 * unless a test replaces them. Each test starts a delivery, lets it run once or more, and then
 * reads which photos were sent or discarded and what is left in the outbox. A record that is gone
 * from the snapshot has been settled; one that is still there shows where its pass stopped.
 */
import { expect, test, vi } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import type { MobileAttachment } from '../attachments/attachment-record'
import { createDurableOutbox } from '../records/durable-outbox'
import { buildOutboxItem } from '../records/outbox-item'
import type { OutboxRecord } from '../records/outbox-record'
import type { OutboxDeliveryOptions } from './delivery-steps'
import { createDurableOutboxDelivery } from './outbox-delivery'

const photo = (id: string) => ({ id, name: 'a.png', path: id, category: 'image' }) as MobileAttachment

/** An outbox with one photo, and a computer that takes everything. */
async function startDelivery(steps: Partial<OutboxDeliveryOptions> = {}, fields: Partial<OutboxRecord> = {}) {
  const clock = new ManualClock()
  const rows = new Map<string, string>()
  // A real outbox over a plain map, so updates and removals follow its own rules and only the
  // storage is replaced.
  const outbox = createDurableOutbox({
    getAllKeys: async () => [...rows.keys()],
    getItem: async (key) => rows.get(key) ?? null,
    setItem: async (key, value) => void rows.set(key, value),
    removeItem: async (key) => void rows.delete(key),
  })
  await outbox.activate('A')
  const input = { clientId: 'c', sessionId: 'S', text: 'Look', permissionModeAtSend: 'ask' }
  const item = buildOutboxItem({ ...input, readyAttachments: [photo('old')], claimedUploads: [] })
  // Slot 0 is the place of the photo "old" in the item, so this kept copy can replace it.
  const uploads = [{ slot: 0, fileName: 'slot-0.png', name: 'a.png', mimeType: 'image/png', kind: 'image', size: 1 }]
  const place = { version: 1, accountId: 'A', deviceId: 'D', state: 'queued' } as const
  // The fields come last, so a test can start from a record in the middle of its delivery.
  await outbox.add({ ...place, item, uploads, createdAt: clock.now(), ...fields })

  const sent: string[][] = []
  const discarded: string[] = []
  const delivery = createDurableOutboxDelivery({
    store: outbox,
    isCurrent: () => true,
    canRun: () => true,
    sessionPolicy: async () => 'deliver',
    upload: async () => photo('new'),
    discardUploads: (_record, attachments) => void discarded.push(...attachments.map(({ id }) => id)),
    prepare: async (record) => ({ files: record.item.attachmentSlots }) as never,
    beforeEnqueue: async () => undefined,
    // Notes the photo ids of the prepared message, which shows whether the old or the new upload
    // left the phone.
    enqueue: async ({ prepared }) => void sent.push((prepared?.files ?? []).map(({ id }) => String(id))),
    noteTaken: async () => undefined,
    withdraw: async () => ({ pendingQueue: [] }),
    // Version 1 means that a client id is taken once, so a repeated send need not wait out the
    // minute since the last one.
    knownProjection: () => ({ pendingQueue: [], inputDeliveryVersion: 1, clearBoundaryMs: null }),
    readProjection: async () => ({ pendingQueue: [] }),
    applyProjection: () => undefined,
    // The history shows the message as soon as something was sent, so a single run can go on from
    // sending to settling.
    history: async () => sent.length > 0,
    reconcileDraft: async (record) => record,
    cleanup: async () => undefined,
    describeError: String,
    clock,
    ...steps,
  })
  return { clock, outbox, delivery, sent, discarded }
}

// The fresh photo keeps its filled slot and is not uploaded, or "new" would have been sent. After
// eight days the slot is emptied first, which discards "old", and then filled from the kept copy.
test('a photo that was uploaded long ago goes up again from the kept copy before its message leaves', async () => {
  const recent = await startDelivery()
  await recent.delivery.run()
  expect(recent.sent).toEqual([['old']])

  const { clock, delivery, sent, discarded, outbox } = await startDelivery()
  await clock.advance(8 * 86_400_000)
  await delivery.run()
  expect(sent).toEqual([['new']])
  expect(discarded).toEqual(['old'])
  expect(outbox.getSnapshot()).toEqual([])
})

test('an upload that ends after its message was taken back is deleted again', async () => {
  let finish: (attachment: MobileAttachment) => void = () => undefined
  const upload = vi.fn(() => new Promise<MobileAttachment>((resolve) => (finish = resolve)))
  // The refresh flag empties the slot without waiting for days to pass, so "old" is discarded
  // before the upload starts.
  const { outbox, delivery, sent, discarded } = await startDelivery({ upload }, { refreshUploads: true })
  const run = delivery.run()
  await vi.waitFor(() => expect(upload).toHaveBeenCalled())
  // Removing the record while the upload hangs makes the pass outdated: it must discard what
  // arrives late and send nothing.
  await outbox.remove(outbox.getSnapshot()[0] as OutboxRecord)
  finish(photo('late'))
  await run
  expect(discarded).toEqual(['old', 'late'])
  expect(sent).toEqual([])
})

// Statuses 0 and 503 and the cancelled transfer all count as passing, so the record is not marked
// failed and its empty slot is filled on the next run.
test.each([{ status: 503 }, { status: 0 }, { code: 'FILE_PEER_CANCELLED' }])(
  'an upload that fails for the moment (%j) is tried again without the user',
  async (fault) => {
    const upload = vi
      .fn()
      .mockRejectedValueOnce(Object.assign(new Error('no'), fault))
      .mockResolvedValue(photo('new'))
    const { clock, delivery, sent } = await startDelivery({ upload }, { refreshUploads: true })
    await delivery.run()
    await clock.advance(1_000)
    await delivery.run()
    expect(sent).toEqual([['new']])
  },
)

test('a computer that had the input already is known to have taken it, though its answer was lost', async () => {
  const noteTaken = vi.fn(async () => undefined)
  // An attempt was begun and its outcome is unknown, so the pass looks for the input on the
  // computer before it sends again.
  const state = { state: 'confirming', enqueueStarted: true, sendAtMs: 1 } as const
  const { delivery, sent } = await startDelivery(
    { noteTaken, readProjection: async () => ({ pendingQueue: [{ clientId: 'c' }] }) },
    state,
  )
  await delivery.run()
  expect(sent).toEqual([])
  expect(noteTaken).toHaveBeenCalledOnce()
})

test('an app that ends while it does what follows from a send does it again', async () => {
  // This step never ends, which stops the pass after the send but before the record is marked as
  // handed off.
  const noteTaken = vi.fn(() => new Promise<void>(() => undefined))
  const { delivery, outbox } = await startDelivery({ noteTaken })
  void delivery.run()
  await vi.waitFor(() => expect(noteTaken).toHaveBeenCalled())
  const left = outbox.getSnapshot()[0] as OutboxRecord

  const noteAgain = vi.fn(async () => undefined)
  // The second outbox starts from the record left behind. Its history already has the message, so
  // the step is repeated and nothing is sent twice.
  const next = await startDelivery({ noteTaken: noteAgain, history: async () => true }, left)
  await next.delivery.run()
  expect(noteAgain).toHaveBeenCalledOnce()
  expect([next.sent, next.outbox.getSnapshot()]).toEqual([[], []])
})

test('a failed upload waits for the user and is tried again from the kept copy', async () => {
  // A plain error has neither a code nor a status that counts as passing, so the record fails and
  // keeps the slot number.
  const upload = vi.fn().mockRejectedValueOnce(new Error('refused')).mockResolvedValue(photo('new'))
  const { outbox, delivery, sent } = await startDelivery({ upload }, { refreshUploads: true })
  await delivery.run()
  const [record] = outbox.getSnapshot()
  expect(record).toMatchObject({ state: 'failed', failedUploadSlot: 0, error: 'Error: refused' })
  // Stands for the user's retry: a failed record that was never sent is left alone until its state
  // changes.
  await outbox.update(record as OutboxRecord, { state: 'queued', error: undefined })
  await delivery.run()
  expect(sent).toEqual([['new']])
})

test('a message that is taken out of the history before the phone has kept that leaves nothing waiting', async () => {
  let isThere = true
  const cleanup = vi.fn(async () => undefined)
  // The phone never manages to keep the history, so the first run records the sighting instead of
  // settling.
  const steps = { cacheHistory: async () => false, history: async () => isThere, cleanup }
  const { clock, outbox, delivery } = await startDelivery(steps)
  await delivery.run()
  expect(outbox.getSnapshot()).toMatchObject([{ state: 'host-owned', historyConfirmed: true }])
  // Once seen in the history, a message that is gone again settles as accepted, so cleanup is told
  // not to discard uploads.
  isThere = false
  await clock.advance(60_000)
  await delivery.run()
  expect(outbox.getSnapshot()).toEqual([])
  expect(cleanup).toHaveBeenCalledWith(expect.anything(), false)
})
