/*
 * Runs the address lookup on mount and again on request, and gives the screen its state. A run
 * starts only while the status is 'pending' and `running` is false. `retry` and `resetToDev` go
 * back to 'pending' and raise `attempt`, which sets the effect off again.
 */
import { useEffect, useRef, useState } from 'react'
import { setDevServerEnvironment } from '@/auth/endpoints/dev-server-environment'
import { useIsShown } from '@/lib/use-is-shown'
import { resolveStartupEndpoints } from './endpoint-resolution'

interface GateState {
  status: 'pending' | 'ready' | 'error'
  reason: string | null
  canResetToDev: boolean
}

export interface StartupEndpointGate extends GateState {
  resetToDev(): void
  retry(): void
}

const PENDING: GateState = { status: 'pending', reason: null, canResetToDev: false }

/** Holds everything that talks to the cloud back until the service addresses are known. */
export function useStartupEndpointGate(): StartupEndpointGate {
  const [state, setState] = useState(PENDING)
  const [attempt, setAttempt] = useState(0)
  // A ref, so that the effect and `resetToDev` see a change at once, without a render between.
  const running = useRef(false)
  const isShown = useIsShown()

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt runs once more
  useEffect(() => {
    if (state.status !== 'pending' || running.current) return
    running.current = true
    void resolveStartupEndpoints().then((result) => {
      running.current = false
      // The answer may come after the screen has gone; then no state is set.
      if (!isShown()) return
      setState(
        result.ok
          ? { status: 'ready', reason: null, canResetToDev: false }
          : { status: 'error', reason: result.reason, canResetToDev: result.canResetToDev },
      )
    })
  }, [state.status, attempt])

  const start = () => {
    setState(PENDING)
    setAttempt((count) => count + 1)
  }
  const resetToDev = async () => {
    if (running.current) return
    // Taken before the state turns pending: that change wakes the effect, which must not look up
    // addresses until the new environment is stored. Raising `attempt` afterwards starts the
    // lookup.
    running.current = true
    setState(PENDING)
    try {
      await setDevServerEnvironment('dev')
      running.current = false
      setAttempt((count) => count + 1)
    } catch {
      running.current = false
      setState({ status: 'error', reason: 'environment-reset-failed', canResetToDev: true })
    }
  }
  return { ...state, retry: start, resetToDev: () => void resetToDev() }
}
