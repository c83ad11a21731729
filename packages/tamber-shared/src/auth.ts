/**
 * Gives the shapes that login, contact binding and deletion exchange, with a few shared paths and
 * limits. The `type` of a login method decides which other members it has.
 */
export type LoginMethod =
  | { type: 'email_code' }
  | { type: 'phone_code' }
  | { type: 'password' }
  | { type: 'social'; provider: string } // "google", "apple", "wechat"
  | { type: 'sso'; connectionId: string; label: string }
export interface AuthProviders {
  region: 'cn' | 'global'
  methods: LoginMethod[]
}
export interface SsoConnection {
  id: string
  displayName: string
}

export interface BindingContact {
  contact: string
}
export interface DeletionAvailability {
  status: 'available' | 'pending' | 'processing' | 'unavailable'
  graceDays: number
}
export interface DeletionChallenge {
  receiptToken: string
  channel: 'email' | 'phone'
  targetMasked: string
  expiresAt: string
}
/**
 * `acknowledged` admits only true, so a confirmation without it does not type-check.
 */
export interface DeletionConfirmation {
  receiptToken: string
  code: string
  acknowledged: true
}

export const CAPTCHA_CHALLENGE_PAGE_PATH = '/api/auth/captcha'
export const CAPTCHA_REQUIRED = { status: 403, code: 'CAPTCHA_REQUIRED' }
/**
 * 600,000 milliseconds are ten minutes.
 */
export const PENDING_OAUTH_MAX_AGE_MS = 600_000
export const FEATURE_FLAGS_PATH = '/api/me/feature-flags'
