/*
 * Keeps the conversations opened last in one module-wide list and tells subscribers whenever it is
 * replaced. Opening one drops an older entry with the same key, appends the new entry and
 * publishes the result. A change of the auth owner publishes an empty list.
 */
import { subscribeMobileAuthOwner } from '@/auth/auth-owner'
import { Listeners } from '@/lib/listeners'
import { recentTaskKey } from '@/ui/navigation/recent-task-key'

export const MAX_RECENT_TASKS = 5

interface RecentTaskParams {
  deviceId: string
  deviceName: string
  sessionId: string
}
export interface RecentTask {
  pathname: '/sessions/[sessionId]'
  params: RecentTaskParams
}

/** Replaced, never changed, so that readers can compare by identity. Oldest first. */
let recent: readonly RecentTask[] = []
const listeners = new Listeners()

function publish(next: readonly RecentTask[]): void {
  recent = next
  listeners.emit()
}
subscribeMobileAuthOwner(() => publish([]))

export const getRecentTasks = (): readonly RecentTask[] => recent
export const subscribeRecentTasks = (listener: () => void): (() => void) => listeners.add(listener)

/** The conversations that were opened last stay ready behind the one in front. */
export function rememberRecentTask({ params }: { params: RecentTaskParams }): void {
  const { deviceId, deviceName, sessionId } = params
  if (!deviceId || !sessionId) return
  const key = recentTaskKey(params)
  const newest = recent.at(-1)?.params
  // Opening the newest one again publishes nothing, unless its computer goes by another name now.
  if (recentTaskKey(newest) === key && newest?.deviceName === deviceName) return
  const others = recent.filter((task) => recentTaskKey(task.params) !== key)
  const task: RecentTask = { pathname: '/sessions/[sessionId]', params: { deviceId, deviceName, sessionId } }
  // Cut from the end, so a sixth conversation pushes the oldest out.
  publish([...others, task].slice(-MAX_RECENT_TASKS))
}
