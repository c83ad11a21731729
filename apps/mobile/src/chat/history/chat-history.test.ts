/*
 * Runs the chat client against a made-up world that holds the group service, the phone's storage
 * and a list of requests. Each test fills a group, starts a phone, and then judges the history by
 * what the client returns, which requests were made and which texts were stored. Killing one phone
 * and starting another in the same world stands for a restart: memory is gone, the stored files
 * remain.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type ChatWorld, createChatWorld } from '../testing/chat-world'

let world: ChatWorld
let room: string
beforeEach(() => {
  world = createChatWorld()
  room = world.addGroup()
})
afterEach(() => world.end())

const textsOf = (messages: readonly { content: unknown[] }[]) =>
  messages.map(({ content }) => (content[0] as { text: string }).text)
/**
 * Empties the world's list in place, so a later call sees only what was requested after this one.
 */
const takeRequests = () => world.requests.splice(0)

test('after a restart an unchanged group reads on in its log, and no page', async () => {
  world.groups.say({ groupId: room, from: 'grace', text: 'Number', times: 250 })
  const first = world.startPhone()
  const page = await first.client.load(room)
  await first.client.older(room, page)
  first.kill()
  takeRequests()

  const again = world.startPhone()
  const reopened = await again.client.load(room)
  expect(textsOf(reopened.messages).slice(0, 2)).toEqual(['Number 250', 'Number 249'])
  // The two pages read before the restart come back joined, 200 of the 250 messages.
  const older = await again.client.older(room, reopened)
  expect(older.messages).toHaveLength(200)
  const reads = takeRequests().filter((request) => /changes|messages|snapshot/.test(request))
  // When a room was last brought up to date is known in memory only, so a restart always asks for
  // changes once, from the stored cursor.
  expect(reads).toEqual([`GET /changes?scope=conversation:${room}&after=${page.snapshot.cursor}&limit=100`])
})

test('a new message writes as much in a long history as in a short one', async () => {
  const bytesFor = async (count: number) => {
    const groupId = world.addGroup()
    world.groups.say({ groupId, from: 'grace', text: 'Number', times: count })
    const phone = world.startPhone()
    let page = await phone.client.load(groupId)
    // Goes back to the very beginning, so that all `count` messages are in the copy before
    // anything is measured.
    while (page.before !== null) page = await phone.client.older(groupId, page)
    const before = new Set(world.storedTexts())
    world.groups.say({ groupId, from: 'grace', text: 'One more' })
    await phone.client.refreshHistory(groupId, false)
    return world
      .storedTexts()
      .filter((text) => !before.has(text))
      .reduce((sum, text) => sum + text.length, 0)
  }
  const [short, long] = [await bytesFor(90), await bytesFor(1_500)]
  // With 90 messages the only run is written again with 91. With 1,500 the full last run of 100
  // and a new run of one are written, and the list of runs in the room file is longer, hence some
  // room above equal size.
  expect(long).toBeLessThan(short * 1.5)
})

test('what happened in between stands in the copy, gaps and all', async () => {
  world.groups.say({ groupId: room, from: 'grace', text: 'Old', times: 120 })
  const phone = world.startPhone()
  const page = await phone.client.load(room)
  world.groups.say({ groupId: room, from: 'grace', text: 'New', times: 150 })
  // 150 new messages don't fit in one read of 100 changes, so this also goes through the repeated
  // read.
  await phone.client.refreshHistory(room, false)
  const all = await phone.client.load(room, page.messages.at(-1)?.seq)
  const texts = textsOf(all.messages)
  expect(texts).toHaveLength(250)
  // 150 new messages stand above the 100 that the first load brought, 120 down to 21, so the seam
  // lies between index 149 and 150.
  expect([texts[0], texts[149], texts[150], texts.at(-1)]).toEqual(['New 150', 'New 1', 'Old 120', 'Old 21'])

  world.groups.resetLog(room)
  world.groups.say({ groupId: room, from: 'grace', text: 'After the loss' })
  await phone.client.refreshHistory(room, false)
  expect(textsOf((await phone.client.load(room)).messages)[0]).toBe('After the loss')
})

test('a failed read in between leaves every kept message in its place', async () => {
  world.groups.say({ groupId: room, from: 'grace', text: 'Old', times: 150 })
  const phone = world.startPhone()
  await phone.client.older(room, await phone.client.load(room))
  world.setFate(() => 'lost')
  // The failure drops the copy in memory, and the next refresh has to start from the files.
  await expect(phone.client.refreshHistory(room, false)).rejects.toMatchObject({ code: 'NETWORK_ERROR' })
  world.setFate(() => 'fine')
  world.groups.say({ groupId: room, from: 'grace', text: 'New', times: 150 })
  await phone.client.refreshHistory(room, false)
  phone.kill()
  takeRequests()

  const all = await world.startPhone().client.load(room, '1')
  const numbered = (name: string) => Array.from({ length: 150 }, (_, at) => `${name} ${150 - at}`)
  expect(textsOf(all.messages)).toEqual([...numbered('New'), ...numbered('Old')])
  // All 300 messages have to come from the files; a single request for a page would mean that the
  // copy had a gap.
  expect(takeRequests().filter((request) => request.includes('/messages'))).toEqual([])
})

test('whoever was put out of a group keeps nothing of it', async () => {
  world.groups.say({ groupId: room, from: 'grace', text: 'Secret' })
  const phone = world.startPhone()
  await phone.client.load(room)
  world.groups.remove(room, 'ada')
  // Without this the copy would still count as fresh, and the load could be answered without the
  // service being asked.
  phone.client.invalidateHistory(room)
  await expect(phone.client.load(room)).rejects.toMatchObject({ code: 'NOT_MEMBER' })
  expect(world.storedTexts().join()).not.toContain('Secret')
})

test('one damaged message or plan card costs itself, not the group', async () => {
  const card = (planId: unknown) => ({
    ...{ type: 'card', namespace: 'zephyn.plan', schemaRevision: 1, fallback: 'Plan', data: { planId } },
  })
  const post = (content: object[]) =>
    world.ask('grace', `/conversations/${room}/messages`, 'POST', {
      ...{ operationId: crypto.randomUUID(), content, mentions: [] },
    })
  post([card('../../me')])
  for (let count = 0; count < 60; count++) post([card(crypto.randomUUID())])
  const page = await world.startPhone().client.load(room)
  expect([page.messages.length, page.plans]).toEqual([61, []])
  // Sixty ids of 36 characters with a separator each come to about 2,220 characters, so one path
  // for all of them would be too long for this limit.
  expect(world.requests.filter((request) => request.includes('/plans')).every((path) => path.length < 2_100)).toBe(true)
})
