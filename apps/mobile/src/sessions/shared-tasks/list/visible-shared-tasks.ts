/*
 * Decides which shared tasks can be shown and gives up membership in those that can't. A task is
 * first turned into the device id that reaches it, then its session record is taken from the store
 * or asked of that computer, and filterZephynMakeSharedTasks judges it by its source.
 * syncSharedTasks uses the filter for owned tasks and the smaller helpers directly for joined
 * ones.
 */
import { HOST } from 'tamber-shared/channels'
import type { SessionRecord } from 'tamber-shared/records'
import { markDeviceAccessRevoked } from '@/device-link/provider/access-revocation'
import type { DeviceLinkOperations } from '@/device-link/provider/device-link-types'
import type { SharedTaskApi, SharedTaskListEntry } from '@/invitations/shared-task-api'
import { sharedTaskHostPeer } from '@/labels/computers/scoped-peers'
import { log } from '@/lib/log'
import { remoteSessionStore } from '../../store/remote-session-store'
import { forgetSharedTaskPeer } from '../forget-shared-task'
import { filterZephynMakeSharedTasks } from './shared-make-tasks'

export type SharedTaskLink = Pick<DeviceLinkOperations, 'openLink' | 'closeLink' | 'invoke'>
/** A task with the kind of its session, as its computer reports it. */
export type VisibleSharedTask = SharedTaskListEntry & { readonly source: string | null }

type TaskPlace = Pick<SharedTaskListEntry, 'sharedTaskId' | 'hostDeviceId' | 'ownerAccountId'>

/** Where the phone reaches the task: the user's own computer, or the narrow way to somebody else's. */
export const sharedTaskDeviceIdFor = (task: TaskPlace, accountId: string): string =>
  task.ownerAccountId === accountId ? task.hostDeviceId : sharedTaskHostPeer(task.sharedTaskId, task.hostDeviceId)

/**
 * Opens no link itself: for a joined task, the caller has to await openLink first.
 */
export const readSharedTaskSession = ({ invoke }: SharedTaskLink, deviceId: string, sessionId: string) =>
  invoke<SessionRecord>(deviceId, HOST.getSession.channel, [sessionId])

interface FilterOptions {
  accountId: string
  link: SharedTaskLink
  isCurrent: () => boolean
  leave: SharedTaskApi['leave']
}

/** Leaves out what this edition of the app can't show; as a guest the user takes no part in that any longer. */
export function filterVisibleSharedTasks(
  tasks: readonly SharedTaskListEntry[],
  { accountId, link, isCurrent, leave }: FilterOptions,
): Promise<VisibleSharedTask[]> {
  const isOwn = (task: SharedTaskListEntry) => task.ownerAccountId === accountId
  const deviceIdOf = (task: SharedTaskListEntry) => sharedTaskDeviceIdFor(task, accountId)
  return filterZephynMakeSharedTasks(tasks, {
    isCurrent,
    knownSession: (task) => sessionAt(deviceIdOf(task), task.sessionId),
    async readSession(task) {
      const deviceId = deviceIdOf(task)
      if (!isOwn(task)) await link.openLink(deviceId)
      // The account may have changed while the link opened. The filter turns this error into "no
      // record" and then drops the task, so it doesn't reach the user.
      if (!isCurrent()) throw new Error('The account has changed')
      return readSharedTaskSession(link, deviceId, task.sessionId)
    },
    // An own task is merely left out of the result; only a guest's membership is given up.
    onHiddenTask: async (task) => (isOwn(task) ? undefined : leaveHiddenSharedTask(task, { link, leave, isCurrent })),
    onHiddenTaskError: (_task, error) =>
      log('warn', 'device-link', 'Hidden shared task membership cleanup failed; will retry on refresh', { error }),
  })
}

/**
 * The session id alone is not enough: a record held under another device id counts as not found,
 * so the caller reads it from the right computer.
 */
export function sessionAt(deviceId: string, sessionId: string) {
  const session = remoteSessionStore.getSession(sessionId)
  return session?.deviceLinkDeviceId === deviceId ? session : null
}

/**
 * Meant for joined tasks only, as the peer is always built as the narrow one.
 */
export async function leaveHiddenSharedTask(
  task: TaskPlace,
  { link, leave, isCurrent }: Pick<FilterOptions, 'link' | 'leave' | 'isCurrent'>,
): Promise<void> {
  if (!isCurrent()) return
  // The service comes first. If it refuses, the error goes to the caller and nothing local is
  // touched, so a later reading can try again.
  await leave(task.sharedTaskId)
  if (!isCurrent()) return
  const peer = sharedTaskHostPeer(task.sharedTaskId, task.hostDeviceId)
  markDeviceAccessRevoked(peer)
  forgetSharedTaskPeer(peer, link)
}
