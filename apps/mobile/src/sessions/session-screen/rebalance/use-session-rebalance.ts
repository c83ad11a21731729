/*
 * Keeps the rebalance data of an open session fetched ahead and gives the screen a callback to run
 * before a message goes out. One hook works out from session, connection, run state and preference
 * whether the session is idle. The other takes that flag and fetches at once, then on a timer, for
 * as long as it holds.
 */
import { useCallback, useEffect } from 'react'
import { useDeviceConnection, useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { every } from '@/lib/clock'
import { appState } from '@/platform/device/app-state'
import { useSessionRunning } from '../../store/use-session-store'
import type { SessionScreenState } from '../session-screen-context'
import {
  applyMobileSessionRebalancePreferencePatch,
  askMobileSessionRebalance,
  type GroupInvoke,
  offerMobileSessionRebalance,
  prefetchMobileSessionRebalance,
} from './session-rebalance'

const SESSION_REBALANCE_REFRESH_MS = 300_000

interface PrefetchInput {
  invoke: GroupInvoke
  hostDeviceId: string
  sessionId: string
  /** Nothing is at work: the next thing may be a message. */
  idle: boolean
}

export function useMobileSessionRebalancePrefetch({ invoke, hostDeviceId, sessionId, idle }: PrefetchInput): void {
  useEffect(() => {
    // Returning before `every` leaves no timer behind while a turn runs or an id is empty.
    if (!idle || !hostDeviceId || !sessionId) return
    const prefetch = () => {
      // Read anew at each tick: in the background a tick is skipped, but the timer goes on.
      if (appState.get() === 'active') void prefetchMobileSessionRebalance(invoke, hostDeviceId, sessionId)
    }
    prefetch()
    // The returned stop function is the effect's cleanup, so a change of session ends the old
    // timer first.
    return every(SESSION_REBALANCE_REFRESH_MS, prefetch)
  }, [invoke, hostDeviceId, sessionId, idle])
}

/** Before a message of the task goes out: another account of its group, when the present one runs low. */
export function useSessionRebalance({ place, session }: SessionScreenState): (clientId: string) => Promise<void> {
  const { deviceId: hostDeviceId, sessionId } = place
  const { invoke } = useDeviceLinkOperations()
  const isOnline = useDeviceConnection(hostDeviceId).status === 'online'
  const isRunning = useSessionRunning(sessionId)
  const wish = session?.providerGroupRebalanceEnabled
  // Another phone, or the computer itself, may have changed it.
  useEffect(() => {
    applyMobileSessionRebalancePreferencePatch(hostDeviceId, sessionId, { providerGroupRebalanceEnabled: wish })
  }, [hostDeviceId, sessionId, wish])
  // Only an explicit `false` turns this off; an undefined preference counts as consent.
  const idle = session !== null && isOnline && !isRunning && wish !== false
  useMobileSessionRebalancePrefetch({ invoke, hostDeviceId, sessionId, idle })
  return useCallback(
    (clientId) =>
      offerMobileSessionRebalance({ invoke, hostDeviceId, sessionId, clientId, ask: askMobileSessionRebalance }),
    [invoke, hostDeviceId, sessionId],
  )
}
