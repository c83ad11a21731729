/*
 * Listens for prefetch requests of the session store, gathers them by device and starts one
 * prefetch per device when its timer ends. The effect belongs to one account generation: when that
 * changes, the subscription and the waiting timers go, and a new effect begins with an empty map.
 */
import { useEffect, useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { createMobileTamberTransport } from '@/device-link/provider/host-transport'
import { systemClock, type Timer } from '@/lib/clock'
import { remoteSessionStore } from '../../store/remote-session-store'
import { prefetchRemoteHistories } from './history-prefetch'
import { type HistoryPrefetchRequest, mergeHistoryPrefetchRequest } from './history-prefetch-selection'

/** A burst of changes costs one read. */
const GATHER_MS = 1_500

/** Reads histories ahead when the session lists say that something happened. Draws nothing. */
export function RemoteHistoryPrefetchBridge() {
  const { invoke } = useDeviceLink()
  const { accountGeneration } = useAuth()
  // The timers read this ref when they fire, so they use the newest invoke without it being a
  // dependency, which would restart the effect and drop what was gathered.
  const latest = useRef({ invoke, accountGeneration })
  latest.current = { invoke, accountGeneration }

  useEffect(() => {
    const gathered = new Map<string, { timer: Timer; request: HistoryPrefetchRequest }>()
    const isCurrent = () => latest.current.accountGeneration === accountGeneration
    const start = (deviceId: string) => {
      const request = gathered.get(deviceId)?.request
      // Removed before the read starts, so a request that comes during it opens a new gathering.
      gathered.delete(deviceId)
      if (!request || !isCurrent()) return
      const transport = createMobileTamberTransport({ deviceId, invoke: latest.current.invoke, isCurrent })
      void prefetchRemoteHistories(deviceId, transport, isCurrent, request.targets, request.recent)
    }
    const unsubscribe = remoteSessionStore.onSessionHistoryPrefetchRequested((deviceId, sessionId) => {
      const known = gathered.get(deviceId)
      const request = mergeHistoryPrefetchRequest(known?.request, sessionId === undefined ? undefined : [sessionId])
      // The first timer stays: requests at 0, 1,000 and 1,400 ms are read together at 1,500 ms,
      // and steady changes cannot put the read off.
      const timer = known?.timer ?? systemClock.setTimeout(() => start(deviceId), GATHER_MS)
      gathered.set(deviceId, { timer, request })
    })
    return () => {
      unsubscribe()
      for (const { timer } of gathered.values()) systemClock.clearTimeout(timer)
    }
  }, [accountGeneration])
  return null
}
