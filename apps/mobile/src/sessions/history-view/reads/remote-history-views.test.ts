/*
 * Runs the shared history views against a sandbox computer and a started phone, from paging and
 * live updates to the copy on disk and reading ahead. One sandbox, one host and one session list
 * serve all tests, and views and disk copies outlive a single test, so the order counts. Spies on
 * the host and on the file layer show which reads and writes really happen.
 */
import { createHost } from 'computer/create-host'
import { historyViewLeaves, historyWorkSummaries } from 'tamber-shared/history/history-items'
import type { SessionRecord } from 'tamber-shared/records'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { EDITION_MANIFEST } from '@/auth/endpoints/builtin-manifests'
import { applyResolvedClientEndpoints } from '@/auth/session-realm'
import type { DeviceLinkRuntime } from '@/device-link/provider/device-link-runtime'
import { createMobileTamberTransport, type MobileTamberTransport } from '@/device-link/provider/host-transport'
import { connectSessionMirror } from '@/device-link/provider/session-mirror'
import { startNewPhone } from '@/device-link/provider/testing/start-phone'
import { files } from '@/platform/files/files'
import { createSandboxControl } from '../../../../../../packages/sandbox/src/control-client.ts'
import { type Sandbox, startSandbox } from '../../../../../../packages/sandbox/src/sandbox.ts'
import { rememberRecentTask } from '../../store/lists/recent-tasks'
import { remoteSessionStore } from '../../store/remote-session-store'
import { historyDisk } from '../disk/history-disk-authority'
import { prefetchRemoteHistories } from './history-prefetch'
import {
  findRemoteHistoryView,
  getRemoteHistoryView,
  mountRemoteHistoryView,
  remoteHistoryViews,
  restoreRemoteHistoryAhead,
} from './remote-history-views'

let sandbox: Sandbox
let runtime: DeviceLinkRuntime
let computer: string
let host: MobileTamberTransport
let sessions: SessionRecord[]

beforeAll(async () => {
  // The sandbox comes first because the endpoints and the phone need its origin.
  sandbox = await startSandbox({ port: 0, password: 'test', createHost })
  applyResolvedClientEndpoints({ ...EDITION_MANIFEST, deviceLinkApiBaseUrl: sandbox.origin, region: null })
  connectSessionMirror(remoteSessionStore, remoteHistoryViews)
  const started = await startNewPhone(sandbox.origin, createSandboxControl(sandbox.origin))
  runtime = started.runtime
  computer = started.computer
  host = createMobileTamberTransport({ deviceId: computer, invoke: runtime.operations.invoke })
  await runtime.operations.openLink(computer)
  sessions = await runtime.operations.invoke(computer, 'local-db:sessions:list', [50, 'all'])
})
afterAll(() => {
  // Not set yet when the setup failed before the phone was started.
  runtime?.stop()
  return sandbox.close()
})

const idOf = (title: string) => sessions.find((session) => session.title === title)?.id ?? ''
/**
 * Runs the check again every 50 ms until it no longer throws, for at most 15 seconds.
 */
const until = (check: () => void) => vi.waitFor(check, { timeout: 15_000, interval: 50 })
/**
 * Mounts as a screen would, as active. Whoever opens must also close, or the entry keeps a
 * consumer and is not pruned from memory for the tests that follow.
 */
const open = (sessionId: string) => {
  const entry = getRemoteHistoryView(computer, sessionId, host)
  return { view: entry.view, close: mountRemoteHistoryView(entry, host, true) }
}

test('a long task is read in pages, with the rows of its work only once that is opened', async () => {
  const sessionId = idOf('Walk through all beds')
  // The entry's reader is this same host object, so the spy sees the calls that the view makes.
  const readDetails = vi.spyOn(host, 'readWorkDetails')
  const { view, close } = open(sessionId)
  await view.refresh()
  // The bound of 50 ends the loop even if hasMore never turns false.
  for (let pages = 0; view.getSnapshot().hasMore && pages < 50; pages++) await view.refresh(true)
  const leaves = historyViewLeaves(view.getSnapshot().items)
  const summaries = historyWorkSummaries(leaves)
  // Must be checked before the work is expanded below, which is what asks for details.
  expect(readDetails).not.toHaveBeenCalled()
  const [work] = summaries
  view.setExpanded(work?.key ?? '', true)
  await until(() =>
    expect(view.getSnapshot().details.get(work?.key ?? '')?.messages).toHaveLength(work?.messageCount ?? 0),
  )
  // Messages shown directly and the counts that the works report must add up to the full list: 12
  // messages with works of 30 and 8 would need 50 rows there.
  const said = leaves.reduce((count, leaf) => count + (leaf.type === 'messages' ? leaf.messages.length : 0), 0)
  const worked = summaries.reduce((count, { messageCount }) => count + messageCount, 0)
  expect(said + worked).toBe(
    (await runtime.operations.invoke<unknown[]>(computer, 'local-db:messages:list', [sessionId, { limit: 500 }]))
      .length,
  )
  close()
  readDetails.mockRestore()
})

