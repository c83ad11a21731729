/*
 * Checks the list sync, the list poller and the access watch against stubs, without network or
 * real time. sync() runs one reading for the account 'ada' and returns the count with the ids
 * reported as owned, while joined tasks are looked up in the real remoteSessionStore. The two
 * timing tests drive a ManualClock by hand.
 */
import { afterEach, expect, it } from 'vitest'
import '@/sessions/link-feature'
import type { SharedTaskList } from '@/invitations/shared-task-api'
import { sharedTaskHostPeer } from '@/labels/computers/scoped-peers'
import { ManualClock } from '@/lib/manual-clock'
import { remoteSessionStore } from '../../store/remote-session-store'
import { watchSharedTaskAccess } from '../access/watch-shared-task-access'
import { startSharedTaskListPoller } from './shared-task-list-poller'
import { syncSharedTasks } from './sync-shared-tasks'

/**
 * Belongs to 'grace' unless told otherwise, which makes it a joined task for 'ada'.
 */
const task = (name: string, ownerAccountId = 'grace') => ({
  ...{ sharedTaskId: name, sessionId: `s-${name}`, ownerAccountId, hostDeviceId: `pc-${name}` },
  ...{ title: name, revision: 1 },
})
const peerOf = (name: string) => sharedTaskHostPeer(name, `pc-${name}`)
const listed = () => remoteSessionStore.getSessions().map(({ id }) => id)
// The store is shared by the whole module, so sessions left by one test would show up in the next.
afterEach(() => remoteSessionStore.clear())

/**
 * marks are copied onto the array itself, because the list carries authorityIncomplete and
 * unavailableSharedTaskIds as extra properties. Tasks named in away fail when their link is
 * opened.
 */
function sync(tasks: ReturnType<typeof task>[], marks = {}, away: string[] = []) {
  const list: SharedTaskList = Object.assign([...tasks], marks)
  const owned: string[] = []
  return syncSharedTasks({
    accountId: 'ada',
    api: { list: async () => list, leave: async () => ({ memberId: 'm', status: 'left' }) },
    link: {
      async openLink(deviceId) {
        if (away.some((name) => deviceId === peerOf(name))) throw new Error('away')
        return {} as never
      },
      closeLink: () => {},
      // Echoes the requested id, since a record with another id would be dropped by the sync.
      invoke: async (_deviceId, _channel, [id] = []) => ({ id, title: 'x', source: null }) as never,
    },
    isCurrent: () => true,
    onOwned: (mine) => owned.push(...mine.map(({ sharedTaskId }) => sharedTaskId)),
  }).then((count) => ({ count, owned }))
}

it('shows joined tasks like any other, and a sleeping computer costs only its own', async () => {
  // The count covers all three listed tasks, even 'a', whose computer is away. 'mine' goes to
  // onOwned and not into the store, so only 's-b' is listed.
  expect(await sync([task('a'), task('mine', 'ada'), task('b')], {}, ['a'])).toEqual({ count: 3, owned: ['mine'] })
  expect(listed()).toEqual(['s-b'])
})

it('forgets what the service no longer lists, but nothing of which it is unsure', async () => {
  await sync([task('a'), task('b'), task('c')])
  await sync([task('a')], { authorityIncomplete: true })
  expect(listed()).toHaveLength(3)
  // 'c' is neither listed nor named as uncertain, so it goes; 'b' is missing from the list too but
  // stays because it is named.
  await sync([task('a')], { unavailableSharedTaskIds: ['b'] })
  expect(listed().sort()).toEqual(['s-a', 's-b'])
})

it('redraws nothing when fifty tasks are as they were', async () => {
  const tasks = Array.from({ length: 50 }, (_, at) => task(`t${at}`))
  await sync(tasks)
  // The stub builds new records for each reading, so an unchanged version shows that equal
  // content, not identity, is what counts.
  const version = remoteSessionStore.getStoreVersion()
  await sync(tasks)
  expect(remoteSessionStore.getStoreVersion()).toBe(version)
})

it('removes nothing while the computer sleeps', async () => {
  await sync([task('a')])
  expect(await sync([task('a')], {}, ['a'])).toMatchObject({ count: 1 })
  expect(listed()).toEqual(['s-a'])
})

it('reads more often while there are shared tasks, and on return only after a while', async () => {
  const clock = new ManualClock()
  const polls: boolean[] = []
  let isVisible = true
  const poller = startSharedTaskListPoller({
    clock,
    isVisible: () => isVisible,
    // push returns the new length, so each poll reports a count above zero and the interval
    // becomes 30 s instead of 60 s.
    poll: async ({ fresh }) => polls.push(fresh),
  })
  await clock.advance(30_000)
  expect(polls).toEqual([false, false])
  isVisible = false
  poller.visibilityChanged()
  await clock.advance(4_000)
  isVisible = true
  // Back 4 s after the last reading, which is under the 10 s limit: no reading now, but a full 30
  // s wait from here. Hence nothing at 29 s and the third poll one second later.
  poller.visibilityChanged()
  await clock.advance(29_000)
  expect(polls).toHaveLength(2)
  await clock.advance(1_000)
  expect(polls).toHaveLength(3)
  poller.refresh()
  // Arrives while the first refresh is still running, so it is remembered and causes one more
  // fresh round.
  poller.refresh()
  await clock.advance(0)
  expect(polls).toEqual([false, false, false, true, true])
  poller.dispose()
  await clock.advance(100_000)
  expect(polls).toHaveLength(5)
})

it('ends access only when the task has ended', async () => {
  const clock = new ManualClock()
  const answers = [
    () => Promise.reject(new Error('timeout')),
    async () => ({ sharedTaskId: 't', sessionId: 'other', status: 'closed' as const }),
    async () => ({ sharedTaskId: 't', sessionId: 's', status: 'active' as const }),
    async () => ({ sharedTaskId: 't', sessionId: 's', status: 'closed' as const }),
  ]
  let revoked = 0
  watchSharedTaskAccess({
    ...{ sharedTaskId: 't', sessionId: 's', clock, isCurrent: () => true },
    read: () => (answers.shift() as (typeof answers)[number])(),
    onRevoked: () => revoked++,
  })
  // Readings fall at 0, 5 and 10 s: a timeout, a closed task with another session, and an active
  // one. None of them ends access; the fourth, at 15 s, does.
  await clock.advance(14_000)
  expect(revoked).toBe(0)
  await clock.advance(100_000)
  expect(revoked).toBe(1)
})
