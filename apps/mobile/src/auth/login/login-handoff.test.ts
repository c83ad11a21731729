/*
 * Runs event sequences through the reducer from the initial state and checks readiness, the steps
 * that cannot be undone, and the total times.
 */
import { expect, test } from 'vitest'
import {
  INITIAL_LOGIN_HANDOFF_STATE,
  type LoginHandoffEvent,
  loginHandoffReadiness,
  loginHandoffTotalMs,
  reduceLoginHandoff,
} from './login-handoff'

const after = (...events: LoginHandoffEvent[]) => events.reduce(reduceLoginHandoff, INITIAL_LOGIN_HANDOFF_STATE)
/**
 * Leaves out auth-init and the panel, so no test is ready on these alone.
 */
const gates: LoginHandoffEvent[] = [
  { type: 'endpoint', status: 'ready' },
  { type: 'ota-ready' },
  { type: 'assets-ready' },
]

test('a signed-out start waits for the panel, a signed-in one does not', () => {
  const signedOut = after(...gates, { type: 'auth-init', authenticated: false })
  expect(loginHandoffReadiness(signedOut)).toBe(false)
  expect(loginHandoffReadiness(reduceLoginHandoff(signedOut, { type: 'panel-mounted' }))).toBe(true)
  expect(loginHandoffReadiness(after(...gates, { type: 'auth-init', authenticated: true }))).toBe(true)
})

test('what is ready stays ready, and what is done stays done', () => {
  const done = after(...gates, { type: 'handoff-done' })
  // Compares by identity: an ignored event must return the very same record, not an equal copy.
  expect(reduceLoginHandoff(done, { type: 'endpoint', status: 'error' })).toBe(done)
  expect(reduceLoginHandoff(done, { type: 'handoff-start' })).toBe(done)
})

test('a wide window needs no time for the brand to move', () => {
  // 300 delay + 650 move + 100 slogan delay + 500 slogan + 60 settling = 1610; without the move
  // 960.
  expect(loginHandoffTotalMs('phone')).toBe(1610)
  expect(loginHandoffTotalMs('compact-wide')).toBe(960)
})
