import { REFRESHABLE_UNAUTHORIZED_CODES, REJECTED_PASSPORT_CODES, REJECTED_REFRESH_CODES } from 'tamber-shared/http'
import { errorCode } from '@/lib/coded-error'

/** The service refused a refresh token for good. "DEVICE_MISMATCH" among them says that it belongs to another phone. */
export function isRejectedRefresh(error: unknown): boolean {
  return REJECTED_REFRESH_CODES.includes(errorCode(error) ?? '')
}

export function isDeviceMismatch(error: unknown): boolean {
  return errorCode(error) === 'DEVICE_MISMATCH'
}

export function isDefinitivePassportSessionError(error: unknown): boolean {
  return REJECTED_PASSPORT_CODES.includes(errorCode(error) ?? '')
}

/** After this refusal one new access token and one repeat make sense. */
export function isRefreshableUnauthorizedCode(code: string): boolean {
  return REFRESHABLE_UNAUTHORIZED_CODES.includes(code)
}
