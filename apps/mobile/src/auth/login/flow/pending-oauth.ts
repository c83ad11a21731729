import { PENDING_OAUTH_MAX_AGE_MS } from 'tamber-shared/auth'
import { CodedError } from '@/lib/coded-error'
import { asRecord, parseJson } from '@/lib/read-record'
import { type AuthRealm, isAuthRealm } from '../../account-key'
import { deleteSecureItem, getSecureItem, setSecureItem } from '../../secure-storage'
import { authCodeError } from '../../service/auth-api-error'

const PENDING_OAUTH_KEY = 'zephyn.mobile.auth.pendingOAuth.v1'

/** A sign-in that waits in the browser. It is stored before the browser opens, since the system may end the app meanwhile. */
export interface PendingOAuth {
  codeVerifier: string
  deviceId: string
  state: string
  createdAt: number
  /** What the browser sign-in goes to, shown while waiting. */
  label: string
  realm: AuthRealm
  additionalAccount: boolean
}

export class ExpiredPendingOAuthError extends CodedError {
  constructor() {
    super('INVALID_AUTH_CODE')
  }
}

let writes = 0

/** Changes with every write: tells whether the record was replaced while it was read. */
export function pendingOAuthWrites(): number {
  return writes
}

export function writePendingOAuth(record: PendingOAuth): Promise<void> {
  writes++
  return setSecureItem(PENDING_OAUTH_KEY, JSON.stringify(record))
}

export function clearPendingOAuth(): Promise<void> {
  writes++
  return deleteSecureItem(PENDING_OAUTH_KEY)
}

export async function readPendingOAuth(now: number, expectedState?: string): Promise<PendingOAuth> {
  const record = asRecord(parseJson((await getSecureItem(PENDING_OAUTH_KEY)) ?? ''))
  const { codeVerifier, deviceId, state, createdAt, label, realm } = record ?? {}
  if (
    typeof codeVerifier !== 'string' ||
    typeof deviceId !== 'string' ||
    typeof state !== 'string' ||
    typeof label !== 'string' ||
    typeof createdAt !== 'number' ||
    !isAuthRealm(realm)
  )
    throw authCodeError('INVALID_AUTH_CODE')
  if (expectedState !== undefined && expectedState !== state) throw authCodeError('STATE_MISMATCH')
  if (now - createdAt > PENDING_OAUTH_MAX_AGE_MS) throw new ExpiredPendingOAuthError()
  return {
    codeVerifier,
    deviceId,
    state,
    createdAt,
    label,
    realm,
    additionalAccount: record?.additionalAccount === true,
  }
}
