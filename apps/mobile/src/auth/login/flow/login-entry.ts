import { BUILD_AUTH_REGION } from '../../build-config'
import { authErrorCode } from '../../service/auth-api-error'
import type { SessionCore } from '../../session/session-core'
import { reduceAuthFlow } from './login-flow'
import { clearPendingOAuth, ExpiredPendingOAuthError, type PendingOAuth, readPendingOAuth } from './pending-oauth'

/**
 * Loads the first step of the login screen: the ways to sign in, or the wait for a browser in which a sign-in was under
 * way when the app ended. True when a step was set.
 */
async function loadLoginEntry(core: SessionCore): Promise<boolean> {
  const flow = core.captureFlow()
  const entry = Symbol('login entry')
  core.loginEntry = entry
  const isCurrent = () => flow.isCurrent() && core.loginEntry === entry
  core.update({ isBusy: true })
  try {
    const pending = await readResumablePendingOAuth(core)
    if (!isCurrent()) return false
    if (pending && !core.browserAbandoned) {
      core.update({ loginState: { step: 'browser-redirect', label: pending.label } })
      return true
    }
    const providers = core.providers ?? (await (await core.clientFor(BUILD_AUTH_REGION)).getProviders())
    if (!isCurrent()) return false
    core.providers = providers
    core.update({ loginState: reduceAuthFlow(core.current.loginState, { type: 'providers-loaded', providers }) })
    return true
  } catch (error) {
    if (isCurrent()) {
      core.entryFailedInFlow = core.flows.value
      core.update({ authError: authErrorCode(error) })
    }
    return false
  } finally {
    if (isCurrent()) {
      core.loginEntry = null
      core.update({ isBusy: false })
    }
  }
}

/** Loads the first step whenever the login screen has none to show. After a failure it waits for the user to ask again. */
export function keepLoginEntryLoaded(core: SessionCore): () => void {
  const follow = () => {
    const { initialized, user, addingAccount, loginState, isBusy } = core.current
    const isShown = initialized && (user === null || addingAccount)
    const isMissing = loginState === null && !isBusy && core.entryFailedInFlow !== core.flows.value
    if (isShown && isMissing) void loadLoginEntry(core)
  }
  const unsubscribe = core.state.subscribe(follow)
  follow()
  return unsubscribe
}

async function readResumablePendingOAuth(core: SessionCore): Promise<PendingOAuth | null> {
  let pending: PendingOAuth
  try {
    pending = await readPendingOAuth(core.ports.clock.now())
  } catch (error) {
    if (authErrorCode(error) !== 'INVALID_AUTH_CODE') throw error
    if (error instanceof ExpiredPendingOAuthError) await clearPendingOAuth()
    return null
  }
  if (!pending.additionalAccount || core.current.addingAccount) return pending
  // Begun while adding an account, which the end of the app has ended too.
  core.browserAbandoned = true
  await clearPendingOAuth()
  return null
}
