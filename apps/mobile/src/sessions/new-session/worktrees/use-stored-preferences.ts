import { useSyncExternalStore } from 'react'
import { remoteSessionStore as store } from '../../store/remote-session-store'

/** What a computer remembers about worktrees of new tasks, as far as the phone has heard. */
export function useStoredWorktreePreferences(deviceId: string, baseRepo: string) {
  const isEnabled = useSyncExternalStore(store.subscribe, () => store.getNewTamberWorktreePreference(deviceId).enabled)
  const sourceBranch = useSyncExternalStore(
    store.subscribe,
    () => store.getNewTamberWorktreeBranchPreference(deviceId, baseRepo)?.sourceBranch ?? null,
  )
  return { isEnabled, sourceBranch }
}
