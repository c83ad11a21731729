/*
 * Decides how to reach a lead's or worker's session and carries it out: back to a screen already
 * in the stack, forward to a new one, or not at all. The plan is a pure function of navigator
 * state, target and shown session; only navigateToCollabSession touches the navigator.
 */
import { recentTaskKey } from '@/ui/navigation/recent-task-key'

export const SESSION_ROUTE_NAME = 'sessions/[sessionId]'

interface Target {
  deviceId?: string
  sessionId?: string
}
interface StackedRoute {
  name?: string
  params?: object
  state?: StackState
}
interface StackState {
  routes?: readonly StackedRoute[]
}

/**
 * Searches nested navigators as well, by descending into each route's own state; a missing state
 * ends the descent with false. Both sides are compared through recentTaskKey, so route params and
 * target are measured alike.
 */
export function findStackedSessionRoute(state: StackState | undefined, target: Target): boolean {
  const key = recentTaskKey(target as Required<Target>)
  return (state?.routes ?? []).some(
    (route) =>
      (route.name === SESSION_ROUTE_NAME && recentTaskKey((route.params ?? {}) as Required<Target>) === key) ||
      findStackedSessionRoute(route.state, target),
  )
}

/** Going back and forth between a lead and its workers never piles up copies of one screen. */
export function planCollabSessionNavigation(
  state: StackState | undefined,
  target: Target,
  shownSessionId: string,
): 'popTo' | 'push' | 'noop' {
  // A target without both ids cannot be opened, and the session already shown needs no move.
  if (!target.deviceId || !target.sessionId || target.sessionId === shownSessionId) return 'noop'
  return findStackedSessionRoute(state, target) ? 'popTo' : 'push'
}

interface Navigator<To extends Target> {
  getState(): StackState | undefined
  dismissTo(target: To): void
  push(target: To): void
}
export function navigateToCollabSession<To extends Target>(
  navigator: Navigator<To>,
  target: To,
  shownSessionId: string,
): 'popTo' | 'push' | 'noop' {
  const plan = planCollabSessionNavigation(navigator.getState(), target, shownSessionId)
  if (plan === 'popTo') navigator.dismissTo(target)
  else if (plan === 'push') navigator.push(target)
  return plan
}
