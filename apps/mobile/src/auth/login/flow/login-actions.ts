/*
 * Carries out the requests of the login screen against the auth service and moves the login state
 * on with the answers. Each request gets its own mark on the core, and show and finish check that
 * mark before they change anything, so the newest request wins. Realm, tickets and a held login
 * pass from step to step through core.login, and a step whose ticket is gone fails as superseded.
 * Going back takes another way: it steps the flow, which makes the running requests stale.
 */
import type { OwnerToken } from '@/lib/owner-guard'
import type { AuthRealm } from '../../account-key'
import { BUILD_AUTH_REGION } from '../../build-config'
import type { ZephynAuthClient } from '../../service/auth-api'
import { authCodeError, authErrorCode } from '../../service/auth-api-error'
import type { LoginOutcome } from '../../service/auth-schemas'
import type { SessionCore } from '../../session/session-core'
import { startBrowserAuthorization } from './browser-sign-in'
import { type AuthFlowEvent, type LoginAction, reduceAuthFlow } from './login-flow'
import { ssoOrgDiscoveryToMethods } from './login-methods'
import { discoverOrganization, handleLoginOutcome } from './login-outcome'
import { discoverEmailLogin } from './organization-discovery'
import { clearPendingOAuth } from './pending-oauth'
import { rememberSsoOrgIdentifier } from './sso-org-history'

/** One request of the login screen. A newer one makes its results worthless. */
interface ActionRun {
  core: SessionCore
  flow: OwnerToken
  client: ZephynAuthClient
  /** Shows the next step, unless the user went on to something else. */
  show(event: AuthFlowEvent): void
  /** Takes an outcome on, unless the user went on to something else. */
  finish(outcome: LoginOutcome, options?: { skipOrganizationDiscovery?: boolean }): Promise<void>
}

/** Completes when the action is done; a failure stands in `authError`. */
export async function dispatchLoginAction(core: SessionCore, action: LoginAction): Promise<void> {
  if (action.type === 'back') return returnToFirstStep(core)
  // Symbols are unique even with equal descriptions, so two requests of the same type are told
  // apart.
  const turn = Symbol(action.type)
  core.currentAction = turn
  // Withdraws a first-step load under way; that load then leaves isBusy alone, and this request
  // resets it.
  core.loginEntry = null
  const flow = core.captureFlow()
  const isCurrent = () => flow.isCurrent() && core.currentAction === turn
  const check = () => {
    if (!isCurrent()) throw authCodeError('AUTH_FLOW_SUPERSEDED')
  }
  core.update({ isBusy: true, authError: null })
  try {
    // Until a step has chosen another realm, requests go to the region of the build.
    const client = await core.clientFor(core.login.realm ?? BUILD_AUTH_REGION)
    check()
    await runAction(action, {
      core,
      flow,
      client,
      show(event) {
        check()
        core.update({ loginState: reduceAuthFlow(core.current.loginState, event) })
      },
      finish(outcome, options) {
        check()
        return handleLoginOutcome(core, outcome, flow, options)
      },
    })
  } catch (error) {
    const code = authErrorCode(error)
    // Closing the browser steps the flow itself; that the user did so is still this action's result.
    const isOwnCancel = code === 'USER_CANCELLED' && core.currentAction === turn
    if (isCurrent() || isOwnCancel) core.update({ authError: code })
  } finally {
    // A replaced request must not reset the flag, since the newer one may still be running.
    if (isCurrent()) core.update({ isBusy: false })
  }
}

