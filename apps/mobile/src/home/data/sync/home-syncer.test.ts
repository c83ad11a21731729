/*
 * Runs a HomeSyncer against a fake link, with a store, a state and a manual clock made anew for
 * each test. The usual path is a refresh, a settle so that the computers get asked, then an answer
 * given by hand. The settle can't be left out: an answer for a computer not yet asked goes
 * nowhere. Holding answers back lets the tests change the store while a read is under way.
 */
import type { SessionRecord } from 'tamber-shared/records'
import { afterEach, expect, test } from 'vitest'
import { connectLinkFeatures } from '@/device-link/link-features'
import { CodedError } from '@/lib/coded-error'
import { ManualClock, settle } from '@/lib/manual-clock'
import { createStore } from '@/lib/store'
import { resourcesOfComputers } from '@/resources/link-feature'
import { remoteScheduleEventStore } from '@/resources/schedules/remote-schedule-event-store'
import { createRemoteSessionStore } from '@/sessions/store/remote-session-store'
import { INITIAL_HOME_SYNC_STATE, isComputerGone, knownComputers } from './home-sync-state'
import { HomeSyncer } from './home-syncer'

const TIME = '2026-03-01T12:00:00.000Z'
const row = (id: string): SessionRecord => ({ id, title: id, status: 'active', createdAt: TIME, updatedAt: TIME })
const computer = (deviceId: string) => ({
  ...{ deviceId, name: deviceId, platform: 'linux', lastSeenAt: TIME },
  ...{ online: true, busy: false, remoteControlEnabled: true, isSelf: false },
})

let dispose = () => {}
afterEach(() => dispose())

/** Computers whose lists are answered when the test says so. */
function startHome(deviceIds: string[], scheduleFailure = 'CHANNEL_NOT_ALLOWED') {
  const clock = new ManualClock()
  const store = createRemoteSessionStore()
  const state = createStore(INITIAL_HOME_SYNC_STATE)
  const asked: string[] = []
  const scheduleReads: string[] = []
  // Only the newest read of each computer can be answered: asking again replaces the resolver.
  const answers = new Map<string, (answer: unknown) => void>()
  const link = {
    readDeviceList: async () => ({
      devices: deviceIds.map(computer),
      stale: false,
      displayBudget: { remainingMs: 1e6 },
    }),
    openLink: async () => ({}) as never,
    subscribe: async () => {},
    unsubscribe: async () => {},
    invoke: async <Result>(deviceId: string, channel: string): Promise<Result> => {
      if (channel === 'tamber:schedule:list') {
        scheduleReads.push(deviceId)
        throw new CodedError(scheduleFailure)
      }
      // Whatever else a sync asks for is refused, so lists must be shown without it.
      if (channel !== 'local-db:sessions:list') throw new CodedError('CHANNEL_NOT_ALLOWED')
      asked.push(deviceId)
      return new Promise<unknown>((resolve) => answers.set(deviceId, resolve)) as Promise<Result>
    },
  }
  // The blank `userId` keeps `cacheHomeListSnapshot` from storing anything, and without
  // `isSignedIn` the syncer does not hold back what it shows.
  const home = new HomeSyncer({ link, store, state, userId: '', ownDeviceId: 'phone', clock })
  dispose = () => home.dispose()
  const answer = async (deviceId: string, list: unknown) => {
    // A rejected promise given as the list makes the read itself fail, since resolving adopts it.
    answers.get(deviceId)?.(list)
    await settle()
  }
  const shown = () => store.getVisibleSessions().map(({ id }) => id)
  return { clock, store, state, link, home, asked, scheduleReads, answer, shown }
}

test('a phone that is long without a directory does not take its computers for gone', async () => {
  const { clock, state, link, home } = startHome(['pc'])
  void home.refresh()
  await settle()
  expect([isComputerGone(state.get(), 'pc'), isComputerGone(state.get(), 'sold')]).toEqual([false, true])
  // Reaches the running syncer because that looks up `readDeviceList` on this same object at each
  // read.
  link.readDeviceList = async () => {
    throw new CodedError('NO_NETWORK')
  }
  // The directory was given 1e6 ms on show, so this uses up its time, and the renewal fails.
  await clock.advance(1e6)
  await settle()
  expect(state.get().devices).toEqual([])
  expect(isComputerGone(state.get(), 'pc')).toBe(false)
  expect(knownComputers(state.get())).toBeNull()
})

test('a computer that does not answer holds up neither the others nor the user', async () => {
  const { clock, home, answer, shown, asked, state } = startHome(['slow', 'quick'])
  let isDone = false
  void home.refresh().then(() => {
    isDone = true
  })
  await settle()
  await answer('quick', [row('q1')])
  expect(shown()).toEqual(['q1'])
  // `refresh` waits 6,000 ms at most for the lists, so it completes although slow is still open.
  await clock.advance(6_000)
  expect(isDone).toBe(true)
  void home.refresh()
  await settle()
  await answer('quick', [row('q1'), row('q2')])
  expect(shown()).toEqual(['q1', 'q2'])
  // slow appears once: its first read is still under way, so the second refresh adds only quick.
  expect(asked).toEqual(['quick', 'slow', 'quick'])
  expect(state.get().syncing).toBe(true)
})

