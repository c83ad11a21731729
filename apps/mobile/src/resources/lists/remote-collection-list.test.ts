/*
 * Drives a `RemoteCollectionList` through links that answer, fail or stay silent, with a clock
 * that moves only when told. Each test sets the targets, activates the list, lets pending work run
 * with `settle` and then reads the state. Where the next start matters, a second list for the same
 * user is made without targets, so its rows can come only from what was kept.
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
      // The id carries the number of the request, so a row tells which answer it came from: `b5`
      // is from the fifth.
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
  // Request 3 renewed the row of `a`; request 4 failed, and a failed read does not replace rows.
  expect(rows()).toEqual(['a3', 'b2'])
  expect(list.state.get().error).toMatch(/does not answer/)
  isAway = false
  // Far enough for the retry to fall due.
  await clock.advance(900)
  await settle(60)
  // The fifth request went to `b` alone, since a retry skips computers that have answered.
  expect(asked).toEqual(['a', 'b', 'a', 'b', 'b'])
  expect(rows()).toEqual(['a3', 'b5'])
  deactivate()
})

test('a read that somebody walked away from is made good when they return', async () => {
  let answer = async () => ({ items: [bot('old')] })
  const link = {
    ...{ status: 'online' as const, connectionEpoch: 1, getPresenceAvailability: () => true },
    openLink: async () => ({}) as never,
    invoke: <Result>() => answer() as Promise<Result>,
  }
  const list = new RemoteCollectionList('teammates', '', () => link, new ManualClock())
  list.setTargets([{ deviceId: 'a', deviceName: 'a' }])
  const leave = list.activate()
  await settle(60)
  // This answer never comes, so the read is still open when the follower leaves.
  answer = () => new Promise(() => undefined)
  void list.request('changed')
  await settle(60)
  leave()
  answer = async () => ({ items: [bot('new')] })
  // The clock has not moved since the first success, so the list would count as fresh. It is read
  // again because the second read cleared that success when it began.
  list.activate()
  await settle(60)
  expect(list.state.get()).toMatchObject({ loading: false, items: [{ item: { ref: { id: 'new' } } }] })
})

test('whoever pulls the list without a connection hears why nothing comes', async () => {
  const link = {
    ...{ status: 'connecting' as const, connectionEpoch: 1, getPresenceAvailability: () => undefined },
    ...{ openLink: async () => ({}) as never, invoke: () => Promise.reject(new Error('never asked')) },
  }
  const list = new RemoteCollectionList('teammates', '', () => link, new ManualClock())
  list.setTargets([{ deviceId: 'a', deviceName: 'a' }])
  list.activate()
  await settle(60)
  // Activation alone asks nothing without a connection, and the list goes on loading.
  expect(list.state.get()).toMatchObject({ loading: true, error: null })
  // A read that the user asked for runs all the same, and the computer is reported as offline
  // without being invoked.
  await list.request('visible')
  expect(list.state.get()).toMatchObject({ loading: false, error: expect.stringMatching(/offline/) })
})

test('what one computer has answered is there at the next start, though another never answers', async () => {
  const link = {
    ...{ status: 'online' as const, connectionEpoch: 1, getPresenceAvailability: () => true },
    openLink: async () => ({}) as never,
    invoke: <Result>(deviceId: string): Promise<Result> =>
      deviceId === 'b' ? new Promise(() => undefined) : Promise.resolve({ items: [bot('fern')] } as Result),
  }
  // A user of its own for this test, so that rows kept by others do not mix in.
  const list = new RemoteCollectionList('teammates', 'ada', () => link, new ManualClock())
  list.setTargets(['a', 'b'].map((deviceId) => ({ deviceId, deviceName: deviceId })))
  list.activate()
  await settle(60)
  // The read of the first list is still waiting for `b`; the row was kept as soon as `a` had
  // answered.
  const next = new RemoteCollectionList('teammates', 'ada', () => link, new ManualClock())
  await settle(60)
  expect(next.state.get()).toMatchObject({ remembered: true, items: [{ item: { ref: { id: 'fern' } } }] })
})

test('a computer that is gone takes its rows with it, also from the next start, whoever else keeps silent', async () => {
  const link = {
    ...{ status: 'online' as const, connectionEpoch: 1, getPresenceAvailability: () => true },
    openLink: async () => ({}) as never,
    invoke: async <Result>(deviceId: string): Promise<Result> => ({ items: [bot(deviceId)] }) as Result,
  }
  const shown = (list: RemoteCollectionList) => list.state.get().items.map(({ item }) => item.ref.id)
  const list = new RemoteCollectionList('teammates', 'grace', () => link, new ManualClock())
  const [a, b] = ['a', 'b'].map((deviceId) => ({ deviceId, deviceName: deviceId })) as [never, never]
  // True says that no other computer has rows, which lets the list drop the rest at once.
  list.setTargets([a, b], true)
  const deactivate = list.activate()
  await settle(60)
  expect(shown(list)).toEqual(['a', 'b'])
  // Nobody follows a list without computers.
  deactivate()
  // With no follower the rows must go in `setTargets` itself and not at the end of a read.
  list.setTargets([], true)
  expect(shown(list)).toEqual([])
  // The shorter list is kept asynchronously; the next one must not start before that.
  await settle(60)
  const next = new RemoteCollectionList('teammates', 'grace', () => link, new ManualClock())
  await settle(60)
  expect(shown(next)).toEqual([])
})
