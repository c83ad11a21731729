import { Listeners } from '@/lib/listeners'
import type { NetworkNotice } from '@/platform/network-state-types'

export type LocalNetworkStatus = 'available' | 'unavailable' | 'unknown'
export interface LocalNetworkSnapshot {
  readonly status: LocalNetworkStatus
  readonly connectedType?: string
}

function statusOf(notice: NetworkNotice | undefined): LocalNetworkStatus {
  if (!notice?.type || notice.type === 'UNKNOWN') return 'unknown'
  if (notice.type === 'NONE' || notice.isConnected === false || notice.isInternetReachable === false) {
    return 'unavailable'
  }
  return notice.isConnected === true ? 'available' : 'unknown'
}

function createLocalNetworkStore() {
  const listeners = new Listeners()
  let snapshot: LocalNetworkSnapshot = { status: 'unknown' }
  return {
    /** Another object only when status or type changed: comparing it tells whether the network did. */
    getSnapshot: () => snapshot,
    subscribe: (listener: () => void) => listeners.add(listener),
    update(notice?: NetworkNotice): void {
      const status = statusOf(notice)
      const type = notice?.type
      const connectedType = notice?.isConnected && type && type !== 'UNKNOWN' && type !== 'NONE' ? type : undefined
      if (status === snapshot.status && connectedType === snapshot.connectedType) return
      snapshot = connectedType ? { status, connectedType } : { status }
      listeners.emit()
    },
  }
}

export const localNetworkStore = createLocalNetworkStore()
