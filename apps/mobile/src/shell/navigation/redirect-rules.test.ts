/*
 * Runs resolveGateRedirect over a table of cases, each with a name, the changes laid over a
 * signed-in user in the settings, and the expected target.
 */
import { expect, test } from 'vitest'
import { resolveGateRedirect } from './redirect-rules'

/**
 * Unchanged, this input needs no redirect, which the last case checks with an empty change.
 */
const base = {
  initialized: true,
  isAuthenticated: true,
  segments: ['settings'],
  hasSharedTaskInvitation: false,
  hasRelayJoinLink: false,
}

// The first case is signed out as well, so its null shows that initialized is looked at before
// isAuthenticated. With both links pending, the invitation wins over the relay link.
test.each([
  ['nothing is known yet', { initialized: false, isAuthenticated: false }, null],
  ['signed out', { isAuthenticated: false }, '/login'],
  ['signed out on a provider share', { isAuthenticated: false, segments: ['provider-share'] }, null],
  ['signed out at the login', { isAuthenticated: false, segments: ['(auth)', 'login'] }, null],
  ['just signed in', { segments: ['(auth)', 'login'] }, '/'],
  ['just signed in from a relay link', { segments: ['(auth)', 'login'], hasRelayJoinLink: true }, '/relay-join'],
  [
    'just signed in with both links',
    { segments: ['(auth)', 'login'], hasRelayJoinLink: true, hasSharedTaskInvitation: true },
    '/shared-session',
  ],
  ['an invitation arrives anywhere', { hasSharedTaskInvitation: true }, '/shared-session'],
  ['already at the invitation', { segments: ['shared-session'], hasSharedTaskInvitation: true }, null],
  ['signed in', {}, null],
])('%s', (_case, change, target) => {
  expect(resolveGateRedirect({ ...base, ...change })).toBe(target)
})
