/*
 * Runs the real desk against a faked API and link, and checks its state and the session store
 * afterwards. `openDesk` builds a desk with harmless answers, of which each test replaces those it
 * is about. The session and revocation stores are shared by all tests, hence the clearing after
 * each. Several tests depend on the exact order of starting, answering and awaiting.
 */
import { afterEach, expect, it } from 'vitest'
import '@/sessions/link-feature'
import { ApiError } from '@/auth/api-fetch'
import { revokedDevicesStore } from '@/device-link/provider/revoked-devices'
import type { SharedTaskApi } from '@/invitations/shared-task-api'
import { sharedTaskHostPeer } from '@/labels/computers/scoped-peers'
import { createDeferred } from '@/lib/deferred'
import { remoteSessionStore } from '../../store/remote-session-store'
import { SharedTaskDesk } from './shared-task-desk'
import type { SharedTaskView } from './shared-task-view'

const PEER = sharedTaskHostPeer('a', 'laptop')
/**
 * Everything belongs to grace, so a desk for her sees its own tasks and one for ada sees those of
 * somebody else.
 */
const task = (name: string) => ({
  ...{ sharedTaskId: name, sessionId: `s-${name}`, ownerAccountId: 'grace', hostDeviceId: 'laptop' },
  ...{ title: name, revision: 1 },
})
const detail = (name: string) => ({ ...task(name), status: 'active' as const, guests: [], memberLabels: [] })
const joined = { sharedTaskId: 'a', memberId: 'm', status: 'joined' as const, created: true }
afterEach(() => {
  remoteSessionStore.clear()
  revokedDevicesStore.clearAll()
})

/**
 * The changes are spread last and so win over the defaults. The cast hides what is absent: a test
 * that joins, leaves or closes must bring that call itself.
 */
function openDesk(accountId: string, changes: Partial<SharedTaskApi>, view: SharedTaskView = { kind: 'lists' }) {
  // An object, so that a test can end the account's session while an action is under way; the desk
  // asks anew at each check.
  const account = { isCurrent: true }
  const opened: string[] = []
  const desk = new SharedTaskDesk({
    ...{ view, accountId, server: 'https://link.example', userName: () => 'Ada', hostDeviceName: () => 'Computer' },
    api: { list: async () => [], get: async (name: string) => detail(name), ...changes } as SharedTaskApi,
    isAvailable: () => true,
    isOwnerCurrent: () => account.isCurrent,
    link: {
      openLink: async () => ({}) as never,
      closeLink: () => {},
      // Gives back the id it was asked for, since `openTask` goes on only if the session's id is
      // that of the task.
      invoke: async (_deviceId, _channel, [id] = []) => ({ id, title: 'x', source: null }) as never,
      readDeviceList: async () => ({ devices: [] }) as never,
    },
    openSession: ({ sessionId }) => opened.push(sessionId),
  })
  // The same two steps in one run as when an invitation opens the app.
  const join = () =>
    desk.run(
      async (isCurrent) => {
        const name = await desk.join('a'.repeat(43), isCurrent)
        if (name) await desk.openTask(name, isCurrent)
      },
      { reload: false, context: 'join' },
    )
  return { desk, account, opened, join }
}

it('ends what can be ended of several tasks, and counts the rest', async () => {
  let open = ['a', 'b', 'c']
  const { desk } = openDesk('grace', {
    list: async () => open.map(task),
    async close(name) {
      if (name === 'b') throw new Error('timeout')
      open = open.filter((other) => other !== name)
      return { sharedTaskId: name, status: 'closed' }
    },
  })
  await desk.load()
  // a and c close and b fails, so the count is 3 - 2 = 1. The reload that follows lists b alone
  // and leaves the notice standing.
  await desk.run((isCurrent) => desk.closeAll(desk.state.get().owned, isCurrent))
  const { owned, notice } = desk.state.get()
  expect(owned.map(({ title }) => title)).toEqual(['b'])
  expect(notice).toMatchObject({ key: 'sharedTask.closeFailedToast', params: { count: 1 } })
})

it('takes a join no further for an account that has gone, nor sends anything in the name of the next', async () => {
  const answer = createDeferred<typeof joined>()
  const left: string[] = []
  const { desk, account, opened, join } = openDesk('ada', {
    join: () => answer.promise,
    async leave(name) {
      left.push(name)
      return { memberId: 'm', status: 'left' }
    },
  })
  const joining = join()
  // The request is already out and its answer still to come. `desk.join` then finds itself
  // outdated and returns null, so no session is opened.
  account.isCurrent = false
  answer.resolve(joined)
  await joining
  // Here `run` returns before it calls the action, which is why `left` stays empty.
  await desk.run((isCurrent) => desk.leave(task('a'), isCurrent))
  expect([opened, left, remoteSessionStore.getSessions()]).toEqual([[], [], []])
  expect(desk.state.get()).toMatchObject({ busy: false, notice: null, justJoined: null })
})

it('shows the lists also when an invitation came first and was refused', async () => {
  const refusal = new ApiError('SHARED_TASK_GUEST_LIMIT', 409, '')
  const { desk, join } = openDesk('ada', { list: async () => [task('b')], join: () => Promise.reject(refusal) })
  // Not awaited on purpose: the join has to begin in the middle of this reading and make it
  // worthless.
  const reading = desk.load()
  await join()
  await reading
  // The desk starts the missed reading when the join ends, but `run` doesn't wait for it, so the
  // test has to poll.
  await expect.poll(() => desk.state.get().listsLoaded).toBe(true)
  expect(desk.state.get().notice?.key).toBe('sharedTask.guestLimit')
})

it('keeps nothing of a task that has ended for a guest', async () => {
  const gone = new ApiError('NOT_FOUND', 404, '')
  const view = { kind: 'guest', sharedTaskId: 'a', deviceId: PEER } as const
  const session = { id: 's-a', title: 'x' } as never
  // The number is how many sessions remain. A timeout proves nothing about the task and keeps the
  // session; a 404 ends it.
  for (const [failure, left] of [
    [new Error('timeout'), 1],
    [gone, 0],
  ] as const) {
    remoteSessionStore.setDeviceSessions(PEER, 'a', [session])
    const { desk } = openDesk('ada', { get: () => Promise.reject(failure) }, view)
    await desk.load()
    expect(desk.state.get().ended).toBe(left === 0)
    expect(remoteSessionStore.getSessions()).toHaveLength(left)
  }
})

it('says that tasks may be missing for as long as somebody who keeps them does not answer', async () => {
  let missing: { authorityIncomplete?: true } = { authorityIncomplete: true }
  // The flag sits on the array itself, where the desk looks for it.
  const { desk } = openDesk('ada', { list: async () => Object.assign([], missing) })
  await desk.load()
  expect(desk.state.get().notice?.key).toBe('sharedTask.connectionFailed')
  // Without the flag the list counts as whole, and the next reading takes back the notice about
  // gaps.
  missing = {}
  await desk.load()
  expect(desk.state.get().notice).toBeNull()
})
