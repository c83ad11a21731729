/*
 * Runs the outbox against a simulated chat world, which is made anew for each test. The first test
 * lives through many seeded histories of lost answers, refusals and dying phones, then compares
 * what was accepted with what the room holds. The other two follow a single refusal, of a message
 * and of a shared copy, up to the failed record and what a second try makes of it.
 */
import { seededRandom } from 'tamber-shared/seeded-random'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { pendingRows } from '../server-group/pending-rows'
import { type ChatPhone, type ChatWorld, createChatWorld, type RequestFate } from '../testing/chat-world'
import { chatRecordsOf, enqueueChatShare } from './chat-records'

let world: ChatWorld
beforeEach(() => {
  world = createChatWorld()
})
afterEach(() => world.end())

/** More of them, or one that failed: ZEPHYN_HISTORIES=10000, ZEPHYN_FIRST_HISTORY=137. */
const COUNT = Number(process.env.ZEPHYN_HISTORIES ?? 60)
/**
 * Seeds run from FIRST up to FIRST + COUNT - 1, so a first history of 137 with a count of 1
 * replays seed 137 alone.
 */
const FIRST = Number(process.env.ZEPHYN_FIRST_HISTORY ?? 1)

/** Messages written while answers are lost, the service refuses, others talk, and the phone dies at any of its writes. */
async function liveThrough(seed: number) {
  // All choices below draw from this one generator, so adding or moving a draw changes what every
  // seed stands for.
  const random = seededRandom(seed)
  const upTo = (count: number) => Math.floor(random() * count)
  const room = world.addGroup()
  const bad = random() * 0.5
  // One fate is listed twice to be drawn twice as often: two in five for 'unanswered', one in five
  // for each other.
  const fates: RequestFate[] = ['lost', 'unanswered', 'unanswered', 429, 500]
  world.setFate(() => (random() < bad ? (fates[upTo(fates.length)] as RequestFate) : 'fine'))
  const death = () => (random() < 0.6 ? { atWrite: 1 + upTo(12), after: random() < 0.5 } : null)
  const accepted: string[] = []
  let phone: ChatPhone = world.startPhone(death())
  // The bound is drawn again before each step, which gives at least 4 steps and at most 9.
  for (let step = 0; step < 4 + upTo(6); step++) {
    if (!phone.isAlive) phone = world.startPhone(death())
    if (random() < 0.3) world.groups.say({ groupId: room, from: 'grace', text: 'Chatter', times: 1 + upTo(150) })
    const clientId = `${seed}-${step}`
    phone.send(room, clientId).catch(() => undefined)
    await world.pass(100 + upTo(4_000))
    // A message may have been delivered and taken off the disk already, so being in the room
    // counts as accepted too. One found in neither place was never promised to the user.
    if (world.isOnDisk(clientId) || world.said(room).includes(clientId)) accepted.push(clientId)
    if (random() < 0.2) phone.kill()
  }
  // From here on no request fails and the last phone has no planned death, so whatever is left
  // must drain.
  world.setFate(() => 'fine')
  phone.kill()
  phone = world.startPhone()
  await phone.outbox.ready()
  const group = phone.open(room)
  const stop = group.follow()
  const isOver = await world.until(() => {
    phone.run()
    return phone.outbox.getSnapshot().length === 0
  })
  stop()
  phone.kill()
  return {
    accepted,
    said: world.said(room).filter((text) => text !== 'Chatter' && !text.startsWith('Chatter ')),
    isOver,
  }
}

test('whatever happens on the way, each accepted message stands in its room once, in order, and nothing stays pending', async () => {
  const wrong: object[] = []
  for (let seed = FIRST; seed < FIRST + COUNT; seed++) {
    const { accepted, said, isOver } = await liveThrough(seed)
    // Comparing the joined lists catches a missing, a doubled and a misplaced message at once.
    if (!isOver || said.join() !== accepted.join()) wrong.push({ seed, isOver, accepted, said })
  }
  expect(wrong).toEqual([])
}, 3_600_000)

test('a message that is refused for good is made anew; one that may only be read elsewhere loses no room', async () => {
  const room = world.addGroup()
  const phone = world.startPhone()
  // Only posting is refused. Reading the room still works, so the refusal must not count as lost
  // access.
  world.setFate((_, method) => (method === 'POST' ? 403 : 'fine'))
  await phone.send(room, 'refused')
  await world.pass(1_000)
  const [record] = phone.outbox.getSnapshot()
  expect(record).toMatchObject({ state: 'failed', error: 'FORBIDDEN' })
  expect([record?.chat?.body, phone.lost]).toEqual([undefined, []])

  world.setFate(() => 'fine')
  world.groups.remove(room, 'ada')
  // A failed record is passed over by delivery until it is queued again.
  await phone.outbox.update(record as never, { state: 'queued' })
  await world.pass(1_000)
  expect(phone.lost).toEqual([room])
})

test('a copy for the whole group that could not be made shows so, and is made when it is asked for again', async () => {
  const room = world.addGroup()
  const phone = world.startPhone()
  const post = (body: object) =>
    world.ask('grace', `/conversations/${room}/messages`, 'POST', {
      ...{ operationId: crypto.randomUUID(), mentions: [], content: [{ type: 'text', text: 'Said' }], ...body },
    }) as { id: string }
  const root = post({})
  const reply = post({ threadRootId: root.id })
  const share = () =>
    enqueueChatShare(phone.outbox, getMobileAuthOwner().accountKey, room, {
      ...{ id: reply.id, sequence: 2, kind: 'message', threadRootId: root.id, content: 'Said' },
    })
  // Root and reply are posted before this, so only the copy meets the refusal.
  world.setFate((_, method) => (method === 'POST' ? 403 : 'fine'))
  await share()
  await world.pass(1_000)
  const rows = pendingRows(chatRecordsOf(phone.outbox, room), root.id, new Set([root.id, reply.id]))
  expect(rows).toMatchObject([{ failure: 'THREAD_SHARE_FAILED' }])
  world.setFate(() => 'fine')
  // Finds the failed record of the first call and sets it pending again rather than adding a
  // second.
  await share()
  await world.pass(1_000)
  expect([phone.outbox.getSnapshot(), world.said(room)]).toEqual([[], ['Said', undefined]])
})