test('a task that goes on keeps its view up to date, which opens again from disk', async () => {
  const sessionId = idOf('Explain the watering rules')
  const { view, close } = open(sessionId)
  await view.refresh()
  // The view is not refreshed by hand after this, so the new message and its answer have to arrive
  // through the subscription.
  await runtime.operations.subscribe('test', computer, ['sessions', `session:${sessionId}`])
  await runtime.operations.invoke(computer, 'tamber:input:enqueue', [
    sessionId,
    { clientId: 'c1', text: 'Water the basil' },
    {},
  ])
  const shown = () =>
    historyViewLeaves(view.getSnapshot().items).flatMap((leaf) => (leaf.type === 'messages' ? leaf.messages : []))
  await until(() => {
    expect(shown().some(({ clientId }) => clientId === 'c1')).toBe(true)
    expect(shown().at(-1)).toMatchObject({ role: 'assistant', agentMeta: { turnCompleted: true } })
  })
  // A snapshot that is still loading is not taken for saving, so the items to compare with are
  // read only once it rests.
  await until(() => expect(view.getSnapshot().loading).toBe(false))
  const { items } = view.getSnapshot()
  close()
  // The last close prunes entries without consumers unless their task is a recent one, which this
  // session is not yet.
  expect(findRemoteHistoryView(computer, sessionId)).toBeUndefined()

  const again = open(sessionId)
  // The entry was dropped, so this is a new view. No refresh is asked for: what it shows comes
  // from the copy that closing saved, and it is stale until the computer has been read.
  await until(() => expect(again.view.getSnapshot()).toMatchObject({ ready: true, stale: true }))
  expect(again.view.getSnapshot().items).toEqual(items)
  const write = vi.spyOn(files, 'writeText')
  // Must come before the close, because pruning then finds the task among the recent ones and
  // keeps the view.
  rememberRecentTask({ params: { deviceId: computer, deviceName: '', sessionId } })
  again.close()
  expect(findRemoteHistoryView(computer, sessionId)).toBe(again.view)
  await historyDisk().prepare()
  // Closing saves again, but the snapshot still holds the very members that were read from disk,
  // so the write is skipped.
  expect(write).not.toHaveBeenCalled()
  write.mockRestore()
})

test('a task that is about to be opened is read from disk before its screen stands, and only then', async () => {
  const sessionId = idOf('Walk through all beds')
  const read = vi.spyOn(files, 'readText')
  // The copy on disk stems from the first test, which read this session and closed it. The entry
  // is registered at once, without a reader, so the open below finds the same view.
  restoreRemoteHistoryAhead(computer, sessionId)
  const ahead = findRemoteHistoryView(computer, sessionId)
  const { view, close } = open(sessionId)
  expect(view).toBe(ahead)
  await until(() => expect(view.getSnapshot()).toMatchObject({ ready: true, stale: true }))
  // Works only after mounting, which gives the entry its reader; before that a page request
  // throws.
  await view.refresh()
  expect(view.getSnapshot()).toMatchObject({ error: null, stale: false })
  // Restoring ahead and mounting both ask for the copy, yet the view's file may be read only once.
  expect(read.mock.calls.filter(([path]) => path.includes('/view-'))).toHaveLength(1)
  close()
  read.mockRestore()
})

test('a history that two parts of a screen show is written once', async () => {
  const sessionId = idOf('Walk through all beds')
  // Both calls get the same entry, now with two consumers, but each mount has its own subscription
  // and its own save timer.
  const [first, second] = [open(sessionId), open(sessionId)]
  await until(() => expect(first.view.getSnapshot().ready).toBe(true))
  const write = vi.spyOn(files, 'writeText')
  const writes = () => write.mock.calls.filter(([path]) => path.includes('/view-')).length
  await first.view.refresh()
  await first.view.refresh(true)
  await until(() => expect(writes()).toBeGreaterThan(0))
  await historyDisk().prepare()
  // Either close saves once more. The entry already notes the same members as kept, so the count
  // of writes stays at one.
  second.close()
  first.close()
  await historyDisk().prepare()
  expect(writes()).toBe(1)
  write.mockRestore()
})

test('histories of recent tasks are read ahead, each state once', async () => {
  remoteSessionStore.setDeviceSessions(computer, 'Computer', sessions)
  const read = vi.spyOn(host, 'readHistoryView')
  await prefetchRemoteHistories(computer, host, () => true)
  // Counts different sessions, not calls, since one session may take several pages.
  const count = new Set(read.mock.calls.map(([id]) => id)).size
  expect(count).toBeGreaterThan(1)
  expect(count).toBeLessThanOrEqual(5)
  const [id = ''] = read.mock.calls[0] ?? []
  read.mockClear()
  // Names a session that was just read and has not changed since, so the host must not be asked
  // again.
  await prefetchRemoteHistories(computer, host, () => true, [id])
  expect(read).not.toHaveBeenCalled()
  const { view, close } = open(id)
  await until(() => expect(view.getSnapshot().ready).toBe(true))
  // Opening is ready without the host, from what reading ahead has left.
  expect(read).not.toHaveBeenCalled()
  close()
})
