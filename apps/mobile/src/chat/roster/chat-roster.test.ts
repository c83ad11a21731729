/*
 * Checks the group list against a simulated chat world. Each test follows the list on a phone,
 * lets time pass, changes something in the world and lets time pass again before it looks, because
 * updates arrive asynchronously.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type ChatWorld, createChatWorld } from '../testing/chat-world'

let world: ChatWorld
beforeEach(() => {
  world = createChatWorld()
})
afterEach(() => world.end())

test('one message costs the list as many requests with fifty groups as with five', async () => {
  const requestsFor = async (count: number) => {
    const rooms = Array.from({ length: count }, (_, at) => world.addGroup(`Garden ${at}`))
    const roster = world.startPhone().openList()
    const stop = roster.follow()
    await world.pass(2_000)
    expect(roster.state.get()).toMatchObject({ loading: false, error: null })
    // Empties the record of the first load, so that only what the one message causes is counted.
    world.requests.splice(0)
    world.groups.say({ groupId: rooms[2] ?? '', from: 'grace', text: `The news of ${count}` })
    await world.pass(2_000)
    const [first] = roster.state.get().rooms.filter(({ item }) => item.ref.id === rooms[2])
    expect(JSON.stringify(first)).toContain(`The news of ${count}`)
    // Without this the first phone would go on following and add its requests to the second count.
    stop()
    return world.requests.splice(0).length
  }
  const few = await requestsFor(5)
  // The world still holds the first five groups, so 45 more make fifty.
  expect(await requestsFor(45)).toBe(few)
})

test('a group that the user was put out of leaves the list, and what was kept of it the phone', async () => {
  const [kept, lost] = [world.addGroup('Kept'), world.addGroup('Lost')]
  const phone = world.startPhone()
  const roster = phone.openList()
  const stop = roster.follow()
  await world.pass(2_000)
  const names = () => roster.state.get().rooms.map(({ item }) => item.display.title)
  // Sorted, because the order of the rows is not what is tested.
  expect(names().sort()).toEqual(['Kept', 'Lost'])
  world.groups.remove(lost, 'ada')
  await world.pass(2_000)
  expect(names()).toEqual(['Kept'])
  expect(phone.lost).toContain(lost)
  expect(phone.lost).not.toContain(kept)
  stop()
})

test('a group that the user took off the list comes back with its next message', async () => {
  const room = world.addGroup()
  const phone = world.startPhone()
  const roster = phone.openList()
  const stop = roster.follow()
  await world.pass(2_000)
  await phone.client.hide(room, 'hide-it')
  await world.pass(2_000)
  // The list has to be seen empty first, or the single row below would prove nothing.
  expect(roster.state.get().rooms).toEqual([])
  world.groups.say({ groupId: room, from: 'grace', text: 'Anybody there?' })
  await world.pass(2_000)
  expect(roster.state.get().rooms).toHaveLength(1)
  stop()
})
