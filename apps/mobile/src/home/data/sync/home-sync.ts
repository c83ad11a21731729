import { useEffect } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import {
  useDeviceLinkState,
  useLatestDeviceLink,
  usePresenceListener,
} from '@/device-link/provider/device-link-context'
import { startBoundedStartupRead } from '@/device-link/remote-sync/startup-read'
import { createStore } from '@/lib/store'
import { appState } from '@/platform/device/app-state'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { followHostProjectOrders } from '../projects/host-project-orders'
import { type CachedHomeDevice, getCachedHomeListSnapshot, scheduleHomeListSnapshotPersist } from './home-list-snapshot'
import { homeSyncState, INITIAL_HOME_SYNC_STATE } from './home-sync-state'
import { HomeSyncer, type HomeSyncScope } from './home-syncer'

/** The tasks of the last run are in the store, if there are any. */
export const tasksRemembered = createStore(false)

let syncer: HomeSyncer | null = null
let scope: HomeSyncScope = { deviceId: null, status: 'active' }

/** Asks all computers again. */
export const refreshHome = async (): Promise<void> => syncer?.refresh()
/** Which tasks the home shows: those of one computer or all, active ones or the archive. */
export function setHomeSyncScope(next: HomeSyncScope): void {
  scope = next
  syncer?.setScope(next)
}
/** For whoever stored a computer's tasks: the home needs its own again unless they were chosen as it does. */
export const readHomeDeviceAgain = async (deviceId: string, storedAs: HomeSyncScope['status']): Promise<void> =>
  storedAs === scope.status ? undefined : syncer?.readAgain(deviceId)

/** Shows the tasks of the last run at once and keeps the lists of all computers fresh from then on. */
export function HomeSync(): null {
  const { accountGeneration, user, deviceId } = useAuth()
  const link = useLatestDeviceLink()
  const news = useDeviceLinkState(({ status, connectionEpoch, rosterVersion }) => ({
    ...{ status, connectionEpoch, rosterVersion },
  }))
  const userId = user?.id ?? ''

  // biome-ignore lint/correctness/useExhaustiveDependencies: each sign-in begins with an empty store
  useEffect(() => showLastHome(userId), [userId, accountGeneration])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account has other computers
  useEffect(() => {
    homeSyncState.set(INITIAL_HOME_SYNC_STATE)
    const mine = new HomeSyncer({
      link: {
        readDeviceList: (options) => link().readDeviceList(options),
        openLink: (computer) => link().openLink(computer),
        subscribe: (...topic) => link().subscribe(...topic),
        unsubscribe: (...topic) => link().unsubscribe(...topic),
        invoke: (...call) => link().invoke(...call),
      },
      store: remoteSessionStore,
      state: homeSyncState,
      userId,
      ownDeviceId: deviceId ?? '',
      isSignedIn: () => getMobileAuthOwner().accountId === userId,
    })
    mine.setScope(scope)
    syncer = mine
    const stopFollowing = followHostProjectOrders()
    return () => {
      stopFollowing()
      mine.dispose()
      if (syncer === mine) syncer = null
    }
  }, [accountGeneration, userId, deviceId])

  // biome-ignore lint/correctness/useExhaustiveDependencies: each new connection, account or set of computers calls for it
  useEffect(() => {
    if (news.status === 'online') void syncer?.reconnected()
  }, [news, accountGeneration, userId])
  usePresenceListener((presence) => syncer?.notePresence(presence))
  useEffect(refreshAfterAbsence, [])
  return null
}

/** From its cache, before any network. */
function showLastHome(userId: string): (() => void) | undefined {
  if (!userId) return undefined
  let isShown = true
  const owner = getMobileAuthOwner()
  const show = (devices: readonly CachedHomeDevice[]) => {
    if (!isShown) return
    const known = isMobileAuthOwnerCurrent(owner) ? devices : []
    remoteSessionStore.batch(() => {
      for (const { deviceId, deviceName, sessions } of known) {
        remoteSessionStore.hydrateDeviceSessionsIfEmpty(deviceId, deviceName, sessions)
      }
    })
    tasksRemembered.set(true)
  }
  const { initial, completion } = startBoundedStartupRead(getCachedHomeListSnapshot(userId), [])
  void initial.then(({ timedOut, value }) => {
    show(value)
    if (timedOut) void completion.then((late) => show(late.value))
  })
  const stopKeeping = appState.subscribe(() => {
    // What changed since the last sync would be missing at the next start.
    if (appState.get() === 'background') scheduleHomeListSnapshotPersist(userId, remoteSessionStore.getSessions, 0)
  })
  return () => {
    isShown = false
    tasksRemembered.set(false)
    stopKeeping()
  }
}

function refreshAfterAbsence(): () => void {
  let leftAt: number | null = null
  return appState.subscribe(() => {
    if (appState.get() === 'background') {
      leftAt ??= Date.now()
      return
    }
    if (leftAt !== null) void syncer?.returnFrom(leftAt)
    leftAt = null
  })
}
