import type { AppStateSource, AppStateValue } from './app-state-types'

let state: AppStateValue = 'active'
const listeners = new Set<() => void>()

export const appState: AppStateSource = {
  get: () => state,
  subscribe(listener) {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  },
}

/** Only a page in a browser goes to the background to end. */
export const isAppEnding = (): boolean => false

/** Tests move the app to the background and back. */
export function setAppState(next: AppStateValue): void {
  state = next
  for (const listener of [...listeners]) listener()
}