test('a task archived while its list was read does not come back, and the list is read again', async () => {
  const { home, store, answer, shown, asked } = startHome(['pc'])
  void home.refresh()
  await settle()
  await answer('pc', [row('a'), row('b')])
  void home.refresh()
  await settle()
  // The answer below was asked for before this and still has a as active, so it must not overrule
  // the patch.
  store.applySessionPatch('pc', 'a', { status: 'archived' })
  await answer('pc', [row('a'), row('b')])
  expect(shown()).toEqual(['b'])
  // One read for each refresh, and a third because the store changed during the second.
  expect(asked).toHaveLength(3)
  await answer('pc', [row('b')])
  expect(shown()).toEqual(['b'])
})

test('an answer that is no list is a failure, and what was listed stays', async () => {
  const { home, state, answer, shown } = startHome(['pc'])
  void home.refresh()
  await settle()
  await answer('pc', [row('a')])
  void home.refresh()
  await settle()
  // Taking null for an empty list would remove a.
  await answer('pc', null)
  expect(shown()).toEqual(['a'])
  expect(state.get().failure).toMatchObject([{ deviceId: 'pc' }])
})

test('a computer whose answer was lost on the way is asked again by itself', async () => {
  const { clock, home, state, answer, shown, asked } = startHome(['pc'])
  void home.refresh()
  await settle()
  await answer('pc', Promise.reject(new CodedError('DEVICE_UNRESPONSIVE')))
  expect(state.get().failure).toMatchObject([{ deviceId: 'pc' }])
  // Nobody calls `refresh` here: the second read comes by itself within this second, and after its
  // success a further minute brings no third.
  await clock.advance(1_000)
  await answer('pc', [row('a')])
  expect(shown()).toEqual(['a'])
  expect(state.get().failure).toBeNull()
  await clock.advance(60_000)
  expect(asked).toHaveLength(2)
})

test('what a computer says of its automations is read again, there only', async () => {
  const { clock, home, answer, scheduleReads } = startHome(['tower', 'mac'])
  void home.refresh()
  await settle()
  await answer('tower', [row('a')])
  await answer('mac', [row('b')])
  await clock.advance(800)
  expect(scheduleReads).toEqual(['tower', 'mac'])
  // Two events within one delay lead to a single read, and mac is left alone.
  remoteScheduleEventStore.apply('tower', { type: 'runtime-state' })
  remoteScheduleEventStore.apply('tower', { type: 'all-read' })
  await clock.advance(800)
  expect(scheduleReads).toEqual(['tower', 'mac', 'tower'])
})

test('a computer that was away for a moment is asked for its automations with its next list', async () => {
  connectLinkFeatures([resourcesOfComputers])
  const { clock, home, answer, scheduleReads } = startHome(['laptop'], 'DEVICE_OFFLINE')
  // A failure with DEVICE_OFFLINE must not rule out later reads: each round adds exactly one.
  for (const reads of [1, 2]) {
    void home.refresh()
    await settle()
    await answer('laptop', [row('a')])
    await clock.advance(800)
    expect(scheduleReads).toHaveLength(reads)
  }
})

/** The computer's list has come and waits until it is known what the tasks are doing. */
function holdActiveTasks(link: ReturnType<typeof startHome>['link']) {
  // Taken before the replacement, else the new function would call itself for the other channels.
  const { invoke } = link
  let tell = (_: unknown) => {}
  link.invoke = <Result>(deviceId: string, channel: string) =>
    channel === 'tamber:list-active'
      ? new Promise<Result>((resolve) => (tell = resolve as typeof tell))
      : invoke<Result>(deviceId, channel)
  // Looks up `tell` only when called, so call it after the active tasks were asked for: before
  // that it does nothing.
  return () => tell({ format: 'active-sessions-v2', sessions: [] })
}

test('what a computer tells while its list waits to be shown is not undone by the list', async () => {
  const { store, link, home, answer } = startHome(['pc'])
  const tellActive = holdActiveTasks(link)
  store.setDeviceSessions('pc', 'pc', [row('a')])
  void home.refresh()
  await settle()
  await answer('pc', [null, row('a')])
  // The list has been answered but is not stored yet. Storing it as it came would bring back the
  // title a and lose b.
  store.applyRemotePush('pc', 'local-db:sessions:patched', { sessionId: 'a', patch: { title: 'Renamed' } })
  store.applyRemotePush('pc', 'local-db:sessions:created', { session: row('b') })
  tellActive()
  await settle()
  expect(store.getSessions().map(({ title }) => title)).toEqual(['b', 'Renamed'])
})

test('tasks remembered from an earlier run that come behind the list do not stay beside it', async () => {
  const { store, link, home, answer, shown } = startHome(['pc'])
  const tellActive = holdActiveTasks(link)
  void home.refresh()
  await settle()
  await answer('pc', [row('a')])
  // No list of pc is stored yet, so these may still be taken in; the waiting list must then
  // replace them, not join them.
  store.hydrateDeviceSessionsIfEmpty('pc', 'pc', [row('deleted since')])
  tellActive()
  await settle()
  expect(shown()).toEqual(['a'])
})
