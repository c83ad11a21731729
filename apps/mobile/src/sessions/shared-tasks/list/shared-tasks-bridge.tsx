/*
 * Runs the polling of the shared task list for the signed-in account and draws nothing. The effect
 * ties three parts together: the poller decides when to read, syncSharedTasks does the reading,
 * and ownedSharedTasks receives the user's own tasks. Membership notices and app state changes are
 * fed to the poller as triggers.
 */
import { useEffect } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceLinkOperations, useDeviceLinkState } from '@/device-link/provider/device-link-context'
import { appState } from '@/platform/device/app-state'
import { deepValueEqual } from '../../store/record-equality'
import { onSharedTaskMembershipChanged } from '../membership-notice'
import { useSharedTaskApi } from '../use-shared-task-api'
import { ownedSharedTasks } from './owned-shared-tasks'
import { startSharedTaskListPoller } from './shared-task-list-poller'
import { syncSharedTasks } from './sync-shared-tasks'

/** Keeps what the user shares and has joined as the service lists it, while the connection that carries it stands. */
export function SharedTasksBridge() {
  const { isAuthenticated, accountGeneration } = useAuth()
  const link = useDeviceLinkOperations()
  const api = useSharedTaskApi()
  // A separate shared task connection, if there is one, decides alone: when it isn't online, an
  // online main status doesn't help.
  const canRead = useDeviceLinkState(
    ({ status, sharedTaskConnection, sharedTaskAvailable }) =>
      (sharedTaskConnection?.status ?? status) === 'online' && sharedTaskAvailable === true,
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account begins anew
  useEffect(() => {
    if (!isAuthenticated || !canRead) return
    const owner = getMobileAuthOwner()
    let isDisposed = false
    // Turns false on cleanup as well as on an account switch, so a reading still under way stops
    // at its next check.
    const isCurrent = () => !isDisposed && isMobileAuthOwnerCurrent(owner)
    // An equal list from the same owner keeps the old object, so readers of the store see no new
    // value after an uneventful poll.
    const onOwned: Parameters<typeof syncSharedTasks>[0]['onOwned'] = (tasks) =>
      ownedSharedTasks.set((known) =>
        known?.owner === owner && deepValueEqual(known.tasks, tasks) ? known : { owner, tasks },
      )
    const poller = startSharedTaskListPoller({
      poll: () => syncSharedTasks({ accountId: owner.accountId, api, link, isCurrent, onOwned }),
      isVisible: () => appState.get() === 'active',
    })
    const stopListening = [onSharedTaskMembershipChanged(poller.refresh), appState.subscribe(poller.visibilityChanged)]
    return () => {
      isDisposed = true
      poller.dispose()
      for (const stop of stopListening) stop()
    }
  }, [isAuthenticated, canRead, accountGeneration, api, link])
  return null
}
