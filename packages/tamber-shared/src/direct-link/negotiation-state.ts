import type { Timer } from '../clock.ts'
import type { DirectSignal } from './signal.ts'
import type { DirectPathHandle, DirectRuntimeConnection } from './types.ts'

const RETRY_BASE_MS = 5_000
const RETRY_MAX_MS = 60_000
const CLIENT_REASONS = ['send-failed', 'ack-timeout', 'buffer-timeout']
const FAILURE_REASONS: Record<string, string> = {
  DIRECT_RUNTIME_TIMEOUT: 'runtime-timeout',
  DIRECT_RUNTIME_UNAVAILABLE: 'runtime-unavailable',
  DIRECT_RUNTIME_CLOSED: 'runtime-unavailable',
}

export type DirectOffer = DirectSignal & { action: 'offer' }

export interface DirectAttempt {
  id: string
  localStream: string
  remoteStream: string
  session: DirectRuntimeConnection
  opened: boolean
  /** Frees the slot, when the runtime keeps no count of its own. */
  release: (() => void) | null
  timer: Timer | null
  idleTimer: Timer | null
  handle: DirectPathHandle | null
}
/** What is known of one peer between its first signal and the end of its last attempt. */
export interface DirectPeer {
  address: string
  failures: number
  touched: number
  attempt: DirectAttempt | null
  retry: Timer | null
  waiting: { cancel: () => void; timer: Timer | null; offer: DirectOffer | null } | null
  offerExpiresAt: number
  reportedAt: Map<string, number>
}

export const createDirectPeer = (address: string, now: number): DirectPeer => ({
  address,
  failures: 0,
  touched: now,
  attempt: null,
  retry: null,
  waiting: null,
  offerExpiresAt: 0,
  reportedAt: new Map(),
})

/** Of two devices the one with the lower id offers, so that they never offer at once. */
export function negotiationRole(own: string | null, other: string | null): 'offers' | 'answers' | null {
  if (!own || !other || own === other) return null
  return own < other ? 'offers' : 'answers'
}

/** Ever longer, and never the same for all peers that lost their path together. */
export function retryDelayMs(failures: number, random: number): number {
  const delay = Math.min(RETRY_MAX_MS, RETRY_BASE_MS * 2 ** Math.min(failures, 4))
  return Math.floor(delay * (0.8 + 0.2 * random))
}

/** What is reported when a step of the runtime failed. */
export const reasonOfError = (error: unknown): string =>
  FAILURE_REASONS[error instanceof Error ? error.message : ''] ?? 'runtime-failed'

/** What is reported when the client closed the path. */
export const reasonOfClose = (reason: string): string => (CLIENT_REASONS.includes(reason) ? reason : 'channel-closed')
