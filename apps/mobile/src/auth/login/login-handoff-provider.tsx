/*
 * Keeps the start sequence in one reducer and shares it through a context. Views report what has
 * become ready through dispatch, while the effects here pass on the motion setting, leave the
 * splash once readiness holds, and end the handoff by timer. The phase runs from splash to done,
 * with or without the handoff between them.
 */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useReducer } from 'react'
import { useWindowDimensions } from 'react-native'
import { useReduceMotionEnabled } from '@/ui/motion/reduce-motion'
import {
  INITIAL_LOGIN_HANDOFF_STATE,
  type LoginHandoffEvent,
  type LoginHandoffState,
  loginHandoffReadiness,
  loginHandoffTotalMs,
  reduceLoginHandoff,
} from './login-handoff'
import { resolveLoginSurfaceMode } from './login-surface'

export interface LoginHandoffContext {
  state: LoginHandoffState
  ready: boolean
  dispatch(event: LoginHandoffEvent): void
}

const HandoffContext = createContext<LoginHandoffContext | null>(null)

/** Leads from the splash to the first screen, once everything behind it is ready. */
export function MobileLoginHandoffProvider({ children }: { children: ReactNode }) {
  const [state, dispatch] = useReducer(reduceLoginHandoff, INITIAL_LOGIN_HANDOFF_STATE)
  const { width, height } = useWindowDimensions()
  const reduceMotion = useReduceMotionEnabled()
  const ready = loginHandoffReadiness(state)
  const { phase, authenticated, reducedMotion } = state

  useEffect(() => {
    // Null means the setting is not known yet, so the initial false stands until then.
    if (reduceMotion !== null) dispatch({ type: 'reduced-motion', value: reduceMotion })
  }, [reduceMotion])

  useEffect(() => {
    if (!ready || phase !== 'splash') return
    // A signed-in user or reduced motion goes straight to done, which leaves no animation to wait
    // for.
    dispatch({ type: authenticated || reducedMotion ? 'handoff-done' : 'handoff-start' })
  }, [ready, phase, authenticated, reducedMotion])

  const totalMs = loginHandoffTotalMs(resolveLoginSurfaceMode(width, height))
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new window size starts the time anew
  useEffect(() => {
    if (phase !== 'handoff') return
    const timer = setTimeout(() => dispatch({ type: 'handoff-done' }), totalMs)
    return () => clearTimeout(timer)
  }, [phase, totalMs, width, height])

  // React keeps dispatch the same across renders, so it needs no place among the dependencies.
  const value = useMemo(() => ({ state, ready, dispatch }), [state, ready])
  return <HandoffContext.Provider value={value}>{children}</HandoffContext.Provider>
}

export function useLoginHandoff(): LoginHandoffContext {
  const context = useContext(HandoffContext)
  if (!context) throw new Error('useLoginHandoff must be used within MobileLoginHandoffProvider')
  return context
}

/**
 * Null outside the provider, which the stage and the panel treat as a finished handoff.
 */
export function useLoginHandoffOptional(): LoginHandoffContext | null {
  return useContext(HandoffContext)
}
