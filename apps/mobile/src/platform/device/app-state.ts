import { AppState } from 'react-native'
import type { AppStateSource } from './app-state-types'

export const appState: AppStateSource = {
  get: () => (AppState.currentState === 'active' ? 'active' : 'background'),
  subscribe(listener) {
    const subscription = AppState.addEventListener('change', listener)
    return () => subscription.remove()
  },
}

/** Only a page in a browser goes to the background to end. */
export const isAppEnding = (): boolean => false
