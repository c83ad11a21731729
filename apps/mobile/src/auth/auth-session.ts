import type { AuthContext } from './auth-context'
import { MOBILE_REDIRECT_URL } from './build-config'
import { keepLoginEntryLoaded } from './login/flow/login-entry'
import { matchesOAuthCallbackUrl } from './login/flow/oauth-callback'
import {
  clearAccountDeletionReceipt,
  confirmAccountDeletion,
  getAccountDeletionAvailability,
  getAccountDeletionStatus,
  requestAccountDeletionChallenge,
} from './session/account-deletion'
import {
  beginAddAccount,
  cancelAddAccount,
  resumeAddingAccount,
  switchAccount,
  syncSavedAccounts,
} from './session/account-switch'
import { authenticatedFetch } from './session/authenticated-fetch'
import { type AuthSessionPorts, SessionCore, type SessionState } from './session/session-core'
import { logout } from './session/session-end'
import { getSessionAccessToken, refreshSession } from './session/session-refresh'
import { revalidateWhileUnconfirmed } from './session/session-revalidation'
import { restoreSession } from './session/session-start'

type AuthOperations = Pick<
  AuthContext,
  {
    [Key in keyof AuthContext]: AuthContext[Key] extends (...args: never[]) => unknown ? Key : never
  }[keyof AuthContext]
>

/** The signed-in session of the app, from its start to its disposal. */
export class AuthSession {
  readonly core: SessionCore
  readonly operations: AuthOperations
  /** Settles when the session of the last run has been looked at. */
  readonly started: Promise<void>
  private readonly endings: (() => void)[]

  constructor(ports: AuthSessionPorts) {
    const core = new SessionCore(ports)
    this.core = core
    this.operations = {
      clearAuthError: () => core.update({ authError: null }),
      // Who is signed in doesn't wait for the ways to sign in.
      dispatchLoginAction: async (action) =>
        (await import('./login/flow/login-actions')).dispatchLoginAction(core, action),
      getAccessToken: () => getSessionAccessToken(core),
      refreshAccessToken: () => refreshSession(core),
      apiFetch: (path, options) => authenticatedFetch(core, path, options),
      logout: () => logout(core),
      syncSavedAccounts: () => syncSavedAccounts(core),
      switchAccount: (accountKey) => switchAccount(core, accountKey),
      beginAddAccount: () => beginAddAccount(core),
      cancelAddAccount: () => cancelAddAccount(core),
      getAccountDeletionStatus: () => getAccountDeletionStatus(core),
      clearAccountDeletionReceipt: () => clearAccountDeletionReceipt(core),
      getAccountDeletionAvailability: () => getAccountDeletionAvailability(core),
      requestAccountDeletionChallenge: () => requestAccountDeletionChallenge(core),
      confirmAccountDeletion: (input) => confirmAccountDeletion(core, input),
      consumeAccountDeletionRestored: () => core.update({ accountDeletionRestored: false }),
    }
    this.started = restoreSession(core)
    this.endings = [revalidateWhileUnconfirmed(core), keepLoginEntryLoaded(core)]
  }

  /** Takes a link that opened the app, when it is the browser's answer to a sign-in. */
  async receiveLink(url: string): Promise<boolean> {
    if (!matchesOAuthCallbackUrl(url, MOBILE_REDIRECT_URL)) return false
    await this.started
    if (this.core.ports.browserEndsApp) await resumeAddingAccount(this.core)
    // Whatever it comes to stands in the session's state.
    const complete = async () => (await import('./login/flow/browser-sign-in')).completeOAuthCallback(this.core, url)
    await complete().catch(() => undefined)
    return true
  }

  dispose(): void {
    for (const end of this.endings) end()
    this.core.nextSession()
    this.core.nextFlow()
    this.core.disposed = true
  }
}

/** The record that the app reads; `operations` are the same functions for the session's whole life. */
export function authContextOf(state: SessionState, operations: AuthOperations): AuthContext {
  const { accessToken: _token, addingAccount: _adding, restorePending: _pending, ...shown } = state
  return { ...shown, isAuthenticated: state.user !== null, ...operations }
}
