/*
 * Reads the task lists of one computer into the session store and reports how that read went. A
 * read opens the link, subscribes to session events and then fetches the lists for the filter in
 * use. It starts when the computer is online, and again after a new connection or when another
 * kind of list is wanted. Since the filter, the account or the screen can change while a read is
 * under way, its outcome counts just as long as `isCurrent` holds.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { SESSIONS_TOPIC } from 'tamber-shared/event-topics'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceConnection, useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { useRemoteSyncTask } from '@/device-link/remote-sync/sync-runner'
import { formatRemoteError } from '@/lib/remote-error'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import type { HomeStatusFilter } from '../../data/list/home-presentation'
import { readDeviceLists } from '../../data/sync/device-lists'
import { readHomeDeviceAgain } from '../../data/sync/home-sync'
import type { RemoteSessionStatusFilter } from '../../data/tasks/session-sections'

/** What the computer is asked for; waiting and automated tasks are picked out on the phone. */
export const remoteListStatusFilter = (filter: RemoteSessionStatusFilter): HomeStatusFilter => {
  // Filters that both map to `all` share one read, so switching between them asks the computer for
  // nothing new.
  if (filter === 'archived' || filter === 'active') return filter
  return 'all'
}

export interface DeviceTasksState {
  loading: boolean
  error: string | null
  lastSyncedAt: number | null
  /** The kind of list that was read last. */
  syncedAs: HomeStatusFilter | null
}

/** Keeps the tasks of one computer fresh, of the kind that is looked at. */
export function useDeviceTasks(deviceId: string, deviceName: string, filter: RemoteSessionStatusFilter) {
  const link = useDeviceLinkOperations()
  const { subscribe, unsubscribe } = link
  const { status, connectionEpoch } = useDeviceConnection(deviceId)
  const wanted = remoteListStatusFilter(filter)
  // A read outlives the render that began it. Through this ref it sees the present filter and link
  // after each await, not those of its own render.
  const latest = useRef({ link, wanted, isOpen: true })
  latest.current = { ...latest.current, link, wanted }
  // The account is taken once, at the first render, so a read that ends after another account
  // signed in is discarded.
  const [owner] = useState(getMobileAuthOwner)
  const [state, setState] = useState<DeviceTasksState>({
    ...{ loading: false, error: null, lastSyncedAt: null, syncedAs: null },
  })
  const change = useCallback((more: Partial<DeviceTasksState>) => setState((before) => ({ ...before, ...more })), [])

  const refresh = useRemoteSyncTask(async () => {
    const readAs = latest.current.wanted
    const isCurrent = () => latest.current.isOpen && latest.current.wanted === readAs && isMobileAuthOwnerCurrent(owner)
    if (!deviceId || !isCurrent()) return
    change({ loading: true, error: null })
    try {
      // Opening and subscribing belong to one attempt, so a retry goes through both again, in this
      // order.
      await withTransientRemoteRetry(async () => {
        await latest.current.link.openLink(deviceId)
        await subscribe(`device:${deviceId}`, deviceId, [SESSIONS_TOPIC])
      })
      const outcome = await readDeviceLists({
        ...{ link: latest.current.link, store, deviceId, deviceName, status: readAs, isCurrent },
      })
      // A superseded read is not stamped as synced, since its lists are not the ones that count.
      if (!isCurrent() || outcome === 'superseded') return
      if (outcome === 'outdated') void refresh()
      else change({ lastSyncedAt: Date.now(), syncedAs: readAs })
    } catch (error) {
      if (isCurrent()) change({ error: formatRemoteError(error) })
    } finally {
      // If the filter changed meanwhile, the loading sign belongs to the newer read, and this one
      // must not take it away.
      if (isCurrent()) change({ loading: false })
    }
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: another kind of list, or what a lost connection may have missed
  useEffect(() => {
    if (status === 'online') void refresh()
  }, [refresh, status, connectionEpoch, wanted])
  useEffect(() => {
    // The ref survives when the effect runs again for another computer, so the flag that the
    // cleanup lowered has to be raised again.
    latest.current.isOpen = true
    return () => {
      latest.current.isOpen = false
      void unsubscribe(`device:${deviceId}`, deviceId, [SESSIONS_TOPIC]).catch(() => undefined)
      // With the page gone, home reads this computer once more, with the kind of list that was
      // wanted last.
      void readHomeDeviceAgain(deviceId, latest.current.wanted)
    }
  }, [deviceId, unsubscribe])
  // Going from `active` to `archived` makes this false at once, until an archived read has ended.
  // The time of the last sync stays as it was.
  return { ...state, hasSynced: state.syncedAs === wanted, refresh }
}
