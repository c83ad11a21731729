/*
 * Runs two computers, `desk` and `attic`, over one in-memory state and one set of companion homes,
 * and follows the companion `moss` as its home changes. Both computers are started afresh for each
 * test, and the work that a start or a move sets off gets time to settle before anything is
 * checked. The checks look into the stores of both computers, so they see what has been written
 * there and not just what a channel answers.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createChatStore } from '../../../../sandbox/src/cloud/chat/chat-store.ts'
import { createCompanionHomes } from '../../../../sandbox/src/cloud/chat/companion-homes.ts'
import { openState, type State } from '../../../../sandbox/src/state.ts'
import type { Teammate } from '../../data/teammates.ts'
import { SqlStore } from '../../node/sql-store.ts'
import { startComputer, type TestComputer } from '../../testing/test-phone.ts'
import { profileOf, saveProfile } from '../profile/stored-profile.ts'

const HAND_OVER = 'tamber:companion-cloud:hand-over'
let state: State
let computers: Map<string, TestComputer>
let homes: ReturnType<typeof createCompanionHomes>

/**
 * Builds a new store over the shared state at each call; the device id alone decides whose data it
 * sees.
 */
const storeOf = (deviceId: string) => new SqlStore(state, deviceId, Date.now)
const computer = (deviceId: string) => computers.get(deviceId) as TestComputer
const findMoss = (deviceId: string) =>
  storeOf(deviceId)
    .value<Teammate[]>('teammates', [])
    .find(({ id }) => id === 'moss')
/**
 * A Map keeps the order in which its keys came in, so a companion that both computers list reads
 * as `['desk', 'attic']`.
 */
const places = () => [...computers.keys()].filter(findMoss)
const settled = () => new Promise((resolve) => void setTimeout(resolve, 20))

function start(deviceId: string): void {
  // A function and not a list: `desk` starts while `attic` is not in the map yet, and must see it
  // as running when asked later.
  const neighbours = () =>
    ['desk', 'attic']
      .filter((id) => id !== deviceId)
      .map((id) => ({ deviceId: id, name: id, isRunning: computers.has(id), providers: () => [], companionLevel: 1 }))
  const companionCloud = homes.forComputer('ada', deviceId)
  computers.set(deviceId, startComputer({ deviceId, neighbours, companionCloud, store: storeOf(deviceId) }))
}

beforeEach(async () => {
  state = openState(':memory:')
  computers = new Map()
  const chat = createChatStore(state)
  homes = createCompanionHomes(state, chat, { now: Date.now } as never, () => 'ada')
  const moss = { id: 'actor', kind: 'bot', name: 'Moss', externalId: 'moss', avatar: null } as const
  // Saved before the computers start, because `followCompanionHomes` looks at the homes as soon as
  // it begins.
  chat.saveActor({ ...moss, ownerId: 'ada', homeDeviceId: 'desk', livesInCloud: true })
  start('desk')
  start('attic')
  await settled()
})
afterEach(async () => {
  for (const one of computers.values()) await one.end()
  state.close()
})

test('a companion moves with its conversation, once, and back again with what was said meanwhile', async () => {
  const { phone } = computer('desk')
  await phone.open()
  // Looks the session up through the teammate each time, since the conversation gets a new session
  // id on the computer that takes it in.
  const textsAt = (deviceId: string) =>
    storeOf(deviceId)
      .messages(findMoss(deviceId)?.sessionId ?? '')
      .map(({ content }) => content)
  const before = textsAt('desk')
  const soulAt = (deviceId: string) => profileOf(storeOf(deviceId), 'moss', 0).soul
  saveProfile(storeOf('desk'), 'moss', { ...profileOf(storeOf('desk'), 'moss', 0), soul: 'Orderly' })
  expect(await phone.invoke('tamber:companion-cloud:targets')).toEqual([
    { deviceId: 'attic', name: 'attic', online: true, outdated: true },
  ])
  expect(await phone.invoke(HAND_OVER, 'moss', 'attic')).toEqual({ ok: true })
  await settled()
  expect([places(), textsAt('attic'), soulAt('attic')]).toEqual([['attic'], before, 'Orderly'])
  // The same request again fails: `desk` is no longer the home, and the refusal names the computer
  // that is.
  expect(await phone.invoke(HAND_OVER, 'moss', 'attic')).toMatchObject({ code: 'HOME_CONFLICT', homeDeviceId: 'attic' })

  storeOf('attic').saveMessage(findMoss('attic')?.sessionId ?? '', { role: 'user', content: 'It is dry up here' })
  // This way back goes straight through the cloud and not through the channel, so the computers
  // learn of it from their listeners alone.
  homes.forComputer('ada', 'attic').move('moss', 'attic', 'desk')
  await settled()
  expect([places(), textsAt('desk')]).toEqual([['desk'], [...before, 'It is dry up here']])
})

test('it leaves a home that is off, and that home lets it go at its next start', async () => {
  const desk = computer('desk')
  await desk.host.stop()
  homes.forComputer('ada', 'attic').move('moss', 'desk', 'attic')
  await settled()
  // `desk` is stopped and can't react, so it still lists the companion that `attic` has already
  // taken in.
  expect(places()).toEqual(['desk', 'attic'])
  await desk.restart()
  expect(places()).toEqual(['attic'])
})
