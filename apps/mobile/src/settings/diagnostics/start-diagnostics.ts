/*
 * Starts the recorder once: it prunes old files, restores the stored choice, and from then on
 * flushes at each change of app state and runs the health probes while recording is on.
 */
import { log } from '@/lib/log'
import { appState } from '@/platform/device/app-state'
import { pruneMobileDebugFiles } from './debug-files'
import { startHealthProbes } from './health-probes'
import { flushDiagnostics, hydrateDiagnostics, recording } from './local-diagnostics'

let isStarted = false

/** Records from now on whenever the user wants it, until the app ends. Later calls change nothing. */
export async function startLocalDiagnostics(): Promise<void> {
  if (isStarted) return
  // Set before the first await, so a second call meanwhile can't subscribe twice.
  isStarted = true
  const quietly = (work: Promise<void>) => void work.catch(() => undefined)
  quietly(pruneMobileDebugFiles())
  // The sink must be in place first, or 'app started' would not be recorded.
  await hydrateDiagnostics()
  log('info', 'lifecycle', 'app started', { appState: appState.get() })

  appState.subscribe(() => {
    const state = appState.get()
    if (state === 'active') quietly(pruneMobileDebugFiles())
    log('info', 'lifecycle', `app ${state}`)
    quietly(flushDiagnostics())
  })
  let stopProbes: (() => void) | null = null
  const follow = () => {
    if (recording.get()) stopProbes ??= startHealthProbes()
    else {
      stopProbes?.()
      stopProbes = null
    }
  }
  recording.subscribe(follow)
  follow()
}
