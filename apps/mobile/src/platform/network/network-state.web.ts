import type { NetworkNotice, NetworkStateSource } from './network-state-types'

const notice = (): NetworkNotice =>
  navigator.onLine
    ? { type: 'OTHER', isConnected: true, isInternetReachable: true }
    : { type: 'NONE', isConnected: false, isInternetReachable: false }

export const networkState: NetworkStateSource = {
  read: async () => notice(),
  subscribe(listener) {
    const tell = () => listener(notice())
    window.addEventListener('online', tell)
    window.addEventListener('offline', tell)
    return () => {
      window.removeEventListener('online', tell)
      window.removeEventListener('offline', tell)
    }
  },
}
