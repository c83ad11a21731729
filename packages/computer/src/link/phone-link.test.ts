/*
 * Plays a phone against a started test computer and checks what the link between them promises:
 * pushes survive a cut without gaps or repeats, an answer that is too large becomes a refusal, odd
 * frames leave the computer working, and guests stay within one session. Before each test a new
 * computer starts, the phone opens a link and one session is looked up by its title. The test for
 * guests replaces both the computer and the session.
 */
import { buildAttachmentOssRef } from 'tamber-shared/attachments'
import type { PlainRecord } from 'tamber-shared/is-record'
import type { MessageRow, SessionRecord } from 'tamber-shared/records'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startComputer, type TestComputer } from '../testing/test-phone.ts'

let computer: TestComputer
let session: SessionRecord
beforeEach(async () => {
  computer = startComputer()
  await computer.phone.open()
  const sessions = await computer.phone.invoke<SessionRecord[]>('local-db:sessions:list')
  session = sessions.find(({ title }) => title === 'Add a reminder for the basil') as SessionRecord
})
afterEach(() => computer.end())

const rows = () => computer.phone.invoke<MessageRow[]>('local-db:messages:list', session.id, { limit: 100 })

// Both variants use the reliable stream and outlive a cut for a while. Only the first has to
// confirm the link before the stream starts, and only it can take text deltas in batches.
test.each([
  ['reliable', ['reliable-transport-v1', 'reliable-link-confirm-v1', 'background-link-v1', 'tamber-event-batch-v1']],
  ['reliable without confirmation', ['reliable-transport-v1', 'background-link-v1']],
])('what a cut connection swallowed arrives once and in order on the next link: %s', async (_, capabilities) => {
  const { phone } = computer
  await phone.open(capabilities)
  await phone.invoke('device-link:subscribe', { topics: [`session:${session.id}`] })
  // The computer hears the message, the phone's acknowledgements of everything after it are lost.
  const enqueued = phone.invoke('tamber:input:enqueue', session.id, { clientId: 'mine', text: 'What about basil?' }, {})
  phone.isUnheard = true
  await enqueued
  await phone.cut()
  phone.isUnheard = false
  // Nothing subscribes again after this: the topics must have outlived the cut for the pushes
  // below to arrive.
  await phone.open(capabilities)

  await phone.pushed(({ payload }) => {
    const event = payload.event as { type?: string; data?: PlainRecord } | undefined
    return event?.type === 'status' && event.data?.status === 'Done'
  })
  const all = await rows()
  // A message taken in twice would show here as two rows with one clientId.
  expect(all.filter(({ clientId }) => clientId === 'mine')).toHaveLength(1)
  const created = phone.pushes.filter(({ channel }) => channel === 'local-db:messages:created')
  const createdIds = created.map(({ payload }) => ((payload as PlainRecord).message as MessageRow).id)
  // The list comes newest first. Reversing it in place puts the newest row last, so the slice
  // takes as many of the latest rows as were pushed.
  const newRows = all.reverse().slice(-createdIds.length)
  expect(createdIds).toEqual(newRows.map(({ id }) => id))
  // A batch carries its events in a list, while a single push is the event's payload itself. Laid
  // out in one row, they can be joined the same way in both variants.
  const events = phone.pushes.flatMap(({ payload }) => (payload as { events?: PlainRecord[] }).events ?? [payload])
  const deltas = events.map((payload) => (payload as { event?: { type: string; data: PlainRecord } }).event)
  const text = deltas.map((event) => (event?.type === 'text' ? event.data.text : '')).join('')
  expect(text).toBe(newRows.at(-1)?.content)
})

test('an answer that fits no frame is refused, not cut', async () => {
  const { phone } = computer
  // Without capabilities the link has no reliable stream, so the whole answer must fit into one
  // plain frame.
  await phone.open([])
  // With the queue paused, the first text still waits when the second comes. An answer with one
  // million characters fits, one with both texts does not.
  await phone.invoke('tamber:input:stop', session.id, { keepQueue: true, pauseQueue: true })
  const enqueue = (clientId: string) =>
    phone.invoke('tamber:input:enqueue', session.id, { clientId, text: 'x'.repeat(1_000_000) }, {})
  expect(await enqueue('one')).toMatchObject({ queuePaused: true })
  await expect(enqueue('two')).rejects.toMatchObject({ code: 'PAYLOAD_TOO_LARGE' })
})

