/** The code of a failure: its `code`, else the bracketed code at the start of its message. Never a search inside the text. */
export function remoteErrorCode(error: unknown): string | null {
  const { code, message } = Object(error) as { code?: unknown; message?: unknown }
  if (typeof code === 'string' && code !== 'IPC_ERROR') return code
  const text = String(typeof error === 'string' ? error : (message ?? '')).replace(
    /^Error invoking remote method '[^']*': Error: /,
    '',
  )
  return /^\[([A-Z][A-Z0-9_]*)\]/.exec(text)?.[1] ?? null
}

/** The computer has no such channel, or keeps it from phones: it is older, or somebody else's. */
export function isChannelRefused(error: unknown): boolean {
  const code = remoteErrorCode(error)
  return code === 'CHANNEL_NOT_ALLOWED' || code === 'DEVICE_LINK_CHANNEL_NOT_ALLOWED'
}

export const TRANSIENT_REMOTE_MARKERS = [
  'NOT_CONNECTED',
  'LINK_NOT_OPEN',
  'BACKPRESSURE',
  'DEVICE_LINK_BUSY',
  'INVOKE_TIMEOUT',
  'REQUEST_TIMEOUT',
  'DEVICE_LINK_TIMEOUT',
  'NETWORK_ERROR',
  'SERVICE_UNAVAILABLE',
  'Network request failed',
  'Failed to fetch',
]
export const LASTING_REMOTE_MARKERS = [
  'ACCESS_REVOKED',
  'REMOTE_DISABLED',
  'DEVICE_OFFLINE',
  'DEVICE_UNRESPONSIVE',
  'CHANNEL_NOT_ALLOWED',
  'VERSION_MISMATCH',
  'PAYLOAD_TOO_LARGE',
  'PRECONDITION_FAILED',
  'SESSION_RUNNING',
]
export const TRANSIENT_RETRY_ATTEMPTS = 3
export const transientRetryDelayMs = (attempt: number) => 500 * 2 ** attempt
