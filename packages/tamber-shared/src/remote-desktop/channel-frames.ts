/*
 * Decides which remote desktop requests may travel as frames of their own, and reads request and
 * reply frames. A request frame passes three checks in order: its outer shape, the parser in
 * requests.ts, and the list of allowed operations. A frame of another type or with a bad id gives
 * null in both directions.
 */
import { isRecord } from '../is-record.ts'
import { parseRemoteDesktopRequest, type RemoteDesktopRequest } from './requests.ts'

/** What may also travel as a frame of its own, past the calls: short orders that wait for nothing. */
export const REMOTE_DESKTOP_CHANNEL_OPS: readonly string[] = [
  ...['control', 'presentation', 'hostMute', 'privacyScreen', 'windowAction'],
  ...['displayModes', 'clipboardSync', 'clipboardVersion', 'screenShape'],
]
export const REMOTE_DESKTOP_CHANNEL_MAX_ID_CHARS = 64
export const REMOTE_DESKTOP_CHANNEL_MAX_BYTES = 32_768
export const REMOTE_DESKTOP_CHANNEL_TIMEOUT_MS = 8_000

export type RemoteDesktopChannelReply =
  { type: 'reply'; id: string; ok: true; result: unknown } | { type: 'reply'; id: string; ok: false; error: string }

const FAILURE = /^[A-Z][A-Z0-9_]{0,63}$/

export const isRemoteDesktopChannelId = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= REMOTE_DESKTOP_CHANNEL_MAX_ID_CHARS && /^[A-Za-z0-9_-]+$/.test(value)

/**
 * One allowed operation is narrowed by its action: windowAction passes with 'desktop' but not with
 * 'list'.
 */
export const isRemoteDesktopChannelRequest = (request: RemoteDesktopRequest): boolean =>
  REMOTE_DESKTOP_CHANNEL_OPS.includes(request.op) && !(request.op === 'windowAction' && request.action === 'list')

/** Null for another kind of frame; throws "INVALID_REQUEST" for a request that may not come this way. */
export function parseRemoteDesktopChannelRequest(
  value: unknown,
): { type: 'request'; id: string; request: RemoteDesktopRequest } | null {
  if (!isRecord(value) || value.type !== 'request' || !isRemoteDesktopChannelId(value.id)) return null
  // Errors of this parser pass through with their own codes, before the operation is tested.
  const request = parseRemoteDesktopRequest(value.request)
  if (isRemoteDesktopChannelRequest(request)) return { type: 'request', id: value.id, request }
  throw Object.assign(new Error('[INVALID_REQUEST] Not by a frame'), { code: 'INVALID_REQUEST' })
}

export function parseRemoteDesktopChannelReply(value: unknown): RemoteDesktopChannelReply | null {
  if (!isRecord(value) || value.type !== 'reply' || !isRemoteDesktopChannelId(value.id)) return null
  const { id, ok, result, error } = value
  // Nothing but the boolean true is success; the text 'true' goes on to the failure below.
  if (ok === true) return { type: 'reply', id, ok, result }
  // An error that does not look like a code, such as 'no' in small letters, is replaced, so a
  // failed reply has a code in every case.
  const isCode = typeof error === 'string' && FAILURE.test(error)
  return { type: 'reply', id, ok: false, error: isCode ? error : 'DESKTOP_REQUEST_FAILED' }
}
