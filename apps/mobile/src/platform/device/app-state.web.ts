import type { AppStateSource } from './app-state-types'

let isEnding = false
window.addEventListener('pagehide', () => {
  isEnding = true
})
// Back from the browser's own cache.
window.addEventListener('pageshow', () => {
  isEnding = false
})

export const appState: AppStateSource = {
  get: () => (document.visibilityState === 'visible' ? 'active' : 'background'),
  subscribe(listener) {
    document.addEventListener('visibilitychange', listener)
    return () => document.removeEventListener('visibilitychange', listener)
  },
}

/** The page is being loaded anew or closed, and is hidden only for that. */
export const isAppEnding = (): boolean => isEnding
