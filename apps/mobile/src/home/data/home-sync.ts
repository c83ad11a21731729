/*
 * Fills the session store with the task lists of the user's other computers and publishes how that
 * is going. A refresh reads the directory, then asks each online computer on its own. Every
 * refresh takes a new run number, and an older one stops writing as soon as its number is no
 * longer the latest. HomeSync starts refreshes from effects, and refreshHome reaches the same
 * function from outside.
 */
import { useEffect, useRef } from 'react'
import type { SessionRecord } from 'tamber-shared/records'
import { useAuth } from '@/auth/auth-context'
import { type DeviceLinkContextValue, useDeviceLink } from '@/device-link/provider/device-link-context'
import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'

const SESSION_LIST_LIMIT = 200

export interface HomeDevice {
  deviceId: string
  name: string
  online: boolean
}

export interface HomeSyncState {
  /** Null until the directory has answered once. */
  devices: readonly HomeDevice[] | null
  /**
   * Only the latest run sets it back to false, so it stays true while one refresh replaces
   * another.
   */
  syncing: boolean
  failed: boolean
}

const state = createStore<HomeSyncState>({ devices: null, syncing: false, failed: false })
export const useHomeSyncState = (): HomeSyncState => useStore(state)

type Link = Pick<DeviceLinkContextValue, 'readDeviceList' | 'openLink' | 'subscribe' | 'invoke'>

async function syncDevice(link: Link, { deviceId, name }: HomeDevice, isCurrent: () => boolean): Promise<void> {
  await link.openLink(deviceId)
  await link.subscribe('home', deviceId, ['sessions'])
  // Must be taken before the list is asked for: any change between here and the answer makes the
  // epoch differ, and the rows are dropped.
  const epoch = remoteSessionStore.captureDeviceSessionListMutationEpoch(deviceId)
  const rows = await link.invoke<SessionRecord[]>(deviceId, 'local-db:sessions:list', [SESSION_LIST_LIMIT, 'active'])
  // A session that went away meanwhile must not come back with the older list.
  if (!isCurrent() || !remoteSessionStore.isDeviceSessionListMutationEpochCurrent(deviceId, epoch)) return
  remoteSessionStore.setDeviceSessions(deviceId, name, rows)
}

async function syncHome(link: Link, isCurrent: () => boolean): Promise<void> {
  state.set((current) => ({ ...current, syncing: true }))
  try {
    const { devices } = await link.readDeviceList()
    if (!isCurrent()) return
    // This computer itself and those without remote control are left out. Offline ones stay in the
    // list but are not asked for sessions.
    const computers = devices
      .filter((device) => !device.isSelf && device.remoteControlEnabled)
      .map(({ deviceId, name, online }) => ({ deviceId, name, online }))
    state.set((current) => ({ ...current, devices: computers }))
    // One computer that fails does not hold up the others: if one of three rejects, two lists are
    // stored and failed becomes true. A later run without a rejection sets it back.
    const results = await Promise.allSettled(
      computers.filter((device) => device.online).map((device) => syncDevice(link, device, isCurrent)),
    )
    if (isCurrent())
      state.set((current) => ({ ...current, failed: results.some((result) => result.status === 'rejected') }))
  } catch {
    // The directory could not be read; the computers known from before stay.
    if (isCurrent()) state.set((current) => ({ ...current, failed: true }))
  } finally {
    if (isCurrent()) state.set((current) => ({ ...current, syncing: false }))
  }
}

/**
 * Does nothing until HomeSync is mounted.
 */
let refreshNow = async (): Promise<void> => {}
/** Asks all computers again. */
export const refreshHome = (): Promise<void> => refreshNow()

/** Keeps the lists of all computers fresh: on each new connection, and whenever the set of computers changes. */
export function HomeSync(): null {
  const { accountGeneration } = useAuth()
  const link = useDeviceLink()
  const { status, connectionEpoch, rosterVersion, presenceVersion, readDeviceList, openLink, subscribe, invoke } = link
  const run = useRef(0)
  const refresh = useRef(async (): Promise<void> => {})
  // Replaced on each render, so that the effects and refreshNow call the latest link functions
  // without depending on them.
  refresh.current = async () => {
    run.current += 1
    const mine = run.current
    await syncHome({ readDeviceList, openLink, subscribe, invoke }, () => run.current === mine)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account has other computers
  useEffect(() => {
    // This effect has to stand before the one that refreshes: effects run in order, and a reset
    // afterwards would wipe the syncing flag of the run just begun.
    state.set({ devices: null, syncing: false, failed: false })
    return () => {
      // Makes a run still under way outdated, so that answers for the former account or after
      // unmounting are not written.
      run.current += 1
    }
  }, [accountGeneration])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these may have changed what the computers hold
  useEffect(() => {
    if (status === 'online') void refresh.current()
  }, [status, connectionEpoch, rosterVersion, presenceVersion, accountGeneration])
  useEffect(() => {
    refreshNow = () => refresh.current()
  }, [])
  return null
}
