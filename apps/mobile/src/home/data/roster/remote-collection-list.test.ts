/*
 * Drives the list with a clock moved by hand and a fake link whose invoke plays two computers, a
 * and b. The first test lets b fail and recover, and follows who is asked and which rows show. The
 * second starts another list for the same user id and expects the row that the first one received.
 */
import { expect, test } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import { RemoteCollectionList } from './remote-collection-list'

const bot = (id: string) => ({ ref: { collectionId: 'teammates', kind: 'bot', id }, display: { title: id }, links: [] })

test('a computer that fails in a way that heals is asked again, alone, and its rows stay', async () => {
  const clock = new ManualClock()
  const asked: string[] = []
  let isAway = false
  const link = {
    ...{ status: 'online' as const, connectionEpoch: 1, getPresenceAvailability: () => true },
    openLink: async () => ({}) as never,
    invoke: async <Result>(deviceId: string): Promise<Result> => {
      asked.push(deviceId)
      if (isAway && deviceId === 'b') throw new Error('[DEVICE_UNRESPONSIVE] no answer')
      // The row id carries the running number of the request, so a row tells which answer it came
      // from: a1 is from the first request, b5 from the fifth.
      return { items: [bot(`${deviceId}${asked.length}`)] } as Result
    },
  }
  const list = new RemoteCollectionList('teammates', '', () => link, clock)
  const rows = () => list.state.get().items.map(({ item }) => item.ref.id)
  const targets = ['a', 'b'].map((deviceId) => ({ deviceId, deviceName: deviceId }))
  list.setTargets(targets)
  const deactivate = list.activate()
  await settle(60)
  expect(rows()).toEqual(['a1', 'b2'])
  isAway = true
  void list.request('visible')
  await settle(60)
  // Request 3 went to a and gave a3. Request 4 went to b and threw, so b2 from the round before is
  // still shown beside the error.
  expect(rows()).toEqual(['a3', 'b2'])
  expect(list.state.get().error).toContain('DEVICE_UNRESPONSIVE')
  isAway = false
  // The test itself requests nothing here; the fifth entry in asked comes from the list's own
  // retry once the clock has moved.
  await clock.advance(900)
  await settle(60)
  expect(asked).toEqual(['a', 'b', 'a', 'b', 'b'])
  expect(rows()).toEqual(['a3', 'b5'])
  deactivate()
})

test('what one computer has answered is there at the next start, though another never answers', async () => {
  const link = {
    ...{ status: 'online' as const, connectionEpoch: 1, getPresenceAvailability: () => true },
    openLink: async () => ({}) as never,
    invoke: <Result>(deviceId: string): Promise<Result> =>
      deviceId === 'b' ? new Promise(() => undefined) : Promise.resolve({ items: [bot('fern')] } as Result),
  }
  const list = new RemoteCollectionList('teammates', 'ada', () => link, new ManualClock())
  list.setTargets(['a', 'b'].map((deviceId) => ({ deviceId, deviceName: deviceId })))
  list.activate()
  await settle(60)
  const next = new RemoteCollectionList('teammates', 'ada', () => link, new ManualClock())
  await settle(60)
  expect(next.state.get()).toMatchObject({ remembered: true, items: [{ item: { ref: { id: 'fern' } } }] })
})
