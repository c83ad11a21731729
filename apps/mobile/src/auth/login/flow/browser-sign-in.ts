/*
 * Opens the system browser for an OAuth sign-in with PKCE and turns the link that comes back into
 * a login outcome. The start stores a pending record before the browser opens; the completion
 * reads that record by its state, exchanges the code and passes the answer to handleLoginOutcome.
 * The flow token, the current action and browserAbandoned on the core decide whether a late result
 * still counts. Callers that bring the same state share one completion.
 */
import type { OwnerToken } from '@/lib/owner-guard'
import { parseUrl } from '@/lib/parse-url'
import { BUILD_AUTH_REGION, MOBILE_REDIRECT_URL } from '../../build-config'
import { AuthApiError, authCodeError, authErrorCode } from '../../service/auth-api-error'
import type { AuthBrowserResult, SessionCore } from '../../session/session-core'
import { resetMobileSessionRealm } from '../../session-realm'
import { type LoginFlowState, reduceAuthFlow } from './login-flow'
import { handleLoginOutcome } from './login-outcome'
import { createPkcePair, createState, matchesOAuthCallbackUrl, parseOAuthCallbackUrl } from './oauth-callback'
import {
  clearPendingOAuth,
  type PendingOAuth,
  pendingOAuthWrites,
  readPendingOAuth,
  writePendingOAuth,
} from './pending-oauth'

export interface BrowserAuthorization {
  kind: 'social' | 'sso'
  providerOrConnectionId: string
  label: string
  previousState: LoginFlowState
}

/**
 * Signs in through the system's browser. True when the sign-in completed, still waits for the browser or was replaced by
 * a newer action; false when the flow moved on or no browser opened. Fails when the user closed the browser.
 */
export async function startBrowserAuthorization(
  core: SessionCore,
  request: BrowserAuthorization,
  flow: OwnerToken,
): Promise<boolean> {
  const { kind, providerOrConnectionId, label, previousState } = request
  // Taken before the first await, to tell later whether a newer action has replaced this one
  // within the same flow.
  const action = core.currentAction
  const realm = core.login.realm ?? BUILD_AUTH_REGION
  const deviceId = await core.requireDeviceId()
  const client = await core.clientFor(realm, deviceId)
  const { codeVerifier, codeChallenge } = await createPkcePair()
  flow.check()
  const state = createState()
  const createdAt = core.ports.clock.now()
  const additionalAccount = core.current.addingAccount
  // The record must exist before the browser opens: the completion takes the verifier, realm and
  // device id from it and from nowhere else.
  await writePendingOAuth({ codeVerifier, deviceId, state, createdAt, label, realm, additionalAccount })
  flow.check()

  // Lifts the mark that an earlier abandoned attempt left, or the callback of this one would be
  // refused.
  core.browserAbandoned = false
  core.update({ loginState: reduceAuthFlow(previousState, { type: 'browser-started', label }) })
  let result: AuthBrowserResult
  try {
    const url = client.buildAuthorizeUrl({
      kind,
      providerOrConnectionId,
      redirectUri: MOBILE_REDIRECT_URL,
      codeChallenge,
      state,
    })
    result = await core.ports.openAuthSession(url, MOBILE_REDIRECT_URL)
  } catch (error) {
    if (flow.isCurrent() && core.currentAction === action) core.update({ authError: authErrorCode(error) })
    return false
  }
  if (!flow.isCurrent()) return false
  if (core.currentAction !== action) return true
  if (result.type === 'success') await completeOAuthCallback(core, result.url, flow)
  if (result.type === 'cancel') await cancelBrowserSignIn(core)
  return true
}

async function cancelBrowserSignIn(core: SessionCore): Promise<never> {
  // Set before the flow is stepped, so that a link which still arrives is refused by
  // completeOAuthCallback.
  core.browserAbandoned = true
  const flow = core.nextFlow()
  // With the flow stepped, the action that opened the browser no longer counts as current and will
  // not reset the busy flag itself.
  core.update({ isBusy: false })
  try {
    await clearPendingOAuth()
  } catch (error) {
    flow.check()
    showCallbackFailure(core, authErrorCode(error))
    throw error
  }
  flow.check()
  core.login.realm = undefined
  core.update({ loginState: null })
  // Thrown even when the cleanup went well: dispatchLoginAction turns it into authError as long as
  // its action has not been replaced.
  throw authCodeError('USER_CANCELLED')
}

function showCallbackFailure(core: SessionCore, code: string): void {
  core.update({ loginState: { step: 'error', code, recoverTo: 'identifier' }, authError: code })
}

