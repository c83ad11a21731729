import { setBackgroundColorAsync } from 'expo-system-ui'

/** What lies behind the app shows while its window turns or makes room for the keyboard. */
export function matchSurroundings(_mode: 'light' | 'dark', background: string): void {
  setBackgroundColorAsync(background).catch(() => undefined)
}

/** The system reads texts in its own language. */
export function tellLanguage(_tag: string): void {}
