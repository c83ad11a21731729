/*
 * Runs a group against a simulated chat service with a clock of its own, where `world.pass` moves
 * the time in milliseconds. Before each test a phone opens an empty room and follows it for a
 * second, so the first read is over when the test begins. The tests then speak as another member,
 * let requests fail or get lost, and look at the messages on the screen, the outbox and the
 * requests sent.
 */
import type { ChatSnapshot } from 'tamber-shared/chat-records'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type ChatPhone, type ChatWorld, createChatWorld } from '../testing/chat-world'
import type { ChatGroup } from './chat-group'
import { createGroupActions } from './group-actions'

let world: ChatWorld
let room: string
let phone: ChatPhone
let group: ChatGroup
let stop: () => void

beforeEach(async () => {
  world = createChatWorld()
  room = world.addGroup()
  phone = world.startPhone()
  group = phone.open(room)
  stop = group.follow()
  await world.pass(1_000)
})
afterEach(() => {
  stop()
  world.end()
})

/**
 * Outside the ready state this gives the state's name as the only entry, so one comparison covers
 * both the messages and a group that is gone.
 */
const texts = () => {
  const { value } = group.view.get()
  return value.kind === 'ready' ? value.group.messages.map(({ content }) => content) : [value.kind]
}
const say = (text: string, times = 1) => world.groups.say({ groupId: room, from: 'grace', text, times })

test('what others say arrives at once, in order; a silent socket costs less than a minute', async () => {
  say('One')
  await world.pass(100)
  say('Two')
  await world.pass(100)
  expect(texts()).toEqual(['One', 'Two'])

  // From here only the tick can find the message: at most 30 seconds until it asks, then 5 seconds
  // of grace for the feed, so 59 seconds are enough.
  world.feed.silence()
  say('Three')
  await world.pass(59_000)
  expect(texts()).toEqual(['One', 'Two', 'Three'])
  world.requests.splice(0)
  say('Four')
  await world.pass(1_000)
  expect(texts()).toContain('Four')
})

test('a batch that could not be read is told again, and nothing is lost', async () => {
  let refusals = 3
  // The count falls only when the path matches, because `&&` stops before it otherwise. Three
  // reads of the room's changes fail, and other requests use up none of the refusals.
  world.setFate((path) => (path.startsWith('/changes?scope=conversation') && refusals-- > 0 ? 500 : 'fine'))
  say('During the trouble')
  await world.pass(20_000)
  expect(texts()).toEqual(['During the trouble'])
})

test('one message costs the same requests in a long history as in a short one, and the screen keeps its length', async () => {
  const requestsFor = async (count: number) => {
    // The follower has to stop before `stop` is replaced, since `afterEach` ends only the last
    // one.
    stop()
    say('Number', count)
    group = world.startPhone().open(room)
    stop = group.follow()
    await world.pass(1_000)
    // This message comes before the counting starts, so that one-time work after a start is not
    // charged to the measured one.
    say('The first after a start')
    await world.pass(1_000)
    const before = texts().length
    world.requests.splice(0)
    say('One more')
    await world.pass(1_000)
    expect(texts().at(-1)).toBe('One more')
    return { requests: world.requests.splice(0).length, grown: texts().length - before }
  }
  const short = await requestsFor(150)
  const long = await requestsFor(2_500)
  expect(long).toEqual(short)
  expect(long.grown).toBeLessThanOrEqual(1)
})

test('without a network the last view stands there, and what is written waits', async () => {
  say('Before the tunnel')
  await world.pass(1_000)
  stop()
  // The new phone starts with the network already lost, so what it shows can only come from the
  // kept copy.
  phone.kill()
  world.setFate(() => 'lost')
  phone = world.startPhone()
  group = phone.open(room)
  stop = group.follow()
  await world.pass(1_000)
  expect(texts()).toEqual(['Before the tunnel'])
  expect(group.view.get().online).toBe(false)
  await phone.send(room, 'in-the-tunnel')
  await world.pass(10_000)
  expect(phone.outbox.getSnapshot()).toHaveLength(1)
  world.setFate(() => 'fine')
  await world.until(() => {
    phone.run()
    return phone.outbox.getSnapshot().length === 0
  })
  expect(texts()).toEqual(['Before the tunnel', 'in-the-tunnel'])
})

test('what was seen in the kept view is told to the service once that can be read', async () => {
  say('Seen at once')
  await world.pass(1_000)
  stop()
  phone.kill()
  world.setFate(() => 'lost')
  phone = world.startPhone()
  group = phone.open(room)
  stop = group.follow()
  await world.pass(1_000)
  // No read has succeeded yet, so the ids wait inside the group until one does.
  await group.markRead(group.held?.page.messages.map(({ id }) => id) ?? [])
  world.setFate(() => 'fine')
  // The tick after 30 seconds finds no feed and starts over, which brings the read that sends the
  // mark.
  await world.pass(40_000)
  const { reads } = world.ask('ada', `/conversations/${room}/snapshot`) as ChatSnapshot
  expect(reads).toMatchObject([{ thread_key: 'main', read_seq: group.held?.page.messages[0]?.seq }])
})

test('removed from the group, the user sees it go and keeps only what they had not sent', async () => {
  // Only sending is cut off; reads still work and can tell the phone that its access is gone.
  world.setFate((_, method) => (method === 'POST' ? 'lost' : 'fine'))
  await phone.send(room, 'unsent')
  world.groups.remove(room, 'ada')
  await world.pass(40_000)
  expect(texts()).toEqual(['missing'])
  expect(phone.lost).toContain(room)
  expect(phone.outbox.getSnapshot()).toHaveLength(1)
})

test('a plan action tried again keeps its name; a plan that ended by itself counts as stopped', async () => {
  const { client } = phone
  const act = createGroupActions(group, () => true)
  await expect(act('stop')).rejects.toMatchObject({ code: 'NOTHING_TO_STOP' })
  await expect(act('send', { division: true })).rejects.toMatchObject({ code: 'UNSUPPORTED_CHAT_ACTION' })
  await expect(client.dissolve(room, 0, 'x')).rejects.toMatchObject({ code: 'REVISION_CONFLICT' })
  // Hiding takes the group off the screen as leaving does, but it is not counted as lost.
  await act('hide')
  await world.pass(1_000)
  expect([texts(), client.personalList.hidden(room)]).toEqual([['missing'], true])
})
