/*
 * Decides which task count reaches the icon and writes it through the shared badge queue.
 * createTaskBadgeSync is the writer: requests that overlap become one further pass.
 * createServerTaskBadgeSync puts a version check before it: accept and refresh store the newest
 * snapshot and then call sync, which reads that snapshot only when its turn in the queue comes. So
 * a snapshot replaced while it waits is not written.
 */
import { readInteger } from '@/lib/read-record'
import { SingleFlight } from '@/lib/single-flight'
import { notifications } from '@/platform/notifications/notifications'
import { ChatNotificationsNative } from '../background/chat-notifications-native'
import { queueNotificationBadgeUpdate } from './badge-queue'
import { isOlderVersion, parseTaskBadgeSnapshot, type TaskBadgeSnapshot } from './task-badge-snapshot'

export interface TaskBadgeSync {
  /** `force` writes the count again, also when it is the one that was written last. */
  sync(force?: boolean): Promise<void>
  dispose(): void
}

/** Writes the count that `read` gives; requests that come meanwhile are one more pass. */
export function createTaskBadgeSync(
  read: () => number | null,
  isCurrent: () => boolean,
  write: (count: number) => Promise<void> = notifications.setBadgeCount,
): TaskBadgeSync {
  let isDisposed = false
  let isRunning = false
  let isAsked = false
  let written: number | null = null

  const pass = async () => {
    if (isDisposed || !isCurrent()) return
    const count = readInteger(read(), 0)
    if (count === null || count === written) return
    await write(count)
    // Noted only if no request came during the write: a forced one has set this to null, and
    // noting the count now would make the next pass skip it. A write that throws doesn't get here,
    // so its count stays unwritten.
    if (!isDisposed && !isAsked) written = count
  }
  return {
    async sync(force = false) {
      if (isDisposed) return
      if (force) written = null
      isAsked = true
      // The loop that is running sees isAsked and makes the further pass; this caller returns
      // without waiting for it.
      if (isRunning) return
      isRunning = true
      try {
        while (isAsked && !isDisposed) {
          isAsked = false
          await queueNotificationBadgeUpdate(pass)
        }
      } finally {
        isRunning = false
      }
    },
    dispose() {
      isDisposed = true
    },
  }
}

interface ServerSyncOptions {
  fetchSnapshot: () => Promise<TaskBadgeSnapshot | null>
  isCurrent: () => boolean
  accountId: string
  apply?: (snapshot: TaskBadgeSnapshot) => Promise<void>
}

/** Keeps the newest snapshot of the cloud, however late the others come. */
export function createServerTaskBadgeSync({ fetchSnapshot, isCurrent, accountId, apply }: ServerSyncOptions) {
  let isDisposed = false
  let newest: TaskBadgeSnapshot | null = null
  const refreshes = new SingleFlight<'refresh', void>()
  const isOn = () => !isDisposed && isCurrent()
  // An incomplete snapshot gives a count only where there is an apply, which receives the whole
  // snapshot and can see that it is incomplete.
  const badge = createTaskBadgeSync(
    () => (newest && (apply || newest.complete) ? newest.badgeCount : null),
    isOn,
    apply && ((async () => newest && apply(newest)) as (() => Promise<void>) | undefined),
  )
  const accept = async (snapshot: TaskBadgeSnapshot | null, force = false) => {
    if (!isOn() || !snapshot || !parseTaskBadgeSnapshot(snapshot, accountId)) return
    // Version 9 after version 10 ends here, while an equal version goes on.
    if (newest && isOlderVersion(snapshot.version, newest.version)) return
    // For an equal version the snapshot already held stays, but with an apply it is still applied
    // once more.
    if (snapshot.version !== newest?.version) newest = snapshot
    await badge.sync(force || apply !== undefined)
  }
  return {
    accept,
    async refresh() {
      if (isOn()) await refreshes.run('refresh', async () => accept(await fetchSnapshot(), true))
    },
    dispose() {
      isDisposed = true
      badge.dispose()
    },
  }
}

/** Whose badge the device may draw by itself; empty texts for nobody's. */
export const setTaskBadgeIdentity = (identity: string, accountId: string): Promise<void> =>
  queueNotificationBadgeUpdate(async () => ChatNotificationsNative?.setTaskBadgeIdentity?.(identity, accountId))

export async function applyTaskBadge(snapshot: TaskBadgeSnapshot): Promise<void> {
  if (ChatNotificationsNative?.applyTaskBadge) await ChatNotificationsNative.applyTaskBadge(JSON.stringify(snapshot))
  else if (snapshot.complete) await notifications.setBadgeCount(snapshot.badgeCount)
}