test('the fastest tier is told in the form that computers give it, in answers and in pushes', async () => {
  const { phone } = computer
  await phone.invoke('device-link:subscribe', { topics: ['sessions'] })
  await phone.invoke('tamber:set-fast-mode', session.id, 'ultrafast')
  // The tier goes in as one word and is told as two fields.
  const told = { fastMode: true, fastModeTier: 'ultrafast' }
  expect(await phone.invoke('local-db:sessions:get', session.id)).toMatchObject(told)
  await phone.pushed(({ payload }) => (payload.patch as PlainRecord | undefined)?.fastModeTier === 'ultrafast')
})

test('a frame that makes no sense harms nobody', async () => {
  const { phone } = computer
  // Here a number stands in place of the list of capabilities and a text in place of the base
  // number. Accepting a link reads these as no capabilities and a base of 1.
  const opening = { controllerName: 'Odd', protocolVersion: 1, appVersion: '1', capabilities: 7, transportBaseSeq: 'x' }
  for (const payload of [null, opening]) phone.sendRaw({ v: 1, kind: 'link-open', id: 'odd', payload })
  phone.sendRaw({ v: 1, kind: 'invoke', id: 'odd', payload: { channel: 'local-db:sessions:list' } })
  await phone.open()
  // Opening a link and reading the rows afterwards shows that the computer still works.
  expect(await rows()).toHaveLength(2)
})

test('guests of a shared task reach that session and nothing else', async () => {
  // The computer from the setup knows no shared tasks, so it makes way for one that does;
  // afterEach then ends the new one.
  await computer.end()
  const bob = { memberId: 'bob', accountId: 'bob', version: 1, deviceIds: ['phone'], displayName: 'Bob' }
  const task = { ownerAccountId: 'ada', hostDeviceId: 'desk', revision: 1, status: 'active', guests: [bob] }
  const sharedTasks = {
    ofSession: (id: string) => (id === session.id ? { ...task, sharedTaskId: 'shared', sessionId: id } : null),
    ownerName: () => 'Ada',
    create: () => ({ sharedTaskId: 'shared', revision: 1 }),
    invite: () => ({ sharedTaskId: 'shared', invitation: '' }),
    close: () => {},
  }
  computer = startComputer({ sharedTasks })
  const { phone } = computer
  await phone.open()
  const [first, second] = (await phone.invoke<SessionRecord[]>('local-db:sessions:list')) as [
    SessionRecord,
    SessionRecord,
  ]
  // The lookup in sharedTasks reads this variable at each call, so from here on the second session
  // is the shared one and the first is foreign to the guest.
  session = second
  // Set only after the sessions were listed, because from the next link on the phone speaks as the
  // guest, who may not list them.
  phone.scope = { sharedTaskId: 'shared', target: { role: 'host' }, source: { role: 'guest', memberId: 'bob' } }
  await phone.open([])
  expect(await phone.invoke('local-db:sessions:get', second.id)).toMatchObject({ id: second.id })
  // The key lies under the owner's account. The call that uses it names the shared session, so it
  // is the file that must lead to the refusal.
  const ofTheOwner = { ossKey: 'zephyn/device-link/media/ada/x.png', size: 1, sha256: 'a'.repeat(64) }
  const path = buildAttachmentOssRef({ ...ofTheOwner, mimeType: 'image/png', originalName: 'x.png' })
  // A foreign session is not the only thing out of reach: the permission mode is refused even for
  // the shared one.
  const refused: [string, ...unknown[]][] = [
    ['tamber:input:enqueue', second.id, { clientId: 'theft', text: 'What is this?', files: [{ path }] }, {}],
    ['local-db:sessions:get', first.id],
    ['local-db:sessions:list'],
    ['device-link:subscribe', { topics: ['sessions'] }],
    ['tamber:set-permission-mode', second.id, 'bypassPermissions'],
    ['fs:list-dir', { path: '~' }],
  ]
  // The code is checked too, so a call that fails for some other reason does not pass as refused.
  for (const call of refused) await expect(phone.invoke(...call)).rejects.toMatchObject({ code: 'PERMISSION_DENIED' })
})
