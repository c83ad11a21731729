/*
 * Turns a failure of unknown shape into one line of text and classifies it by the markers found in
 * that line. The predicates search the unmasked text; only the formatted line for output goes
 * through redaction.
 */
import { LASTING_REMOTE_MARKERS, TRANSIENT_REMOTE_MARKERS } from 'tamber-shared/remote-errors'
import { errorCode, errorMessage } from './coded-error'
import { redactSensitiveText } from './redaction'

/** A failure as a line of text, with its code in it and its secrets masked. */
export function formatRemoteError(error: unknown): string {
  return redactSensitiveText(foldedText(error))
}

/**
 * Puts the code in front unless the message already contains it: code `SESSION_RUNNING` with
 * message `busy` gives `[SESSION_RUNNING] busy`. The predicates thus find a code wherever it was
 * carried.
 */
function foldedText(error: unknown): string {
  const code = errorCode(error)
  const message = errorMessage(error)
  return code && !message.includes(code) ? `[${code}] ${message}` : message
}

/** A failure that passes by itself: worth asking again. */
export function isTransientRemoteError(error: unknown): boolean {
  const text = foldedText(error)
  // Lasting markers are checked first, so a text that holds both kinds is not transient.
  if (LASTING_REMOTE_MARKERS.some((marker) => text.includes(marker))) return false
  return TRANSIENT_REMOTE_MARKERS.some((marker) => text.includes(marker))
}

export function isAccessRevokedRemoteError(error: unknown): boolean {
  return foldedText(error).includes('ACCESS_REVOKED')
}
export function isDeviceUnresponsiveRemoteError(error: unknown): boolean {
  return foldedText(error).includes('DEVICE_UNRESPONSIVE')
}
export function isPreconditionFailedRemoteError(error: unknown): boolean {
  return foldedText(error).includes('PRECONDITION_FAILED')
}

export function isSessionRunningRemoteError(error: unknown): boolean {
  return foldedText(error).includes('SESSION_RUNNING')
}

/** Failures that clear by themselves. */
export function isAutoRecoveringRemoteError(error: unknown): boolean {
  // Wider than the transient check: a lasting marker rules out only that one branch, so a text
  // that also contains `SESSION_REFERENCE_OFFLINE` still counts.
  const text = foldedText(error)
  return (
    text.includes('SESSION_REFERENCE_OFFLINE') ||
    text.includes('REMOTE_OPTIMISTIC_SESSION_STATE_UNAVAILABLE') ||
    isTransientRemoteError(error) ||
    isDeviceUnresponsiveRemoteError(error)
  )
}
