import { appState } from '@/platform/device/app-state'
import type { AppStateSource } from '@/platform/device/app-state-types'
import { microphone } from '@/platform/sound/microphone'

/** Completes with true once the user has the app before them, with false when it is called off. */
export function waitForMobileVoiceAppActive(signal: AbortSignal, app: AppStateSource = appState): Promise<boolean> {
  return new Promise((resolve) => {
    const settle = (isActive: boolean) => {
      unsubscribe()
      signal.removeEventListener('abort', onAbort)
      resolve(isActive)
    }
    const check = () => {
      if (signal.aborted) settle(false)
      else if (app.get() === 'active') settle(true)
    }
    const onAbort = () => settle(false)
    const unsubscribe = app.subscribe(check)
    signal.addEventListener('abort', onAbort)
    check()
  })
}

/** Asks only when it must. Whoever leaves the app meanwhile has not asked for a recording any more. */
export async function resolveMobileVoiceRecordingPermission(
  signal: AbortSignal,
  source: Pick<typeof microphone, 'getPermission' | 'requestPermission'> = microphone,
  app: AppStateSource = appState,
): Promise<'granted' | 'denied' | 'cancelled'> {
  if (signal.aborted || app.get() !== 'active') return 'cancelled'
  let wasInterrupted = false
  const unsubscribe = app.subscribe(() => {
    if (app.get() === 'background') wasInterrupted = true
  })
  let { granted } = await source.getPermission().finally(unsubscribe)
  if (signal.aborted || wasInterrupted || app.get() !== 'active') return 'cancelled'
  if (granted) return 'granted'
  ;({ granted } = await source.requestPermission())
  if (signal.aborted) return 'cancelled'
  if (!granted) return 'denied'
  // The system's question may still cover the app.
  return (await waitForMobileVoiceAppActive(signal, app)) ? 'granted' : 'cancelled'
}
