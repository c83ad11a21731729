import { createContext, useContext } from 'react'
import type { DeletionAvailability, DeletionChallenge } from 'tamber-shared/auth'
import type { MobileSavedAccount } from './accounts/vault/account-vault-record'
import type { ApiFetchOptions } from './api-fetch'
import type { LoginAction, LoginFlowState } from './login/flow/login-flow'
import type { MobileUser } from './mobile-user'
import type { AccountDeletionStatus } from './service/auth-schemas'

/** The signed-in session as the app sees it; a new record whenever one of its values changes. */
export interface AuthContext {
  /** The stored session has been looked at. False until then, whatever the rest says. */
  initialized: boolean
  /** Also true for a user known from the last run whose session has not been confirmed yet. */
  isAuthenticated: boolean
  isBusy: boolean
  user: MobileUser | null
  deviceId: string | null
  /** Changes with every sign-in, switch and sign-out: whatever belongs to one account is mounted anew. */
  accountGeneration: number

  /** A code for `authErrorText`. */
  authError: string | null
  clearAuthError(): void
  loginState: LoginFlowState
  /** Completes when the action is done; a failure stands in `authError`. */
  dispatchLoginAction(action: LoginAction): Promise<void>

  /** A token that is good for at least half a minute, or null when nobody is signed in. */
  getAccessToken(): Promise<string | null>
  refreshAccessToken(): Promise<string | null>
  /** A request in the name of the account; resolves to the parsed answer. */
  apiFetch<Answer = unknown>(path: string, options: ApiFetchOptions): Promise<Answer>
  /** Signs out of every saved account. */
  logout(): Promise<void>

  savedAccounts: readonly MobileSavedAccount[]
  accountsLoading: boolean
  accountsError: string | null
  syncSavedAccounts(): Promise<void>
  switchAccount(accountKey: string): Promise<void>
  beginAddAccount(): void
  cancelAddAccount(): Promise<void>

  accountDeletionReceipt: string | null
  getAccountDeletionStatus(): Promise<AccountDeletionStatus | null>
  clearAccountDeletionReceipt(): Promise<void>
  getAccountDeletionAvailability(): Promise<DeletionAvailability>
  requestAccountDeletionChallenge(): Promise<DeletionChallenge>
  confirmAccountDeletion(input: { receiptToken: string; code: string }): Promise<AccountDeletionStatus>
  /** The sign-in called off a deletion that was pending; the shell says so once. */
  accountDeletionRestored: boolean
  consumeAccountDeletionRestored(): void
}

export const AuthReactContext = createContext<AuthContext | null>(null)

export function useAuth(): AuthContext {
  const auth = useContext(AuthReactContext)
  if (!auth) throw new Error('useAuth must be used within AuthProvider')
  return auth
}
