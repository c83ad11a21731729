/*
 * Turns configured timing, close codes and failure counts into the numbers and verdicts that
 * reconnecting goes by. The functions are pure and keep nothing between calls: the caller holds
 * the counters and passes them in together with a random number. Unusable attempt counts, streaks
 * and random numbers are clamped instead of throwing.
 */
import {
  TRANSPORT_MAX_RETRY_ATTEMPTS,
  TRANSPORT_RETRY_INTERVAL_MS,
  TRANSPORT_RETRY_PASS_BUDGET,
} from 'tamber-shared/reliable-transport'
import type { ConnectionIssueKind, DeviceLinkTiming } from '../client-types'

export const DEFAULT_DEVICE_LINK_TIMING: DeviceLinkTiming = {
  reconnectBaseMs: 1_000,
  reconnectMaxMs: 30_000,
  reconnectStableResetMs: 10_000,
  pingIntervalMs: 20_000,
  pongMissLimit: 3,
  requestTimeoutMs: 30_000,
  getTokenTimeoutMs: 15_000,
  handshakeTimeoutMs: 15_000,
  transportRetryIntervalMs: TRANSPORT_RETRY_INTERVAL_MS,
  transportMaxRetryAttempts: TRANSPORT_MAX_RETRY_ATTEMPTS,
  transportRetryPassBudget: TRANSPORT_RETRY_PASS_BUDGET,
  presenceRetryIntervalMs: 500,
  stalledLinkPendingMaxAgeMs: 60_000,
  congestionBackoffBaseMs: 5_000,
  congestionBackoffMaxMs: 30_000,
  congestionStableResetMs: 900_000,
}

/**
 * Rounds down before comparing, so with least 1 a value of 2.9 becomes 2, while 0.5, NaN and
 * Infinity give the fallback.
 */
const wholeFrom = (value: number, least: number, otherwise: number) =>
  Number.isFinite(value) && Math.floor(value) >= least ? Math.floor(value) : otherwise

/** The transport's timing values as its pacing uses them, whatever the owner configured. */
export const retryIntervalOf = (timing: DeviceLinkTiming) =>
  Number.isFinite(timing.transportRetryIntervalMs) && timing.transportRetryIntervalMs > 0
    ? timing.transportRetryIntervalMs
    : TRANSPORT_RETRY_INTERVAL_MS
export const maxAttemptsOf = (timing: DeviceLinkTiming) =>
  wholeFrom(timing.transportMaxRetryAttempts, 1, TRANSPORT_MAX_RETRY_ATTEMPTS)
export const recoveryPassBudget = (timing: DeviceLinkTiming) =>
  wholeFrom(timing.transportRetryPassBudget, 1, TRANSPORT_RETRY_PASS_BUDGET)
export const congestionResetOf = (timing: DeviceLinkTiming) => wholeFrom(timing.congestionStableResetMs, 1, 900_000)

export interface ReconnectDelayInput {
  attempt: number
  congestionCloseStreak: number
  reconnectBaseMs: number
  reconnectMaxMs: number
  congestionBackoffBaseMs: number
  congestionBackoffMaxMs: number
  random: number
}

const count = (value: number) => (Number.isFinite(value) ? Math.max(0, Math.floor(value)) : 0)

/** Exponential, never shorter than the cool-down that a congested relay asked for, and spread over 30 %. */
export function computeReconnectDelayMs(input: ReconnectDelayInput): number {
  const streak = count(input.congestionCloseStreak)
  const random = Number.isFinite(input.random) ? Math.min(1, Math.max(0, input.random)) : 0
  // The cap also absorbs overflow: with the default timing attempt 5 gives 32,000 and so 30,000
  // ms, and a power that reaches Infinity ends there too.
  const backoff = Math.min(input.reconnectBaseMs * 2 ** count(input.attempt), input.reconnectMaxMs)
  // The first congested close has exponent 0: streaks 1 to 4 give 5,000, 10,000, 20,000 and,
  // capped, 30,000 ms with the default timing.
  const coolDown =
    streak > 0 ? Math.min(input.congestionBackoffBaseMs * 2 ** (streak - 1), input.congestionBackoffMaxMs) : 0
  // The spread is applied after the larger wait is chosen, so a cool-down of 5,000 ms comes out as
  // 3,500 to 5,000.
  return Math.round(Math.max(backoff, coolDown) * (0.7 + 0.3 * random))
}

export const CLOSE_CONGESTED = 1013
export const CLOSE_REPLACED = 4409
export const CLOSE_DEVICE_REMOVED = 4410

/** What a closed relay connection says about this device, or null when it says nothing. */
export function classifyConnectionIssue(
  code: number | undefined,
  reason = '',
  errorMessage: string | null = null,
): ConnectionIssueKind | null {
  // Codes are tested before text, so 4429 with the reason "401" still means too many connections;
  // a 4400 without "version" falls through to the text test.
  if (code === CLOSE_DEVICE_REMOVED) return 'device-removed'
  if (code === CLOSE_REPLACED) return 'replaced'
  if (code === 4429) return 'too-many-connections'
  if (code === 4400 && /version/i.test(reason)) return 'version-mismatch'
  return /\b401\b|unauthorized/i.test(`${reason} ${errorMessage ?? ''}`) ? 'auth-failed' : null
}
