import { useEffect, useState } from 'react'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { createStore, type ReadableStore } from '@/lib/store'
import { remoteSessionStore as store } from '../../store/remote-session-store'

/** Signs come in bursts, such as at the end of a turn that begins the next. */
const SETTLE_MS = 150

/**
 * Keeps the queue of an open session in step: what another phone put there, and what the queue says of a failed turn, is
 * told by nothing but these signs. The store says whether such a read is due or under way.
 */
export function useQueueReads(
  sessionId: string,
  transport: MobileTamberTransport,
  canAsk: boolean,
): ReadableStore<boolean> {
  const [isReading] = useState(() => createStore(false))
  useEffect(() => {
    if (!canAsk) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let latest = 0
    const read = async (mine: number) => {
      try {
        const epoch = store.captureInputProjectionAuthorityEpoch(sessionId)
        store.setInputProjectionIfCurrent(sessionId, await transport.input.getProjection(sessionId), epoch)
      } catch {
        // Read again with the next sign, or by the next connection.
      }
      if (mine === latest) isReading.set(false)
    }
    const unsubscribe = store.onQueueNews(sessionId, () => {
      clearTimeout(timer)
      const mine = ++latest
      isReading.set(true)
      timer = setTimeout(() => void read(mine), SETTLE_MS)
    })
    return () => {
      unsubscribe()
      clearTimeout(timer)
      latest++
      isReading.set(false)
    }
  }, [sessionId, transport, canAsk, isReading])
  return isReading
}
