import { appState } from '@/platform/device/app-state'

/** Begins with the app before the user, ends with it behind, and so on until the returned function is called. */
export function whileInForeground(begin: () => () => void): () => void {
  let end: (() => void) | null = null
  const stop = () => {
    end?.()
    end = null
  }
  const follow = () => {
    if (appState.get() === 'active') end ??= begin()
    else stop()
  }
  follow()
  const unsubscribe = appState.subscribe(follow)
  return () => {
    unsubscribe()
    stop()
  }
}
