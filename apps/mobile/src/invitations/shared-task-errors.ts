/*
 * Turns whatever was thrown by a shared task call into a translation key. A code is read from the
 * error's own field or from the start of its message, then looked up in a table that joining
 * partly overrides. Whether a task is gone is judged separately and more strictly, from the
 * service's own 404 answer.
 */
import { ApiError } from '@/auth/api-fetch'
import { asRecord } from '@/lib/read-record'

export type SharedTaskErrorContext = 'operation' | 'join'

/** The service no longer knows the task. Whatever else fails says nothing about it. */
export const isSharedTaskGone = (error: unknown): boolean =>
  error instanceof ApiError && error.status === 404 && error.code === 'NOT_FOUND'

const KEYS: Record<string, string> = {
  SHARED_TASK_SELF_JOIN: 'selfJoin',
  NOT_FOUND: 'unavailable',
  PERMISSION_DENIED: 'permissionDenied',
  ACCESS_REVOKED: 'unavailable',
  DEVICE_LINK_ACCESS_REVOKED: 'unavailable',
  NETWORK_UNAVAILABLE: 'connectionFailed',
  NETWORK_ERROR: 'connectionFailed',
  NOT_CONNECTED: 'connectionFailed',
  DEVICE_LINK_NOT_CONNECTED: 'connectionFailed',
  REQUEST_TIMEOUT: 'requestTimedOut',
  INVOKE_TIMEOUT: 'requestTimedOut',
  DEVICE_LINK_TIMEOUT: 'requestTimedOut',
  SHARED_TASK_HOST_LIMIT: 'hostLimit',
  SHARED_TASK_JOIN_LIMIT: 'joinLimit',
  SHARED_TASK_GUEST_LIMIT: 'guestLimit',
  CHANNEL_NOT_ALLOWED: 'upgrade',
  DEVICE_LINK_CHANNEL_NOT_ALLOWED: 'upgrade',
  VERSION_MISMATCH: 'upgrade',
  DEVICE_LINK_VERSION_MISMATCH: 'upgrade',
  UNSUPPORTED_CAPABILITY: 'upgrade',
  SKEIN_SHARING_OFF: 'networkOff',
  SKEIN_SHARING_SERVICES_UNAVAILABLE: 'connectionFailed',
}
/** An invitation that leads nowhere is no task that has ended. */
const JOIN_KEYS: Record<string, string> = { NOT_FOUND: 'invitationUnavailable', PERMISSION_DENIED: 'invitationRenew' }

/**
 * Anchored at the start, with room for the wrapper that Electron puts around a remote error.
 * "[NOT_FOUND] gone" yields NOT_FOUND; "what [NOT_FOUND] means" yields nothing.
 */
const CODE_IN_MESSAGE = /^(?:Error invoking remote method '[^']*': Error: )?\[([A-Z0-9_]+)\]/

/** The text that says what went wrong, and what to do. */
export function sharedTaskErrorKey(error: unknown, context: SharedTaskErrorContext = 'operation'): string {
  const code = codeOf(error)
  // The later spread wins, so joining rewords two codes and shares the rest.
  const keys = context === 'join' ? { ...KEYS, ...JOIN_KEYS } : KEYS
  // Asking for own keys keeps a code such as "toString" from finding an inherited member; it
  // becomes 'retry', as does an empty code.
  return `sharedTask.${Object.hasOwn(keys, code) ? keys[code] : 'retry'}`
}

/**
 * IPC_ERROR names the channel and not the cause, so the message is searched instead. Null and
 * other non-records end as an empty code.
 */
function codeOf(error: unknown): string {
  const { code, message } = error instanceof Error ? (error as Error & { code?: unknown }) : (asRecord(error) ?? {})
  if (typeof code === 'string' && code && code !== 'IPC_ERROR') return code
  return (typeof message === 'string' && CODE_IN_MESSAGE.exec(message)?.[1]) || ''
}
