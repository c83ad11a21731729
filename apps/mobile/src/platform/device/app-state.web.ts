import type { AppStateSource } from './app-state-types'

export const appState: AppStateSource = {
  get: () => (document.visibilityState === 'visible' ? 'active' : 'background'),
  subscribe(listener) {
    document.addEventListener('visibilitychange', listener)
    return () => document.removeEventListener('visibilitychange', listener)
  },
}
