import type { SharedTaskApi, SharedTaskList, SharedTaskListEntry } from '@/invitations/shared-task-api'
import { isSharedTaskPeer, parseSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { isZephynMakeSource, ZEPHYN_MAKE_ENABLED } from '@/labels/tasks/make-feature'
import { remoteSessionStore } from '../../store/remote-session-store'
import { forgetSharedTaskPeer } from '../forget-shared-task'
import {
  filterVisibleSharedTasks,
  leaveHiddenSharedTask,
  readSharedTaskSession,
  type SharedTaskLink,
  sessionAt,
  sharedTaskDeviceIdFor,
  type VisibleSharedTask,
} from './visible-shared-tasks'

export interface SharedTaskSync {
  accountId: string
  api: Pick<SharedTaskApi, 'list' | 'leave'>
  link: SharedTaskLink
  isCurrent: () => boolean
  /** What the user shares of their own. */
  onOwned: (tasks: readonly VisibleSharedTask[]) => void
}

/**
 * One reading of the list. Joined tasks become sessions of their own narrow computer, so that home and session screen
 * treat them like any other. Resolves to the number of tasks, or null when the account changed on the way.
 */
export async function syncSharedTasks(sync: SharedTaskSync): Promise<number | null> {
  const { accountId, api, isCurrent } = sync
  if (!isCurrent()) return null
  const list = await api.list()
  if (!isCurrent()) return null
  const { leave } = api
  const isOwn = (task: SharedTaskListEntry) => task.ownerAccountId === accountId
  const owned = await filterVisibleSharedTasks(list.filter(isOwn), { ...sync, leave })
  if (!isCurrent()) return null
  sync.onOwned(owned)

  const joined = list.filter((task) => !isOwn(task))
  forgetEndedTasks(list, joined, sync)
  for (const task of joined) {
    if (!isCurrent()) return null
    // A computer that is away costs its own task nothing but this reading.
    await showJoinedTask(task, sync).catch(() => undefined)
  }
  return isCurrent() ? list.length : null
}

/** Only what the service says is gone is gone: a list with gaps, or one that names a task as uncertain, ends nothing. */
function forgetEndedTasks(
  list: SharedTaskList,
  joined: readonly SharedTaskListEntry[],
  { link }: SharedTaskSync,
): void {
  if (list.authorityIncomplete) return
  const kept = new Set([...joined.map(({ sharedTaskId }) => sharedTaskId), ...(list.unavailableSharedTaskIds ?? [])])
  const held = new Set(remoteSessionStore.getSessions().map(({ deviceLinkDeviceId }) => deviceLinkDeviceId))
  for (const peer of held) {
    if (!peer || !isSharedTaskPeer(peer) || kept.has(parseSharedTaskPeer(peer)?.sharedTaskId ?? '')) continue
    forgetSharedTaskPeer(peer, link)
  }
}

async function showJoinedTask(task: SharedTaskListEntry, { accountId, api, link, isCurrent }: SharedTaskSync) {
  const peer = sharedTaskDeviceIdFor(task, accountId)
  const isHidden = (source: unknown) => !ZEPHYN_MAKE_ENABLED && isZephynMakeSource(source as string | null)
  const hide = () => leaveHiddenSharedTask(task, { link, isCurrent, leave: api.leave })
  if (isHidden(sessionAt(peer, task.sessionId)?.source)) return hide()
  await link.openLink(peer)
  if (!isCurrent()) return
  const session = await readSharedTaskSession(link, peer, task.sessionId)
  if (!isCurrent() || session?.id !== task.sessionId) return
  if (isHidden(session.source)) return hide()
  remoteSessionStore.setDeviceSessions(peer, task.title, [session])
}
