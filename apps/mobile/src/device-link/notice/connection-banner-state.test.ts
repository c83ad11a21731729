/*
 * Checks two answers drawn from the same connection state: whether something is wrong, and what
 * the banner shows. The table covers a working network, the last test a missing one.
 */
import { expect, test } from 'vitest'
import { type ConnectionBannerInput, isConnectionTroubled, resolveConnectionBanner } from './connection-banner-state'

const REFUSED = '[CHANNEL_NOT_ALLOWED] no'
const online = { status: 'online' } as const

// Each row holds the input, whether it counts as trouble, and the part of the view that matters;
// toMatchObject ignores members that a row leaves out. The online row with a replaced issue shows
// an old issue being dropped, while an unstable one still counts.
test.each<[ConnectionBannerInput, boolean, object]>([
  [{ status: 'stopped' }, true, { tone: 'off', title: 'Connecting', end: null }],
  [{ status: 'connecting' }, false, { tone: 'busy', pulsing: true, end: 'progress' }],
  [{ ...online, error: REFUSED }, true, { tone: 'muted', failed: true, end: 'sync' }],
  [{ ...online, error: REFUSED, requestErrorAutoRecovering: true }, true, { end: 'progress' }],
  [{ ...online, issue: { kind: 'unstable' } }, true, { tone: 'off', failed: true }],
  [{ ...online, issue: { kind: 'replaced' } }, false, { tone: 'ready', failed: false, end: null }],
  [{ status: 'stopped', issue: { kind: 'auth-failed' } }, true, { title: 'Signed out', end: null }],
  [{ ...online, deviceUnresponsive: true }, true, { tone: 'busy', pulsing: true, end: 'progress' }],
  [{ ...online, error: '[DEVICE_UNRESPONSIVE] silent' }, false, { tone: 'ready', end: null }],
  [{ ...online, cachedOnly: true, error: REFUSED }, true, { title: 'The computer is not connected', end: null }],
])('%o', (input, troubled, view) => {
  expect(isConnectionTroubled(input, 'available')).toBe(troubled)
  expect(resolveConnectionBanner(input, 'available')).toMatchObject(view)
})

test('without a network of its own the phone says only that', () => {
  expect(isConnectionTroubled(online, 'unavailable')).toBe(true)
  // The error is passed in on purpose: the network's own title must win over it, and no sync is
  // offered.
  const view = resolveConnectionBanner({ ...online, error: REFUSED }, 'unavailable')
  expect(view).toMatchObject({ title: 'No network', tone: 'off', end: null })
})
