/*
 * Runs the whole outbox against a simulated world, with phones and a computer that can be started,
 * stopped or cut off. Each test sends inputs from a phone, lets the world move on until the outbox
 * reaches some state, then compares what is left on the phone with what the computer recorded for
 * the session. An input that has been dealt with leaves the outbox, so an empty snapshot marks the
 * end of a delivery.
 */
import { afterEach, expect, test } from 'vitest'
import type { OutboxRecord } from '../records/outbox-record'
import { COMPUTER, createWorld, type World } from '../testing/outbox-world'
import { withdrawnOutboxInput } from './outbox-decisions'

/**
 * Assigned anew in each test, because `afterEach` ends whatever world is held here.
 */
let world: World
afterEach(() => world.end())

const isEmpty = (phone: ReturnType<World['startPhone']>) => () => phone.outbox.getSnapshot().length === 0

test('three inputs written while the computer is away go out in order after a restart of the app', async () => {
  world = createWorld()
  const session = world.addSession()
  await world.stopHost()
  const before = world.startPhone()
  for (const clientId of ['a', 'b', 'c']) await before.send(session, clientId, `fail ${clientId}`)
  await world.pass(5_000)
  // Nothing may be marked as sent while the computer is away; all three have to survive `kill` as
  // queued records.
  expect(before.outbox.getSnapshot().map(({ state }) => state)).toEqual(['queued', 'queued', 'queued'])
  before.kill()

  const phone = world.startPhone()
  await world.pass(2_000)
  await world.restartHost()
  await world.until(isEmpty(phone))
  expect(world.said(session)).toEqual(['a', 'b', 'c'])
  phone.kill()
})

test('an input whose answer was lost is not called off on the phone alone', async () => {
  world = createWorld()
  const session = world.addSession()
  const phone = world.startPhone()
  // The computer takes the input, and nothing that it says arrives.
  phone.outbox.subscribe(() => {
    // The fault starts only at 'sending', so the steps before the handover still get their
    // answers.
    if (phone.find('a')?.state === 'sending') world.faults.add({ do: 'drop', from: COMPUTER })
  })
  await phone.send(session, 'a', 'fail')
  await world.until(() => phone.find('a')?.state === 'confirming', 300_000)
  expect(world.said(session)).toEqual(['a'])

  const record = phone.find('a') as OutboxRecord
  await phone.outbox.update(record, withdrawnOutboxInput(record))
  // An attempt has begun, so the withdrawal only asks: the state stays 'confirming' until the
  // computer can be heard again.
  expect(phone.find('a')).toMatchObject({ cancelRequested: true, state: 'confirming' })
  world.faults.clear()
  await world.until(isEmpty(phone))
  // The computer had already taken 'a', so the late withdrawal must not count as a cancellation.
  expect(world.cancelled.size).toBe(0)
  phone.kill()
})

test('what the computer refuses waits for the user, and keeps what was written behind it', async () => {
  world = createWorld()
  const phone = world.startPhone()
  const session = world.addSession()
  await phone.send('unknown', 'a', 'fail')
  await phone.send(session, 'b', 'fail')
  await world.until(() => phone.find('a')?.state === 'failed')
  // 'b' belongs to another session, so the failed 'a' ahead of it does not hold it up.
  await world.until(() => phone.find('b') === undefined)
  expect(phone.find('a')?.error).toEqual(expect.stringMatching(/\S/))
  expect(world.said(session)).toEqual(['b'])
  phone.kill()
})

test('a link to another task brings along what was said there', async () => {
  world = createWorld()
  const [session, linked] = [world.addSession(), world.addSession()]
  for (const [role, content] of [
    ['user', 'Which plants are thirsty?'],
    ['assistant', 'The basil.'],
  ] as const)
    world.record.saveMessage(linked, { role, content })
  const phone = world.startPhone()
  let prepared: OutboxRecord['prepared']
  phone.outbox.subscribe(() => {
    // Keeps the first prepared message seen, since the record is gone from the outbox by the time
    // it is compared.
    prepared ??= phone.find('a')?.prepared
  })
  await phone.send(session, 'a', `fail like zephyn://session/${linked}?device=${COMPUTER}`)
  await world.until(isEmpty(phone))
  const messages = [{ content: 'Which plants are thirsty?' }, { content: 'The basil.' }]
  expect(prepared?.trustedSessionReferenceContexts).toMatchObject([{ sessionId: linked, range: 'recent', messages }])
  phone.kill()
})

test('a message to a companion waits until it is set up, and goes only into the conversation that it still has', async () => {
  world = createWorld()
  const [own, left] = [world.addSession('bot'), world.addSession('bot')]
  // The companion names only `own` as its conversation; `left` is of the same kind but no longer
  // bound to it, which is why 'b' fails.
  world.record.setValue('teammates', [
    { id: 'mo', name: 'Mo', about: '', emoji: '🌱', sessionId: own, stage: 'avatar' },
  ])
  const resourceRef = { collectionId: 'teammates', kind: 'bot', id: 'mo' }
  const phone = world.startPhone()
  await phone.send(own, 'a', 'fail', { resourceRef })
  await phone.send(left, 'b', 'fail', { resourceRef })
  await world.until(() => !phone.find('a') && phone.find('b')?.state === 'failed')
  expect([world.said(own), world.said(left)]).toEqual([['a'], []])
  phone.kill()
})
