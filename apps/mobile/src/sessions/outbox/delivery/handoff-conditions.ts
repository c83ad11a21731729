/*
 * Answers what may be said about an input around its handoff: whether dispatch has to wait for the
 * connection, whether an input is under way in a session, and whether a failed send certainly
 * stayed on the phone. The first two share one test of reachability, but a running sync holds back
 * dispatch only.
 */
import { isInFlightDeviceLinkError } from '@/device-link/client/device-link-error'
import { errorCode, errorMessage } from '@/lib/coded-error'
import { randomUuid } from '@/platform/device/crypto'
import { isDurableOutboxHandedOff, type OutboxRecord } from '../records/outbox-record'

export const createOutboxClientId = (): string => randomUuid()

export interface SessionConnectionState {
  relayOnline: boolean
  targetAvailable: boolean
  deviceUnresponsive: boolean
  autoRecoveringError: boolean
  syncInProgress: boolean
}

const isOutOfReach = (state: SessionConnectionState) =>
  !state.relayOnline || !state.targetAvailable || state.deviceUnresponsive || state.autoRecoveringError

export const shouldHoldOutboxDispatchForConnection = (state: SessionConnectionState): boolean =>
  isOutOfReach(state) || state.syncInProgress

/** An input is on its way to this session right now. */
export function hasActiveOutboxHandoff(
  records: readonly OutboxRecord[],
  target: { deviceId: string; sessionId: string },
  state: SessionConnectionState,
  leftOut: ReadonlySet<string>,
): boolean {
  if (isOutOfReach(state)) return false
  const own = records.filter(
    ({ deviceId, item, cleanupOutcome }) =>
      deviceId === target.deviceId && item.sessionId === target.sessionId && !cleanupOutcome,
  )
  const isUnderway = (record: OutboxRecord) =>
    isDurableOutboxHandedOff(record) && !record.cancelRequested && !leftOut.has(record.item.clientId)
  if (own.some(isUnderway)) return true
  // Only the first waiting record counts, in the order given: if it has failed, a queued one
  // behind it does not make the session active.
  const next = own.find((record) => !isDurableOutboxHandedOff(record))
  if (next?.state !== 'queued' && next?.state !== 'sending') return false
  return !next.error && !next.cancelRequested && !next.suspended
}

const UNSENT_CODES = ['NOT_CONNECTED', 'BACKPRESSURE', 'LINK_NOT_OPEN', 'DEVICE_OFFLINE', 'DEVICE_UNRESPONSIVE']
/**
 * The brackets keep a code from matching as ordinary words in a message.
 */
const UNSENT_MARKS = [...UNSENT_CODES, 'DEVICE_LINK_NOT_CONNECTED'].map((code) => `[${code}]`)

/** The input certainly never left the phone. */
export function isSafelyUnsentOutboxEnqueueError(error: unknown): boolean {
  // Comes first, so an error recognised here is never called unsent, whatever its code or text. A
  // wrong yes would put a first attempt back in the queue as if nothing had been sent.
  if (isInFlightDeviceLinkError(error)) return false
  const message = errorMessage(error)
  return UNSENT_CODES.includes(errorCode(error) ?? '') || UNSENT_MARKS.some((mark) => message.includes(mark))
}