async function runAction(action: Exclude<LoginAction, { type: 'back' }>, run: ActionRun): Promise<void> {
  const { core, flow, client, show, finish } = run
  const { login } = core
  // Read once, so that the arguments of the request and the event that follows it come from the
  // same step.
  const { loginState } = core.current
  switch (action.type) {
    case 'password-login':
      return finish(await client.loginPassword(action.username, action.password))
    case 'discover':
      return discoverEmail(run, action.email)
    case 'discover-organization': {
      const { region, discovery } = await discoverOrganization(core, action.identifier.trim())
      const methods = ssoOrgDiscoveryToMethods(discovery)
      show({ type: 'discovery-loaded', email: '', methods })
      // Comes after show, which throws for a replaced request; a late lookup therefore cannot send
      // later requests to its region.
      core.login.realm = region
      void rememberSsoOrgIdentifier(action.identifier)
      return
    }
    case 'request-code': {
      const { kind, identifier, captchaToken } = action
      await client.requestCode(kind, identifier, captchaToken ? { captchaToken } : {})
      return show({ type: 'code-requested', kind, identifier })
    }
    case 'verify-code': {
      // The code is checked against the kind and identifier that this step holds; other steps have
      // no such pair.
      if (loginState?.step !== 'verification-code') throw authCodeError('AUTH_FLOW_SUPERSEDED')
      return finish(await client.verifyCode(loginState.kind, loginState.identifier, action.code))
    }
    case 'start-social-browser':
    case 'start-sso-browser': {
      const isSocial = action.type === 'start-social-browser'
      const request = {
        kind: isSocial ? ('social' as const) : ('sso' as const),
        providerOrConnectionId: isSocial ? action.provider : action.connectionId,
        label: action.label,
        previousState: loginState,
      }
      await startBrowserAuthorization(core, request, flow)
      return
    }
    case 'native-social': {
      const credential = await core.ports.acquireNativeSocialCredential(action.provider)
      return finish(await client.exchangeNativeSocial(action.provider, credential))
    }
    case 'select-account':
      return finish(await client.selectAccount(required(login.loginTicket), action.accountId))
    case 'request-binding-code': {
      const bindType = loginState?.step === 'binding' ? loginState.bindType : ''
      await client.requestBindingCode(required(login.bindTicket), 'contact', action.contact)
      return show({ type: 'binding-code-requested', bindType, contact: action.contact })
    }
    case 'verify-binding': {
      // Only the binding-code-requested event puts a contact into the step. Verifying right after
      // binding_required, before a code was asked for, therefore fails in required.
      const contact = loginState?.step === 'binding' ? loginState.contact : undefined
      return finish(await client.verifyBinding(required(login.bindTicket), 'contact', required(contact), action.code))
    }
    case 'request-sso-verification-code': {
      if (loginState?.step !== 'sso-verification') throw authCodeError('AUTH_FLOW_SUPERSEDED')
      await client.requestSsoVerificationCode(required(login.verificationTicket))
      const { channel, targetMasked } = loginState
      return show({ type: 'sso-verification-code-requested', channel, targetMasked })
    }
    case 'verify-sso-verification':
      return finish(await client.verifySsoVerification(required(login.verificationTicket), action.code))
    case 'confirm-realm': {
      if (loginState?.step !== 'realm-confirmation') throw authCodeError('AUTH_FLOW_SUPERSEDED')
      const { targetRegion, email = '', methods } = loginState
      show({ type: 'discovery-loaded', email, methods })
      // Replaces the whole object, so tickets, account token and held login from before do not
      // carry over into the new realm. The address is noted as handled for the organisation check
      // in completeLogin.
      core.login = { realm: targetRegion, handledEmail: email }
      return
    }
    case 'decline-realm': {
      const held = login.heldLogin
      if (!held) return returnToFirstStep(core)
      // Taken out before it is finished, so a second answer finds nothing held and returns to the
      // first step.
      core.login.heldLogin = undefined
      // Without the skip option completeLogin would look the organisation up again and could ask
      // the same question once more.
      return finish(held, { skipOrganizationDiscovery: true })
    }
  }
}

async function discoverEmail({ core, show }: ActionRun, text: string): Promise<void> {
  // Personal accounts are looked up in the build's own region, even when login.realm names
  // another.
  const buildClient = await core.clientFor(BUILD_AUTH_REGION)
  const { email, region, methods } = await discoverEmailLogin(text, {
    discoverOrganization: (domain) => discoverOrganization(core, domain),
    buildRegion: BUILD_AUTH_REGION,
    discoverPersonal: (address) => buildClient.discover(address),
  })
  if (region === BUILD_AUTH_REGION) {
    show({ type: 'discovery-loaded', email, methods })
    core.login.handledEmail = email
    return
  }
  const providers = core.providers ?? (await buildClient.getProviders())
  // The realm is only proposed here. core.login.realm changes when the user answers with
  // confirm-realm, so until then requests keep their old target.
  show({ type: 'realm-switch-required', targetRegion: region satisfies AuthRealm, email, providers, methods })
}

/** A ticket or contact that an earlier step left; without it that step is gone. */
function required(value: string | undefined): string {
  if (!value) throw authCodeError('AUTH_FLOW_SUPERSEDED')
  return value
}

async function returnToFirstStep(core: SessionCore): Promise<void> {
  core.browserAbandoned = true
  core.currentAction = null
  core.loginEntry = null
  // Steps the flow before the await, so that running requests fail their check and cannot write
  // over the reset below.
  const flow = core.nextFlow()
  core.login = {}
  core.update({ isBusy: true })
  await clearPendingOAuth().catch(() => undefined)
  // A newer flow may have begun during the cleanup; the busy flag and the step then belong to it.
  if (!flow.isCurrent()) return
  const { providers } = core
  // When no provider list has been loaded yet there is no step to show, and keepLoginEntryLoaded
  // takes over the loading.
  const loginState = providers && reduceAuthFlow(null, { type: 'providers-loaded', providers })
  core.update({ isBusy: false, authError: null, loginState })
}
