/*
 * Models the start as a pure state machine with its animation times. Events pass through the
 * reducer, readiness is derived from the resulting record, and the phase moves only forward. The
 * delays build on one another, from brand to panel to slogan to total, so a changed duration
 * shifts what follows it.
 */
import type { LoginSurfaceMode } from './login-surface'

/** How the brand splash gives way to the first screen. */
export interface LoginHandoffState {
  /**
   * Any status may be stored, but only 'ready' opens the gate.
   */
  endpoint: string
  ota: 'pending' | 'ready'
  authInit: 'pending' | 'ready'
  assets: 'pending' | 'ready'
  panelMounted: boolean
  /** Null until known. */
  authenticated: boolean | null
  reducedMotion: boolean
  phase: 'splash' | 'handoff' | 'done'
}

export type LoginHandoffEvent =
  | { type: 'endpoint'; status: string }
  | { type: 'ota-ready' }
  | { type: 'auth-init'; authenticated: boolean }
  | { type: 'assets-ready' }
  | { type: 'panel-mounted' }
  | { type: 'reduced-motion'; value: boolean }
  | { type: 'handoff-start' }
  | { type: 'handoff-done' }

export const INITIAL_LOGIN_HANDOFF_STATE: LoginHandoffState = {
  endpoint: 'pending',
  ota: 'pending',
  authInit: 'pending',
  assets: 'pending',
  panelMounted: false,
  authenticated: null,
  reducedMotion: false,
  phase: 'splash',
}

export const LOGIN_HANDOFF_TIMING = {
  spinnerFadeMs: 200,
  brandMoveDelayMs: 300,
  brandMoveMs: 650,
  panelInMs: 420,
  panelInOffsetPx: 20,
  sloganDelayMs: 100,
  sloganInMs: 500,
  settleMs: 60,
}
export const LOGIN_HANDOFF_EASING = {
  brandMove: [0.33, 0, 0.18, 1],
  panelIn: [0.35, 0.1, 0.25, 1],
  sloganIn: [0.55, 0.06, 0.38, 0.96],
} as const

/** Gives the same record back when nothing changes. */
export function reduceLoginHandoff(state: LoginHandoffState, event: LoginHandoffEvent): LoginHandoffState {
  const change = changeOf(state, event)
  // An empty change has no entries and so never differs. A second assets-ready finds 'ready'
  // already there and returns the old record, which spares React a render.
  const differs = Object.entries(change).some(([key, value]) => state[key as keyof LoginHandoffState] !== value)
  return differs ? { ...state, ...change } : state
}

function changeOf(state: LoginHandoffState, event: LoginHandoffEvent): Partial<LoginHandoffState> {
  switch (event.type) {
    case 'endpoint':
      // Ready is final here; a pending or failed endpoint can still be replaced by a later status.
      return state.endpoint === 'ready' ? {} : { endpoint: event.status }
    case 'ota-ready':
      return { ota: 'ready' }
    case 'auth-init':
      return { authInit: 'ready', authenticated: event.authenticated }
    case 'assets-ready':
      return { assets: 'ready' }
    case 'panel-mounted':
      return { panelMounted: true }
    case 'reduced-motion':
      return { reducedMotion: event.value }
    case 'handoff-start':
      // A late start must not bring a finished sequence back into its animation.
      return state.phase === 'splash' ? { phase: 'handoff' } : {}
    case 'handoff-done':
      // Accepted from the splash as well, for starts that skip the animation.
      return { phase: 'done' }
  }
}

/** Everything that the first screen needs is there. */
export function loginHandoffReadiness(state: LoginHandoffState): boolean {
  const gates = [state.endpoint, state.ota, state.authInit, state.assets]
  // Both null and false for authenticated demand the panel; only a confirmed sign-in goes without
  // it.
  return gates.every((gate) => gate === 'ready') && (state.authenticated === true || state.panelMounted)
}

/** The brand stands beside the panel in wide windows and has nowhere to go. */
export function loginHandoffMoveMs(mode: LoginSurfaceMode): number {
  // Zero also makes the stage fall back to panelInMs for its own brand animation.
  return mode === 'pad-landscape' || mode === 'compact-wide' ? 0 : LOGIN_HANDOFF_TIMING.brandMoveMs
}

export function loginHandoffPanelDelayMs(mode: LoginSurfaceMode): number {
  // On a phone 300 + 650 = 950, so the panel starts as the brand arrives; in wide windows it
  // starts after 300.
  return LOGIN_HANDOFF_TIMING.brandMoveDelayMs + loginHandoffMoveMs(mode)
}

export function loginHandoffSloganDelayMs(mode: LoginSurfaceMode): number {
  return loginHandoffPanelDelayMs(mode) + LOGIN_HANDOFF_TIMING.sloganDelayMs
}

export function loginHandoffTotalMs(mode: LoginSurfaceMode): number {
  return loginHandoffSloganDelayMs(mode) + LOGIN_HANDOFF_TIMING.sloganInMs + LOGIN_HANDOFF_TIMING.settleMs
}
