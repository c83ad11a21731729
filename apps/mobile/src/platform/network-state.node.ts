import type { NetworkStateSource, NetworkStateValue } from './network-state-types'

let state: NetworkStateValue = { online: true, kind: 'wifi' }
const listeners = new Set<() => void>()

export const networkState: NetworkStateSource = {
  get: () => state,
  subscribe(listener) {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  },
}

/** Tests take the network away and give another. */
export function setNetworkState(next: NetworkStateValue): void {
  state = next
  for (const listener of [...listeners]) listener()
}
