/*
 * Reduces each network notice to a status and, while connected, a connection type, and keeps both
 * in one shared store. `update` is the way in; a notice that changes neither value leaves the
 * store alone, so its listeners are not called for it.
 */
import { createStore } from '@/lib/store'
import type { NetworkNotice } from '@/platform/network/network-state-types'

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
  // A notice that names a type but leaves `isConnected` open proves neither state.
  return notice.isConnected === true ? 'available' : 'unknown'
}

function createLocalNetworkStore() {
  const store = createStore<LocalNetworkSnapshot>({ status: 'unknown' })
  return {
    /** Another object only when status or type changed: comparing it tells whether the network did. */
    getSnapshot: store.get,
    subscribe: store.subscribe,
    update(notice?: NetworkNotice): void {
      const status = statusOf(notice)
      const type = notice?.type
      // The type survives unreachable internet: a connected notice with `isInternetReachable`
      // false gives "unavailable" together with its type.
      const connectedType = notice?.isConnected && type && type !== 'UNKNOWN' && type !== 'NONE' ? type : undefined
      const known = store.get()
      if (status === known.status && connectedType === known.connectedType) return
      store.set(connectedType ? { status, connectedType } : { status })
    },
  }
}

export const localNetworkStore = createLocalNetworkStore()
