/*
 * Plays the computer's side with canned answers and lets a task be left, then looks at the patches
 * that were sent. With the default answers each check agrees and the task is archived; a test
 * overrides one answer to make a single check refuse. The last test drives the coordinator alone,
 * without a store or a computer.
 */
import { beforeEach, expect, test } from 'vitest'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { archiveUndo, undoArchive } from '@/ui/archive-undo/archive-undo-notice'
import type { RemoteSession } from '../store/remote-session'
import { remoteSessionStore as store } from '../store/remote-session-store'
import { autoArchiveLeftTask } from './archive-left-task'
import { createWispCardTaskAutoArchive } from './task-auto-archive'

const now = '2026-03-01T10:00:00.000Z'
const session = {
  id: 's',
  title: 'Beds',
  status: 'active',
  pinnedAt: now,
  updatedAt: now,
  createdAt: now,
  source: null,
}

beforeEach(() => {
  store.clear()
  store.setDeviceSessions('desk', 'Desk', [session as never])
  // The notice is shared by all tests, so one left from an earlier test must not be taken for a
  // new one.
  archiveUndo.notice.set(null)
})

/**
 * The id is the JSON text of session and card, built the same way as in the code under test.
 */
const CARD = { collectionId: 'plugin-results', kind: 'card', id: JSON.stringify(['s', 'card']) }
/** What the computer says of the task, unless the test knows better. */
const ANSWERS: Record<string, unknown> = {
  'tamber:remote-resources:get': {
    ref: CARD,
    display: { title: 'Card' },
    blocks: [
      { id: 'a', primitive: 'plugin-card-actions', fallbackMarkdown: '', data: { taskArchive: { auto: true } } },
    ],
  },
  'tamber:schedule:list': [],
  'worktree:removal-preview': { hasWorktree: true, dirty: false },
}

/**
 * Leaves the task once and returns the list of patches. The list stays live: a patch sent later,
 * such as that of an undo, still appears in it.
 */
async function leave(more: Record<string, unknown> = {}) {
  const patches: unknown[] = []
  const invoke = (async (_device: string, channel: string, args: unknown[] = []) => {
    if (channel === 'local-db:sessions:patch-meta') return void patches.push(args[1])
    const answer = { ...ANSWERS, ...more }[channel]
    // An Error among the answers is thrown, which stands for a computer that refuses or is away.
    if (answer instanceof Error) throw answer
    return answer
  }) as DeviceInvoke
  const left = store.getSession('s') as RemoteSession
  await autoArchiveLeftTask({ session: left, deviceId: 'desk', invoke, cards: ['card'], owner: getMobileAuthOwner() })
  return patches
}

test('a task that nothing speaks against is archived, and comes back with its pin', async () => {
  const patches = await leave()
  expect(patches).toEqual([{ status: 'archived' }])
  const notice = archiveUndo.notice.get()
  if (notice) undoArchive(notice)
  // The undo sends its patch without handing back a promise, so the test lets the pending steps
  // run first.
  await new Promise((resolve) => setTimeout(resolve, 0))
  expect(patches[1]).toEqual({ status: 'active', pinnedAt: now })
})

test.each<[string, Record<string, unknown>]>([
  ['the card asks no more', { 'tamber:remote-resources:get': { blocks: [] } }],
  ['files would be lost', { 'worktree:removal-preview': { hasWorktree: true, dirty: true } }],
  ['the computer does not say', { 'worktree:removal-preview': new Error('away') }],
])('it stays when %s', async (_name, more) => {
  // Each case changes one answer only, so an empty list shows that this one doubt is enough.
  expect(await leave(more)).toEqual([])
})

// Enabling takes back an earlier sight of the result, so it has to be seen again. Noting 'first' a
// second time changes nothing, but 'second' is a new message: it withdraws the sight and cancels
// until the returned function is called.
test('whoever writes on, or saw no result, is not done with the task', () => {
  const coordinator = createWispCardTaskAutoArchive()
  coordinator.noteUserMessage('s', 'first')
  coordinator.setArmed('s', 'card', true)
  coordinator.markSeen('s')
  const leaveOnce = coordinator.enable('s')
  expect(coordinator.takeSeen('s')).toBe(false)
  coordinator.markSeen('s')
  coordinator.noteUserMessage('s', 'first')
  expect(coordinator.takeSeen('s')).toBe(true)
  coordinator.markSeen('s')
  coordinator.noteUserMessage('s', 'second')
  expect([coordinator.takeSeen('s'), coordinator.getState('s')]).toEqual([false, 'cancelled'])
  leaveOnce()
  expect(coordinator.getState('s')).toBe('inactive')
})
