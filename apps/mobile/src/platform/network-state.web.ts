import type { NetworkStateSource } from './network-state-types'

export const networkState: NetworkStateSource = {
  get: () => (navigator.onLine ? { online: true, kind: 'other' } : { online: false, kind: 'none' }),
  subscribe(listener) {
    window.addEventListener('online', listener)
    window.addEventListener('offline', listener)
    return () => {
      window.removeEventListener('online', listener)
      window.removeEventListener('offline', listener)
    }
  },
}
