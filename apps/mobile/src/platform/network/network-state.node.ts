import type { NetworkStateSource } from './network-state-types'

export const networkState: NetworkStateSource = {
  read: async () => ({ type: 'WIFI', isConnected: true, isInternetReachable: true }),
  subscribe: () => () => {},
}
