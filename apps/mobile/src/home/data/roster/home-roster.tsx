/*
 * Gathers what the teammates strip shows in one store above the homes and hands it down through a
 * context. Each home reports whether it is visible, and the set of visible ones switches the
 * following on and off. From there the data runs one way: the roster names the computers to ask,
 * the list asks them, and the items go on to the cloud teammates. A home has to stand inside the
 * store provider, because the default registration does nothing.
 */
import { createContext, type ReactNode, useCallback, useContext, useEffect, useId, useMemo, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useDeviceConnection, useLatestDeviceLink } from '@/device-link/provider/device-link-context'
import { useStore } from '@/lib/use-store'
import { useRemoteResourceList } from '@/resources/lists/use-remote-resource-list'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { remoteResourceConnectionState } from '@/resources/remote-host-state'
import { useAnimationVisibility } from '@/ui/motion/looping-animation'
import { type HomeSyncState, homeSyncState, knownComputers } from '../sync/home-sync-state'
import { SeenTeammates } from './seen-teammates'
import { TEAMMATE_COLLECTION_ID, TeammateRoster } from './teammate-roster'
import { useBotGroupRoster } from './use-bot-group-roster'
import { useCloudTeammates } from './use-cloud-teammates'

type Roster = ReturnType<typeof useTeammateRoster>
type Groups = ReturnType<typeof useBotGroupRoster>
type Teammates = ReturnType<typeof useCloudTeammates> & Pick<ReturnType<typeof useRemoteResourceList>, 'remembered'>
const RosterContext = createContext<{ roster: Roster; groups: Groups; teammates: Teammates } | null>(null)
const RegistrationContext = createContext<(id: string, visible: boolean) => void>(() => {})

/** The teammates strip's knowledge, followed while at least one home is before the user. Every home begins with it. */
export function HomeRosterStoreProvider({ children }: { children: ReactNode }) {
  const [visibleHomes, setVisibleHomes] = useState<ReadonlySet<string>>(new Set())
  const register = useCallback((id: string, visible: boolean) => {
    setVisibleHomes((homes) => {
      // Handing back the same set lets React skip the update. The comparison covers both a
      // repeated yes and a no from a home that was not in the set.
      if (homes.has(id) === visible) return homes
      return new Set(visible ? [...homes, id] : [...homes].filter((other) => other !== id))
    })
  }, [])
  const enabled = visibleHomes.size > 0
  const roster = useTeammateRoster(enabled)
  const groups = useBotGroupRoster(roster.groupTargets, enabled)
  const { targets, compared } = roster
  const isFollowed = enabled && targets.length > 0
  const list = useRemoteResourceList(TEAMMATE_COLLECTION_ID, targets, isFollowed, compared)
  const { items, remembered, asked } = list
  // Each of them: the list may be through with the first computer when the last one is found.
  const haveComputersSpoken = roster.settled && targets.every(({ deviceId }) => asked.has(deviceId))
  // With no computers to ask, the test above is true as soon as the roster is settled, so an
  // account without any does not wait for an answer.
  const everywhere = useCloudTeammates(items, enabled, haveComputersSpoken)
  // Each new object renders all readers of the context, so one is made only when a part has
  // changed.
  const value = useMemo(
    () => ({ roster, groups, teammates: { ...everywhere, remembered } }),
    [roster, groups, everywhere, remembered],
  )
  return (
    <RegistrationContext.Provider value={register}>
      <RosterContext.Provider value={value}>{children}</RosterContext.Provider>
      <SeenTeammates teammates={items} />
    </RegistrationContext.Provider>
  )
}

/** Around each home, also one beside or over a conversation: says whether it is before the user. */
export function HomeRosterProvider({ children }: { children: ReactNode }) {
  const register = useContext(RegistrationContext)
  // Tells homes apart that are mounted at the same time; without it, one that is hidden would sign
  // off another that is still visible.
  const id = useId()
  const visible = useAnimationVisibility()
  useEffect(() => {
    register(id, visible)
    // Also runs when the home is unmounted, so a home that is gone does not keep the roster
    // active.
    return () => register(id, false)
  }, [register, id, visible])
  return children
}

/**
 * Null outside the store provider, so callers have to expect it.
 */
export const useHomeRoster = () => useContext(RosterContext)

/**
 * Builds one TeammateRoster for each sign-in, also when the same user signs in again, and connects
 * it to React: visibility activates it, changes to the connection or the computers make it ask
 * again, and its state comes back together with functions for the connection.
 */
export function useTeammateRoster(enabled: boolean) {
  const { user, accountGeneration } = useAuth()
  const link = useLatestDeviceLink()
  const { status, connectionEpoch } = useDeviceConnection()
  const computers = useStore(homeSyncState, accessOfComputers)
  const userId = user?.id ?? ''
  // biome-ignore lint/correctness/useExhaustiveDependencies: each sign-in has a roster of its own
  const roster = useMemo(
    () => new TeammateRoster({ link, devices: () => knownComputers(homeSyncState.get()), userId }),
    [userId, accountGeneration],
  )
  // What activate returns serves as the cleanup, so the activation ends when the last home is
  // hidden or another roster takes over.
  useEffect(() => (enabled ? roster.activate() : undefined), [roster, enabled])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these may have changed what the computers offer
  useEffect(() => void roster.request('changed'), [roster, status, connectionEpoch, computers])

  const state = useStore(roster.state)
  return useMemo(() => {
    /** Null while the phone itself is not connected. */
    const connectionState = ({ deviceId }: RemoteResourceTarget) => {
      // Asks for the link at the time of the call, so the answer is current even when the memoized
      // object is older than the last change of the connection.
      const { status: now, getPresenceAvailability } = link()
      return remoteResourceConnectionState(now, getPresenceAvailability(deviceId))
    }
    return {
      ...state,
      connectionState,
      // Only a plain true counts as online; the null of a phone without a connection does not.
      isOnline: (host: RemoteResourceTarget) => connectionState(host) === true,
      refresh: () => roster.request('visible'),
    }
  }, [state, link, roster])
}

/**
 * Puts the id and state of each computer into one text, because texts are compared by content: a
 * sync that changes neither gives an equal text and does not run the effect again. Adding,
 * removing or reordering computers changes it too.
 */
const accessOfComputers = (sync: HomeSyncState): string | undefined =>
  knownComputers(sync)
    ?.map(({ device, state }) => `${device.deviceId} ${state}`)
    .join('\n')