/** Finishes the sign-in behind a link from the browser. The same link may arrive twice, and after a restart. */
export async function completeOAuthCallback(
  core: SessionCore,
  url: string,
  flow: OwnerToken = core.captureFlow(),
): Promise<void> {
  if (core.browserAbandoned) throw authCodeError('AUTH_FLOW_SUPERSEDED')
  if (!matchesOAuthCallbackUrl(url, MOBILE_REDIRECT_URL)) throw authCodeError('INVALID_AUTH_CODE')
  const state = parseUrl(url)?.searchParams.get('state')
  if (!state) throw authCodeError('STATE_MISMATCH')
  // Gives the completion already started for this state, or null. It is asked again after the read
  // below, because another caller with the same link may get ahead during that await.
  const running = () => {
    const completion = core.callbackCompletion
    const counts = !core.browserAbandoned && flow.isCurrent() && completion?.flow.isCurrent()
    return counts && completion?.state === state ? completion.promise : null
  }
  const earlier = running()
  if (earlier) return earlier

  // If this number has changed once the read is over, the record just read is treated as outdated.
  const writes = pendingOAuthWrites()
  let record: PendingOAuth
  try {
    record = await readPendingOAuth(core.ports.clock.now(), state)
  } catch (error) {
    const joined = running()
    if (joined) return joined
    await dropUnusableRecord(core, flow, writes, authErrorCode(error))
    throw error
  }
  // From here to the assignment of callbackCompletion the path that goes on has no await, so two
  // callers cannot both start an exchange of the same code.
  const joined = running()
  if (joined) return joined
  flow.check()
  if (core.browserAbandoned || writes !== pendingOAuthWrites()) throw authCodeError('AUTH_FLOW_SUPERSEDED')
  // A record begun while adding an account is dropped once that mode is off, instead of being
  // finished as an ordinary sign-in.
  if (record.additionalAccount && !core.current.addingAccount) {
    core.browserAbandoned = true
    await clearPendingOAuth()
    throw authCodeError('AUTH_FLOW_SUPERSEDED')
  }

  // Withdraws a first-step load that may be under way, so that it cannot put its step over this
  // sign-in.
  core.loginEntry = null
  const promise = runCompletion(core, url, record, flow)
  const completion = { flow, state, promise }
  core.callbackCompletion = completion
  // Only a failure empties the slot, and only its own. A completion that succeeded stays, so the
  // same link arriving again in this flow gets the settled promise and not a second exchange.
  promise.catch(() => {
    if (core.callbackCompletion === completion) core.callbackCompletion = null
  })
  return promise
}

/** The screen waits for a browser whose sign-in can no longer be finished: let the user start again. */
async function dropUnusableRecord(core: SessionCore, flow: OwnerToken, writes: number, code: string): Promise<void> {
  const isWaiting = core.current.loginState?.step === 'browser-redirect'
  const isUnchanged = writes === pendingOAuthWrites() && flow.isCurrent() && !core.browserAbandoned
  // With another code, another step on screen or a record written since the read, storage and
  // screen stay as they are.
  if (code !== 'INVALID_AUTH_CODE' || !isWaiting || !isUnchanged) return
  await clearPendingOAuth().catch(() => undefined)
  if (flow.isCurrent() && !core.browserAbandoned) core.update({ loginState: null, authError: code })
}

async function runCompletion(core: SessionCore, url: string, record: PendingOAuth, flow: OwnerToken): Promise<void> {
  const action = core.currentAction
  // Tells a link without a usable code from a failure later on; showCompletionFailure treats the
  // two differently.
  let isParsed = false
  core.update({ isBusy: true })
  try {
    const { code } = parseOAuthCallbackUrl(url)
    isParsed = true
    // Uses the realm and device id of the record, not the present ones, because the authorization
    // was started with those.
    const client = await core.clientFor(record.realm, record.deviceId).catch(() => {
      throw new AuthApiError('ORG_REALM_UNAVAILABLE', 503, 'Unable to load the enterprise auth region manifest')
    })
    flow.check()
    // Set only after the check, so an outdated completion cannot change the realm. It must precede
    // handleLoginOutcome, which commits the session under this realm.
    core.login.realm = record.realm
    const outcome = await client.exchangeAuthorizationCode(code, record.codeVerifier)
    flow.check()
    core.update({ deviceId: record.deviceId })
    await handleLoginOutcome(core, outcome, flow)
    flow.check()
    if (core.currentAction === action) core.currentAction = null
    core.update({ authError: null })
  } catch (error) {
    if (flow.isCurrent()) await showCompletionFailure(core, error, isParsed, action, flow)
    throw error
  } finally {
    if (flow.isCurrent()) core.update({ isBusy: false })
  }
}

async function showCompletionFailure(
  core: SessionCore,
  error: unknown,
  isParsed: boolean,
  action: symbol | null,
  flow: OwnerToken,
): Promise<void> {
  const code = authErrorCode(error)
  // The link itself was unusable, so the attempt is over: the record goes and the error step is
  // shown. If the cleanup fails too, its code is shown instead.
  if (!isParsed) {
    if (core.currentAction === action) core.currentAction = null
    core.browserAbandoned = true
    const failed = await clearPendingOAuth().then(
      () => code,
      (failure) => authErrorCode(failure),
    )
    flow.check()
    showCallbackFailure(core, failed)
    return
  }
  // The code or record is of no more use, so the realm and step are reset; the null step lets
  // keepLoginEntryLoaded load the first one again. For other codes this function leaves the record
  // in place.
  if (code === 'INVALID_AUTH_CODE') {
    await clearPendingOAuth().catch(() => undefined)
    flow.check()
    core.login.realm = undefined
    if (!core.current.addingAccount) resetMobileSessionRealm()
    core.update({ loginState: null })
  }
  core.update({ authError: code })
}
