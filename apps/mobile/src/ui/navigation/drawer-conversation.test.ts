/*
 * Checks when the drawer can show a conversation on a screen that is already in the stack, and
 * which stack results. Small builders make destinations, routes and stacks, so each case is a
 * plain object going into a function and a state or null coming out, with no navigator running.
 */
import { expect, test } from 'vitest'
import { drawerConversationTarget, existingDrawerConversationState } from './drawer-conversation'
import { taskListDestination } from './task-list-destinations'

const session = (sessionId: string, more: Record<string, unknown> = {}) => ({
  pathname: '/sessions/[sessionId]',
  params: { sessionId, deviceId: 'd', ...more },
})
const route = (key: string, name: string, params: object) => ({ key, name, params })
/**
 * The route's key is the session id, so the lists of keys expected below read as lists of
 * sessions.
 */
const open = (sessionId: string) => route(sessionId, 'sessions/[sessionId]', { sessionId, deviceId: 'd' })
/**
 * The last route is the present one.
 */
const stack = (...routes: ReturnType<typeof route>[]) => ({ type: 'stack', index: routes.length - 1, routes })
const home = route('home', 'index', {})

// With home, a and b in the stack, asking for a finds it at 1, below the present index 2. Nothing
// is dropped; a fourth route with a made-up key goes on top. With only b open there is no match,
// hence null.
test('the session on top takes new parameters; one that lies lower gets a second screen above', () => {
  const focused = existingDrawerConversationState(stack(home, open('a')), session('a', { focusClientId: 'm' }))
  expect(focused?.routes.map(({ key }) => key)).toEqual(['home', 'a'])
  expect(focused?.routes[1]?.params).toMatchObject({ focusClientId: 'm' })

  const again = existingDrawerConversationState(stack(home, open('a'), open('b')), session('a'))
  expect(again?.routes.map(({ key }) => key)).toEqual(['home', 'a', 'b', expect.stringMatching(/-drawer-\w+-\d+$/)])
  expect(existingDrawerConversationState(stack(home, open('b')), session('a'))).toBeNull()
})

// The cloud screen at index 1 takes the new actor and the session above it goes. The open group
// screen shows a thread, so it doesn't count as the group's own, even though the group id is the
// same.
test('any cloud companion reuses the screen of another, a thread of a group never', () => {
  const cloud = (actorId: string) => ({ pathname: '/companions/cloud/[actorId]', params: { actorId } })
  const state = stack(home, route('c', 'companions/cloud/[actorId]', { actorId: 'x' }), open('a'))
  expect(existingDrawerConversationState(state, cloud('y'))).toMatchObject({
    index: 1,
    routes: [home, { params: { actorId: 'y' } }],
  })
  const thread = stack(home, route('g', 'companions/groups/[groupId]', { groupId: 'g', threadRootId: 't' }))
  const group = { pathname: '/companions/groups/[groupId]', params: { groupId: 'g' } }
  expect(existingDrawerConversationState(thread, group)).toBeNull()
})

// A single parameter that is unknown or not a string rules out the whole destination, and so does
// a destination given as a plain path.
test.each([
  [session('a'), true],
  [session('a', { unknown: 'x' }), false],
  [session('a', { focusClientId: 'm', focusRequestKey: '1' }), true],
  [session('a', { focusClientId: 4 }), false],
  [session('a', { taskListEntry: 'elsewhere' }), false],
  [session('a', { companionSettings: 'capabilities' }), true],
  ['/sessions/a', false],
])('%j can be shown in place: %s', (destination, possible) => {
  expect(drawerConversationTarget(destination) !== null).toBe(possible)
})

// 'sidebar' is also the one `taskListEntry` that `drawerConversationTarget` accepts, so a marked
// session can still be shown in place.
test('only conversations carry the mark of the list', () => {
  expect(taskListDestination(session('a'), true)).toMatchObject({ params: { taskListEntry: 'sidebar' } })
  expect(taskListDestination({ pathname: '/settings', params: {} }, true)).toEqual({
    pathname: '/settings',
    params: {},
  })
})
