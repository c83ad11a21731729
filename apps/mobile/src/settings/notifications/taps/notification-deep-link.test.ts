/*
 * Pins down which links out of a notification may become a route. Two tables run single links
 * through parseNotificationDeepLink, one for links that come back as a route and one for links
 * that end as null. The later tests search whole tap responses and check the mark that
 * notificationRecoveryRoute adds.
 */
import { expect, test } from 'vitest'
import {
  notificationRecoveryRoute,
  parseNotificationDeepLink,
  parseNotificationResponseDeepLink,
} from './notification-deep-link'

const ID = '3f2b0c1e-9d4a-4c55-8a77-0123456789ab'
const group = (rest: string) => `/companions/groups/${rest}`

// A session link comes back as it was, with query and fragment. A group link is built again: the
// last row goes in with threadRootId first and comes out as deviceId, messageId, threadRootId.
test.each([
  ['/sessions/abc?deviceId=d1&x=2#m', '/sessions/abc?deviceId=d1&x=2#m'],
  [group(`a%2Fb?deviceId=d1`), group(`a%2Fb?deviceId=d1`)],
  [group(`${ID}?messageId=${ID}`), group(`${ID}?messageId=${ID}`)],
  [group(`g?threadRootId=${ID}&messageId=${ID}&deviceId=d`), group(`g?deviceId=d&messageId=${ID}&threadRootId=${ID}`)],
])('opens %s', (deepLink, route) => {
  expect(parseNotificationDeepLink({ deepLink })).toBe(route)
})

// Escapes are decoded before the check, so %2e%2e counts as "..". For a group, a%2fb fails because
// a/b is encoded again as a%2Fb, and a messageId without deviceId needs a UUID as group.
test.each([
  '/sessions/../account-deletion',
  '/sessions/%2e%2e/account-deletion',
  '/sessions/%2E%2E',
  '/sessions/a%2Fb',
  '/sessions/',
  '/sessions/new',
  '/sessions/%',
  '/settings',
  '//evil.example/sessions/a',
  'zephyn://sessions/a',
  '/sessions/a?next=https://evil.example',
  group('g'),
  group('g?'),
  group('..?deviceId=d'),
  group('a%2fb?deviceId=d'),
  group('g?deviceId=d&deviceId=e'),
  group('g?deviceId=d&next=1'),
  group('g?deviceId='),
  group(`g?messageId=${ID}`),
  group(`g?deviceId=d&threadRootId=${ID}`),
])('refuses %s', (deepLink) => {
  expect(parseNotificationDeepLink({ deepLink })).toBeNull()
})

test('finds the route where the push service has put it', () => {
  const response = (content: unknown, payload?: unknown) => ({
    notification: { request: { content: { data: content }, trigger: { payload } } },
  })
  const data = { deepLink: '/sessions/a' }
  // The outer deepLink is tried first and refused, so the search goes on to body.
  expect(parseNotificationResponseDeepLink(response({ deepLink: '/settings', body: data }))).toBe('/sessions/a')
  expect(parseNotificationResponseDeepLink(response(null, { data }))).toBe('/sessions/a')
  expect(parseNotificationResponseDeepLink(response('text', 7))).toBeNull()
  expect(parseNotificationResponseDeepLink(null)).toBeNull()
})

test('marks a route with the last notification that opened it', () => {
  const first = notificationRecoveryRoute('/sessions/a?deviceId=d1#m', 'id:1')
  expect(first).toBe('/sessions/a?deviceId=d1&notificationResponse=id%3A1#m')
  expect(notificationRecoveryRoute(first, 'id:2')).toBe('/sessions/a?deviceId=d1&notificationResponse=id%3A2#m')
})
