export const REMOTE_DESKTOP_ROUTE = 'devices/desktop/[deviceId]'

export interface HistoryRoute {
  name: string
  key?: string
  state?: HistoryState
}
export interface HistoryState {
  routes: HistoryRoute[]
  index?: number
}

/** The screen in front, however deep it lies. */
export function activeDesktopRoute(state: HistoryState | undefined): HistoryRoute | undefined {
  const route = state?.routes[state.index ?? 0]
  return route?.state ? activeDesktopRoute(route.state) : route
}

/**
 * The history without any other screen of a computer: two of them would take the picture from each other. The same
 * object where there is none, null where nothing is left.
 */
export function removeDesktopHistory<State extends HistoryState>(state: State, keptKey: string): State | null {
  const routes = state.routes.flatMap((route): HistoryRoute[] => {
    if (route.name === REMOTE_DESKTOP_ROUTE && route.key !== keptKey) return []
    if (!route.state) return [route]
    const nested = removeDesktopHistory(route.state, keptKey)
    if (!nested) return []
    return [nested === route.state ? route : { ...route, state: nested }]
  })
  if (routes.length === state.routes.length && routes.every((route, at) => route === state.routes[at])) return state
  if (routes.length === 0) return null
  const focusedAt = state.index ?? 0
  const keys = new Set(routes.map(({ key }) => key))
  const kept = routes.findIndex(({ key }) => key === state.routes[focusedAt]?.key)
  const before = state.routes.slice(0, focusedAt).filter(({ key }) => keys.has(key)).length
  return { ...state, routes, index: kept >= 0 ? kept : Math.max(0, before - 1) }
}
