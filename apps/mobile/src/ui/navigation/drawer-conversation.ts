/*
 * Decides whether a conversation picked in the drawer can reuse a screen that is already in the
 * navigation stack, and prepares the change. A session destination is first checked against the
 * parameters the open screen can take over. The stack is then searched from the top for a fitting
 * screen, and a new stack state is returned without altering the old one. Turning the open screen
 * to another session is a separate way, which only replaces its parameters.
 */
import { conversationKind, type Destination, type RouteRecord } from './task-list-destinations'

/** The parameters of a session that the open conversation screen can turn to in place. */
const TARGET_KEYS = [
  'sessionId',
  'deviceId',
  'deviceName',
  'focusClientId',
  'focusRequestKey',
  'resourceCollectionId',
  'resourceKind',
  'resourceId',
  'resourceHistorySessionId',
  'companionSettings',
  'taskListEntry',
] as const
const RESOURCE_KEYS = ['resourceCollectionId', 'resourceKind', 'resourceId', 'resourceHistorySessionId'] as const

export type DrawerSessionTarget = { sessionId: string; deviceId: string; deviceName: string } & {
  [Key in (typeof TARGET_KEYS)[number]]?: string
}

export function drawerConversationTarget(destination: Destination): DrawerSessionTarget | null {
  if (conversationKind(destination) !== 'session') return null
  const params = (destination as RouteRecord).params ?? {}
  // A known key whose value is undefined passes; a number does not, even under a known key.
  const isKnown = Object.entries(params).every(
    ([key, value]) =>
      (TARGET_KEYS as readonly string[]).includes(key) && (value === undefined || typeof value === 'string'),
  )
  // The defaults serve the check alone: a missing `taskListEntry` passes as 'sidebar' but is not
  // added to the result.
  const { taskListEntry = 'sidebar', companionSettings = 'capabilities', deviceName } = params
  if (!isKnown || taskListEntry !== 'sidebar' || companionSettings !== 'capabilities') return null
  return { ...params, deviceName: typeof deviceName === 'string' ? deviceName : '' } as DrawerSessionTarget
}

interface StackRoute {
  key: string
  name: string
  params?: object
}
interface StackState {
  type?: string
  index: number
  routes: StackRoute[]
}

/**
 * Goes into the keys of added routes, so that two made within the same millisecond still differ.
 */
let madeRoutes = 0

/**
 * The stack with the destination on top, using a screen that is already there; null when there is none to use. Screens
 * above the present one are dropped.
 */
export function existingDrawerConversationState(state: StackState, destination: Destination): StackState | null {
  const kind = conversationKind(destination)
  if (state.type !== 'stack' || typeof destination === 'string' || !kind || kind === 'resolver') return null
  if (kind === 'session' && !drawerConversationTarget(destination)) return null
  // Route names have no leading slash: '/sessions/[sessionId]' becomes 'sessions/[sessionId]'.
  const name = destination.pathname.replace(/^\//, '')
  const params = destination.params ?? {}
  const routes = state.routes.slice(0, state.index + 1)
  // A cloud screen fits any actor, and a group screen any group unless it shows a thread, as the
  // match is given new parameters anyway. A session must agree in both device and session id.
  const isSame = (route: StackRoute): boolean => {
    const held = (route.params ?? {}) as Record<string, unknown>
    if (route.name !== name) return false
    if (kind === 'cloud') return true
    if (kind === 'group') return !held.threadRootId
    return held.deviceId === params.deviceId && held.sessionId === params.sessionId
  }
  // Takes the topmost match. Without one the index is -1, which reads as undefined and ends in
  // null.
  const at = routes.findLastIndex(isSame)
  const match = routes[at]
  if (!match) return null
  // A session lying lower is left there, and a new route for it goes above the present one: found
  // at 1 with index 2, it is added at 3.
  if (kind === 'session' && at < state.index) {
    madeRoutes += 1
    const key = `${name}-drawer-${Date.now().toString(36)}-${madeRoutes}`
    return { ...state, routes: [...routes, { key, name, params }], index: routes.length }
  }
  // The match keeps its key, so the navigator sees the same screen with other parameters. For a
  // cloud screen at 1 under a session at 2, the result ends at 1.
  return { ...state, routes: [...routes.slice(0, at), { ...match, params }], index: at }
}

interface ReplacingNavigation {
  replaceParams(params: object): void
}

/** Turns the open conversation screen to another session; it stays mounted. */
export function switchDrawerSessionInPlace(navigation: ReplacingNavigation, target: DrawerSessionTarget): void {
  const { deviceId, deviceName, sessionId, taskListEntry, resourceId, companionSettings } = target
  const { focusClientId, focusRequestKey } = target
  // The resource keys and `companionSettings` travel only with a `resourceId`; without it, none of
  // them is passed on.
  const resource = resourceId
    ? {
        ...Object.fromEntries(RESOURCE_KEYS.map((key) => [key, target[key]])),
        ...(companionSettings && { companionSettings }),
      }
    : {}
  // `focusRequestKey` goes along only with a `focusClientId`; on its own it is left out.
  navigation.replaceParams({
    deviceId,
    deviceName,
    sessionId,
    ...(taskListEntry && { taskListEntry }),
    ...(focusClientId && { focusClientId, ...(focusRequestKey && { focusRequestKey }) }),
    ...resource,
  })
}
