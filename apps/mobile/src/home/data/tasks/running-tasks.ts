/*
 * Tells whether at least one visible session is at work, either by the store's running state or by
 * the phase of its live activity, and follows the store's home status through the gated snapshot.
 */
import { isWorking } from '@/sessions/store/activity/live-activities'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import { useGatedStoreSnapshot } from '@/sessions/store/subscription-gate'

const isAtWork = (sessionId: string) => {
  const activity = store.getSessionLiveActivity(sessionId)
  return store.isSessionRunning(sessionId) || (activity !== null && isWorking(activity.phase))
}

/** An agent works on one of the user's computers. */
export const useHasRunningTasks = (): boolean =>
  useGatedStoreSnapshot(
    () => store.getVisibleSessions().some(({ id }) => isAtWork(id)),
    'running-tasks',
    store.subscribeHomeStatus,
  )
