import { addNetworkStateListener, getNetworkStateAsync, type NetworkState, NetworkStateType } from 'expo-network'
import type { NetworkStateSource, NetworkStateValue } from './network-state-types'

let state: NetworkStateValue = { online: true, kind: 'other' }
const listeners = new Set<() => void>()
let watching = false

function kindOf(type: NetworkState['type']): NetworkStateValue['kind'] {
  if (type === NetworkStateType.WIFI) return 'wifi'
  if (type === NetworkStateType.CELLULAR) return 'cellular'
  return type === NetworkStateType.NONE ? 'none' : 'other'
}

function note(next: NetworkState): void {
  const online = next.isConnected !== false && next.type !== NetworkStateType.NONE
  const value = { online, kind: online ? kindOf(next.type) : 'none' } as const
  if (value.online === state.online && value.kind === state.kind) return
  state = value
  for (const listener of [...listeners]) listener()
}

function watch(): void {
  if (watching) return
  watching = true
  addNetworkStateListener(note)
  getNetworkStateAsync().then(note, () => undefined)
}

export const networkState: NetworkStateSource = {
  get() {
    watch()
    return state
  },
  subscribe(listener) {
    watch()
    listeners.add(listener)
    return () => void listeners.delete(listener)
  },
}
