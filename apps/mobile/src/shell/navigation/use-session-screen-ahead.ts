import { useEffect } from 'react'
import { historyDisk } from '@/sessions/history-view/disk/history-disk-authority'

/** What the home screen itself still reads after it appeared comes first. */
const HOME_FIRST_MS = 1_000

/** Readies what the first task would wait for while the home screen rests: its screen's code and the index of copies. */
export function useSessionScreenAhead(isHomeShown: boolean): void {
  useEffect(() => {
    // Not every browser tells when it rests.
    if (!isHomeShown || typeof requestIdleCallback === 'undefined') return
    const load = () => {
      void import('../../../app/sessions/[sessionId]').catch(() => undefined)
      void historyDisk()
        .prepare()
        .catch(() => undefined)
    }
    const timer = setTimeout(() => requestIdleCallback(load), HOME_FIRST_MS)
    return () => clearTimeout(timer)
  }, [isHomeShown])
}
