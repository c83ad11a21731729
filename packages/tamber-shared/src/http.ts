import { isRecord } from './is-record.ts'

/** Body of every refusal; the client's `ApiError` has `status`, `code` and `details`. */
export interface ServiceErrorBody {
  error: { code: string; message: string; details?: Record<string, unknown> }
}
/** Null for an answer that names none. */
export function refusalCode(answer: unknown): string | null {
  const code = isRecord(answer) && isRecord(answer.error) ? answer.error.code : null
  return typeof code === 'string' && /^[A-Z0-9_]{1,80}$/.test(code) ? code : null
}

export const REFRESHABLE_UNAUTHORIZED_CODES = ['TOKEN_EXPIRED', 'INVALID_TOKEN', 'UNAUTHENTICATED']
export const REJECTED_REFRESH_CODES = [
  'INVALID_REFRESH_TOKEN',
  'REFRESH_TOKEN_EXPIRED',
  'REFRESH_TOKEN_REVOKED',
  'SESSION_REVOKED',
  'DEVICE_MISMATCH',
]
export const REJECTED_PASSPORT_CODES = [
  'INVALID_REFRESH_TOKEN',
  'REFRESH_TOKEN_EXPIRED',
  'REFRESH_TOKEN_REVOKED',
  'SESSION_REVOKED',
]
export const DEVICE_ONLINE_REFUSAL = { status: 409, code: 'ALREADY_EXISTS' }

/** The browser run asks from another origin; the sandbox allows exactly these, for any origin on loopback. */
export const CORS_METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE']
export const CORS_REQUEST_HEADERS = [
  'accept',
  'accept-language',
  'authorization',
  'cache-control',
  'content-type',
  'range',
  'x-chat-actor',
  'x-oss-object-acl',
  'x-skein-applicant',
  'x-skein-authorization',
  'x-skein-content-sha256',
  'x-zephyn-relay-poll-token',
  'x-zephyn-update-channel',
]
export const CORS_RESPONSE_HEADERS = ['content-length', 'content-range', 'date', 'retry-after', 'x-request-id']
