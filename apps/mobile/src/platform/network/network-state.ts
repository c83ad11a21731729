import { addNetworkStateListener, getNetworkStateAsync } from 'expo-network'
import type { NetworkStateSource } from './network-state-types'

export const networkState: NetworkStateSource = {
  read: getNetworkStateAsync,
  subscribe(listener) {
    const subscription = addNetworkStateListener(listener)
    return () => subscription.remove()
  },
}
