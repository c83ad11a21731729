/*
 * Loads earlier pages on its own while a conversation has messages but none that show. The planner
 * is a pure step from the old state and the current input to a new state and a yes or no; the hook
 * keeps that state in a ref, runs the step after each relevant change and calls the loader on a
 * yes.
 */
import { useEffect, useRef, useState } from 'react'

/** Earlier pages that are loaded without being asked for, while none of the loaded messages shows anything. */
export const MAX_HIDDEN_HISTORY_CHASE_PAGES = 20

export interface HiddenHistoryChaseState {
  /** Another one starts another chase. */
  scope: unknown
  pages: number
  lastCursor: string | null
  exhausted: boolean
}
export interface HiddenHistoryChaseInput {
  scope: unknown
  enabled: boolean
  visibleCount: number
  canLoadEarlier: boolean
  loading: boolean
  cursor: string | null
}

export const initialHiddenHistoryChase = (scope: unknown): HiddenHistoryChaseState => ({
  ...{ scope, pages: 0, lastCursor: null, exhausted: false },
})

export function planHiddenHistoryChase(
  before: HiddenHistoryChaseState,
  input: HiddenHistoryChaseInput,
): { state: HiddenHistoryChaseState; load: boolean } {
  const { scope, enabled, visibleCount, canLoadEarlier, loading, cursor } = input
  const state = Object.is(before.scope, scope) ? before : initialHiddenHistoryChase(scope)
  if (!enabled || visibleCount > 0 || !canLoadEarlier || loading || state.exhausted) return { state, load: false }
  // The cursor did not move since the last load: after a load at c7, finding c7 again ends the
  // chase, since another load would ask for the same page.
  const isStuck = state.pages > 0 && cursor === state.lastCursor
  if (isStuck || state.pages >= MAX_HIDDEN_HISTORY_CHASE_PAGES)
    return { state: { ...state, exhausted: true }, load: false }
  return { state: { ...state, pages: state.pages + 1, lastCursor: cursor }, load: true }
}

/** True while a conversation that looks empty may still turn out not to be. */
export function useHiddenHistoryChase(input: HiddenHistoryChaseInput, loadEarlier: () => void): boolean {
  const { scope, enabled, visibleCount, canLoadEarlier, loading, cursor } = input
  const state = useRef(initialHiddenHistoryChase(scope))
  const latestLoad = useRef(loadEarlier)
  // Kept in a ref so that the effect calls the newest callback without running again whenever the
  // callback changes.
  latestLoad.current = loadEarlier
  const [exhausted, setExhausted] = useState<{ scope: unknown } | null>(null)

  useEffect(() => {
    const plan = planHiddenHistoryChase(state.current, {
      scope,
      enabled,
      visibleCount,
      canLoadEarlier,
      loading,
      cursor,
    })
    state.current = plan.state
    // Giving back the known object lets React skip a needless render.
    if (plan.state.exhausted) setExhausted((known) => (known && Object.is(known.scope, scope) ? known : { scope }))
    if (plan.load) latestLoad.current()
  }, [scope, enabled, visibleCount, canLoadEarlier, loading, cursor])

  // The scope is compared because a new one renders once before its effect has run, and must not
  // inherit the old result.
  const isExhausted = exhausted !== null && Object.is(exhausted.scope, scope)
  return enabled && visibleCount === 0 && canLoadEarlier && !isExhausted
}
