import { CodedError, errorCode } from '@/lib/coded-error'

/** Every failure of the auth service. Codes are upper case; callers never read the message. */
export class AuthApiError extends CodedError {
  /** 0 when no answer arrived. */
  readonly statusCode: number
  /** After a refusal for too many requests: the time before which another one is pointless. */
  readonly retryAt?: number
  /** What the service called a refusal that the client names itself. */
  readonly serverCode?: string
  readonly requestId?: string

  constructor(
    code: string,
    statusCode: number,
    message: string,
    retryAt?: number,
    serverCode?: string,
    requestId?: string,
  ) {
    super(code, message)
    this.name = 'AuthApiError'
    this.statusCode = statusCode
    if (retryAt !== undefined) this.retryAt = retryAt
    if (serverCode !== undefined) this.serverCode = serverCode
    if (requestId !== undefined) this.requestId = requestId
  }
}

export function authCodeError(code: string): CodedError {
  return new CodedError(code)
}

const CANCEL_CODES = ['ERR_REQUEST_CANCELED', 'ERR_WECHAT_CANCELLED', 'SIGN_IN_CANCELLED']

/** Any failure as the one code that the login screen has a text for. */
export function authErrorCode(error: unknown): string {
  const code = errorCode(error)
  if (code !== null) return !(error instanceof AuthApiError) && CANCEL_CODES.includes(code) ? 'USER_CANCELLED' : code
  if (error instanceof Error && /^[A-Z][A-Z0-9_]+$/.test(error.message)) return error.message
  return 'AUTH_REQUEST_FAILED'
}
