/*
 * Runs CompanionRoom against a simulated chat world in which ada owns a companion and the fate of
 * requests can be set. Messages are read through cloudCompanionMessages, so the tests check the
 * text and order a user would see together with the room's own state. They cover gaps between
 * pages, what outlasts a lost network or lost access, and which picture links are removed.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type ChatWorld, createChatWorld } from '@/chat/testing/chat-world'
import { CompanionRoom } from './companion-room'
import { cloudCompanionMessages, stripPrivateImageLinks } from './timeline'

let world: ChatWorld
beforeEach(() => {
  world = createChatWorld()
  world.groups.addCompanion({ name: 'Moss', owner: 'ada', deviceId: 'desk' })
})
afterEach(() => world.end())

async function openRoom() {
  const { client } = world.startPhone()
  const moss = (await client.actors()).find(({ name }) => name === 'Moss')
  const account = { client, current: () => true, enabled: true, owner: 'ada:1:global' }
  const room = new CompanionRoom({ account, actorId: moss?.id ?? '', name: () => 'Moss' })
  // Forgetting a talk reaches the room's state only through this listener; without it the 403
  // further down would leave the messages in place.
  room.follow()
  await room.reload()
  const texts = () => cloudCompanionMessages(room.state.get().messages, moss?.id ?? '').map(({ text }) => text)
  const say = (text: string, times: number) =>
    world.groups.say({ groupId: room.state.get().roomId ?? '', from: 'ada', text, times })
  return { room, texts, say }
}
const numbered = (text: string, count: number) => Array.from({ length: count }, (_, at) => `${text} ${at + 1}`)

test('more than a page was said overnight: what lies between is read, not left out', async () => {
  const { room, texts, say } = await openRoom()
  say('day', 130)
  await room.reload()
  await room.loadOlder()
  expect(texts()).toEqual(numbered('day', 130))
  say('night', 150)
  await room.reload()
  // The newest page holds night 51 to 150 and shares nothing with the day, so the day's messages
  // are dropped until they are read again.
  expect(texts()).toEqual(numbered('night', 150).slice(50))
  // Of 280 messages 100 are held; pages of 100 and 80 bring the rest, and the third call has
  // nothing left to add.
  for (let page = 0; page < 3; page++) await room.loadOlder()
  expect(texts()).toEqual([...numbered('day', 130), ...numbered('night', 150)])
  expect(room.state.get().before).toBeNull()
})

test('without network the talk stays; without access nothing of it does, also after a restart', async () => {
  const { room, texts, say } = await openRoom()
  say('bean', 3)
  await room.reload()
  world.setFate(() => 'lost')
  await world.clock.advance(60_000)
  await room.reload()
  expect([room.state.get().status, texts().length]).toEqual(['ready', 3])
  expect((await openKept()).messages).toHaveLength(3)
  world.setFate(() => 403)
  await room.reload()
  expect([room.state.get().status, texts().length]).toEqual(['error', 0])
  expect((await openKept()).messages).toHaveLength(0)

  async function openKept() {
    const account = { client: world.startPhone().client, current: () => true, enabled: false, owner: 'ada:2:global' }
    // The identity is the owner followed by the actor id, so the last part is the id.
    const actorId = room.state.get().identity.split(':').at(-1) ?? ''
    // This room is not reloaded, so its messages can only come from what was kept.
    const later = new CompanionRoom({ account, actorId, name: () => '' })
    // The constructor starts reading the kept talk but offers no promise to wait for.
    await new Promise((resolve) => void setTimeout(resolve, 20))
    return later.state.get()
  }
})

// In the last row the link goes, the space before the line break goes too, and four line breaks
// shrink to two.
test.each([
  ['a ![](file:///x.png) b', 'a  b'],
  ['a ![](https://x.example/x.png)', 'a ![](https://x.example/x.png)'],
  ['```\n![](file:///x.png)\n```', '```\n![](file:///x.png)\n```'],
  ['`![](file:///x.png)`', '`![](file:///x.png)`'],
  ['a \n\n![x](ZQT-Image://1)\n\nb', 'a\n\nb'],
])('pictures that only a desktop can reach are left out: %j', (text, shown) => {
  expect(stripPrivateImageLinks(text)).toBe(shown)
})
