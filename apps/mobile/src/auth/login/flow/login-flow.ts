import type { AuthProviders, LoginMethod } from 'tamber-shared/auth'
import type { AuthRealm } from '../../account-key'
import type { CodeKind } from '../../service/auth-api'
import type { LoginOutcome, Membership } from '../../service/auth-schemas'

/** Where a sign-in stands; null before the first step and after a cancelled flow. */
export type LoginFlowState = LoginFlowStep | null
export type LoginFlowStep =
  | { step: 'identifier'; providers: AuthProviders }
  | {
      step: 'realm-confirmation'
      targetRegion: AuthRealm
      email?: string
      /** The user may also go on with the personal account that was just signed in. */
      personalLoginAvailable?: true
      providers: AuthProviders
      methods: LoginMethod[]
    }
  | { step: 'method-choice'; email: string; methods: LoginMethod[] }
  | { step: 'verification-code'; kind: CodeKind; identifier: string }
  | { step: 'browser-redirect'; label: string }
  | { step: 'binding'; bindType: string; codeRequested: boolean; contact?: string }
  | { step: 'sso-verification'; channel: string; targetMasked: string; codeRequested: boolean }
  | { step: 'account-selection'; accounts: Membership[] }
  | { step: 'error'; code: string; recoverTo: 'identifier' }
  | { step: 'completed'; membership: Membership }

export type AuthFlowEvent =
  | { type: 'providers-loaded'; providers: AuthProviders }
  | {
      type: 'realm-switch-required'
      targetRegion: AuthRealm
      email?: string
      personalLoginAvailable?: boolean
      providers: AuthProviders
      methods: LoginMethod[]
    }
  | { type: 'discovery-loaded'; email: string; methods: LoginMethod[] }
  | { type: 'code-requested'; kind: CodeKind; identifier: string }
  | { type: 'browser-started'; label: string }
  | { type: 'binding-code-requested'; bindType: string; contact: string }
  | { type: 'sso-verification-code-requested'; channel: string; targetMasked: string }
  | { type: 'failed'; code: string; recoverTo: 'identifier' }
  | { type: 'outcome'; outcome: LoginOutcome }

/** The next step follows from the event alone. */
export function reduceAuthFlow(_previous: LoginFlowState, event: AuthFlowEvent): LoginFlowStep {
  switch (event.type) {
    case 'providers-loaded':
      return { step: 'identifier', providers: event.providers }
    case 'realm-switch-required': {
      const { targetRegion, email, personalLoginAvailable, providers, methods } = event
      return {
        step: 'realm-confirmation',
        targetRegion,
        ...(email !== undefined && { email }),
        ...(personalLoginAvailable && { personalLoginAvailable }),
        providers,
        methods,
      }
    }
    case 'discovery-loaded':
      return { step: 'method-choice', email: event.email, methods: event.methods }
    case 'code-requested':
      return { step: 'verification-code', kind: event.kind, identifier: event.identifier }
    case 'browser-started':
      return { step: 'browser-redirect', label: event.label }
    case 'binding-code-requested':
      return { step: 'binding', bindType: event.bindType, codeRequested: true, contact: event.contact }
    case 'sso-verification-code-requested': {
      const { channel, targetMasked } = event
      return { step: 'sso-verification', channel, targetMasked, codeRequested: true }
    }
    case 'failed':
      return { step: 'error', code: event.code, recoverTo: event.recoverTo }
    case 'outcome':
      return stepOfOutcome(event.outcome)
  }
}

function stepOfOutcome(outcome: LoginOutcome): LoginFlowStep {
  switch (outcome.status) {
    case 'ok':
      return { step: 'completed', membership: outcome.membership }
    case 'select_account':
      return { step: 'account-selection', accounts: outcome.accounts }
    case 'sso_verification_required': {
      const { channel, targetMasked } = outcome
      return { step: 'sso-verification', channel, targetMasked, codeRequested: false }
    }
    case 'binding_required':
      return { step: 'binding', bindType: outcome.bindType, codeRequested: false }
  }
}

/** What the login screen asks for. Those after the first five belong to the steps that follow the first screen. */
export type LoginAction =
  | { type: 'password-login'; username: string; password: string }
  | { type: 'discover'; email: string }
  /** Refused with "CAPTCHA_REQUIRED", the same request is repeated with the token that the captcha gave. */
  | { type: 'request-code'; kind: CodeKind; identifier: string; captchaToken?: string }
  | { type: 'start-social-browser'; provider: string; label: string }
  | { type: 'native-social'; provider: string }
  /** Looks an organisation up by the identifier that the user typed and shows its ways to sign in. */
  | { type: 'discover-organization'; identifier: string }
  | { type: 'start-sso-browser'; connectionId: string; label: string }
  | { type: 'verify-code'; code: string }
  | { type: 'select-account'; accountId: string }
  | { type: 'request-binding-code'; contact: string }
  | { type: 'verify-binding'; code: string }
  | { type: 'request-sso-verification-code' }
  | { type: 'verify-sso-verification'; code: string }
  /** Answers of the realm confirmation: the organisation's realm, or the personal account after all. */
  | { type: 'confirm-realm' }
  | { type: 'decline-realm' }
  /** Leaves whatever step the flow is at for the first one. */
  | { type: 'back' }
