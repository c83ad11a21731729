/*
 * Speaks the HTTP interface of the auth service. Each call to the service names a path, a reader
 * and often a body, and hands them to request, which sends, limits the time, parses and sorts out
 * failures. The reader turns unknown JSON into a typed value or throws. Failed transport,
 * unreadable answers and refusals come out as AuthApiError with a code, and some calls then check
 * more, such as the region. Nothing in the client changes after construction, so calls can run
 * side by side.
 */
import type { DeletionAvailability, DeletionChallenge, DeletionConfirmation, LoginMethod } from 'tamber-shared/auth'
import { abortAfter } from '@/lib/abort'
import type { Clock } from '@/lib/clock'
import type { AuthRealm } from '../account-key'
import { recognizeLoginMethods } from '../login/flow/login-methods'
import { AuthApiError } from './auth-api-error'
import { type AuthHttpResponse, authRequestId, readAuthRefusal, retryAfterDeadline } from './auth-response'
import {
  type AccountDeletionStatus,
  type AccountTokenPair,
  type LoginOutcome,
  type Membership,
  type ReadAnswer,
  readAccountDeletionStatus,
  readAccountMemberships,
  readAccountTokenPair,
  readAuthProviders,
  readDeletionAvailability,
  readDeletionChallenge,
  readDesktopAuthorization,
  readDiscoveredMethods,
  readDone,
  readLoginOutcome,
  readMembership,
  readSent,
  readSsoDiscovery,
  readTokenPair,
  type SsoOrgDiscovery,
  type TokenPair,
} from './auth-schemas'

export interface AuthHttpRequest {
  method: 'GET' | 'POST'
  headers: Record<string, string>
  body?: string
  signal?: AbortSignal
}

export interface AuthClientOptions {
  baseUrl: string
  region: AuthRealm
  deviceId: string
  clientType: string
  locale?: string
  /**
   * Has to reject once the signal is aborted: request only waits for this promise, so a time limit
   * works through the signal alone.
   */
  fetch: (url: string, request: AuthHttpRequest) => Promise<AuthHttpResponse>
  /** For one request; 0 means none. */
  timeoutMs?: number
  /**
   * Hears of failed transport, invalid JSON and answers of the wrong shape, with status 0 when
   * none arrived. A readable refusal is not reported.
   */
  onRequestError?: (path: string, status: number, error: unknown) => void
  clock?: Clock
}

/**
 * A missing timeoutMs falls back to the client's option and then to the default, whereas 0
 * switches the limit off; the two must stay distinct.
 */
interface RequestOptions {
  token?: string
  timeoutMs?: number
  signal?: AbortSignal
}

const DEFAULT_TIMEOUT_MS = 15_000
/**
 * Passed with the call itself, so it also takes precedence over a timeoutMs in the client's
 * options.
 */
const DESKTOP_POLL_TIMEOUT_MS = 30_000

export type CodeKind = 'email' | 'phone'
export interface AuthorizeUrlInput {
  kind: 'social' | 'sso'
  providerOrConnectionId: string
  redirectUri: string
  codeChallenge: string
  state: string
}

/** The auth service of one realm. It keeps no session: tokens come with each call. */
export class ZephynAuthClient {
  private readonly options: AuthClientOptions
  private readonly baseUrl: string
  private readonly region: AuthRealm

  constructor(options: AuthClientOptions) {
    this.options = options
    this.baseUrl = options.baseUrl.replace(/\/+$/, '')
    this.region = options.region
  }

  private get device() {
    return { deviceId: this.options.deviceId }
  }
  /**
   * An undefined locale is dropped by JSON.stringify, so the service gets no such field.
   */
  private get identity() {
    const { deviceId, clientType, locale } = this.options
    return { deviceId, clientType, locale }
  }

  async getProviders() {
    const providers = await this.request('/api/auth/providers', readAuthProviders)
    // An answer can be well formed and still come from the deployment of another region; it is
    // refused before anyone uses its providers.
    this.checkRegion(providers.region, `Configured ${this.region} build received ${providers.region} auth deployment`)
    return providers
  }

  loginPassword(username: string, password: string): Promise<LoginOutcome> {
    return this.request('/api/auth/password/login', readLoginOutcome, { username, password, ...this.identity })
  }

  async discover(email: string): Promise<LoginMethod[]> {
    const methods = await this.request('/api/auth/discovery', readDiscoveredMethods, { email })
    const recognized = recognizeOrFail(methods)
    // An empty list is a valid answer and is returned. A list with entries of which none is
    // recognised is an error, since it would otherwise look like an address without any login
    // method.
    if (methods.length > 0 && recognized.length === 0)
      throw new AuthApiError('INVALID_RESPONSE', 200, 'Authentication server returned no recognized login methods')
    return recognized
  }

  async discoverSsoOrg(org: string): Promise<SsoOrgDiscovery> {
    const discovery = await this.request('/api/auth/sso/discovery', readSsoDiscovery, { org })
    // The region is checked first, so that a wrong deployment is not mistaken for an organisation
    // without SSO.
    this.checkRegion(discovery.region, `Queried ${this.region} auth deployment returned ${discovery.region}`)
    if (discovery.connections.length === 0)
      throw new AuthApiError('ORG_SSO_NOT_FOUND', 200, 'Enterprise exists but has no SSO connection enabled')
    return discovery
  }

  async requestCode(kind: CodeKind, identifier: string, options: { captchaToken?: string } = {}): Promise<void> {
    const { locale } = this.options
    // An empty token becomes undefined and is left out of the JSON, instead of being sent as an
    // empty string.
    const captchaToken = options.captchaToken || undefined
    const body = { ...contact(kind, identifier), locale, captchaToken }
    await this.request(`/api/auth/${kind}/request-code`, readSent, body)
  }

  verifyCode(kind: CodeKind, identifier: string, code: string): Promise<LoginOutcome> {
    const body = { ...contact(kind, identifier), code, ...this.identity }
    return this.request(`/api/auth/${kind}/verify-code`, readLoginOutcome, body)
  }

  /**
   * The verifier has to be the one whose challenge went into buildAuthorizeUrl, as PKCE requires;
   * the code alone is not enough.
   */
  exchangeAuthorizationCode(code: string, codeVerifier: string): Promise<LoginOutcome> {
    const body = { grantType: 'authorization_code', code, codeVerifier, ...this.device }
    return this.request('/api/auth/token', readLoginOutcome, body)
  }

  /**
   * The caller's signal ends the poll with USER_CANCELLED and the time limit ends it with
   * REQUEST_TIMEOUT, so a polling loop can tell the two apart.
   */
  pollDesktopAuthorization(pollSecret: string, options: { signal?: AbortSignal } = {}) {
    return this.request(
      '/api/auth/desktop/callback/poll',
      readDesktopAuthorization,
      { pollSecret, ...this.device },
      { timeoutMs: DESKTOP_POLL_TIMEOUT_MS, signal: options.signal },
    )
  }

  exchangeNativeSocial(provider: string, fields: Record<string, string>): Promise<LoginOutcome> {
    // The name comes from the caller; encoded, it cannot lead to another path.
    const path = `/api/auth/social/${encodeURIComponent(provider)}`
    return this.request(path, readLoginOutcome, { ...fields, ...this.identity })
  }

  selectAccount(loginTicket: string, accountId: string): Promise<LoginOutcome> {
    return this.request('/api/auth/select-account', readLoginOutcome, { loginTicket, accountId, ...this.device })
  }

  async requestBindingCode(bindTicket: string, field: string, value: string): Promise<void> {
    // The caller's field becomes the name of the property: "email" with an address gives a body
    // with an email entry. verifyBinding names the contact in the same way.
    const body = { bindTicket, [field]: value, locale: this.options.locale }
    await this.request('/api/auth/binding/request-code', readSent, body)
  }

  verifyBinding(bindTicket: string, field: string, value: string, code: string): Promise<LoginOutcome> {
    const body = { bindTicket, [field]: value, code, ...this.device }
    return this.request('/api/auth/binding/verify', readLoginOutcome, body)
  }

  /** Without a time limit: an answer that is given up takes the next refresh token with it. */
  refresh(refreshToken: string): Promise<TokenPair> {
    return this.request('/api/auth/refresh', readTokenPair, { refreshToken, ...this.device }, { timeoutMs: 0 })
  }

  getAccountMemberships(accountToken: string): Promise<Membership[]> {
    return this.request('/api/auth/account', readAccountMemberships, undefined, { token: accountToken })
  }

  /**
   * Authorised by the account token, not by the access token of a membership; the answer is the
   * token pair for the chosen membership.
   */
  exchangeAccountMembership(accountToken: string, membershipId: string): Promise<TokenPair> {
    return this.request('/api/auth/account/exchange', readTokenPair, { membershipId }, { token: accountToken })
  }

  refreshAccount(accountRefreshToken: string): Promise<AccountTokenPair> {
    const body = { accountRefreshToken, ...this.device }
    // No time limit here either, since giving up the answer would lose the new pair in it.
    return this.request('/api/auth/account/refresh', readAccountTokenPair, body, { timeoutMs: 0 })
  }

  async logoutAccount(accountToken: string): Promise<void> {
    // The empty object counts as a body and makes this a POST; with undefined it would go out as a
    // GET.
    await this.request('/api/auth/account/logout', readDone, {}, { token: accountToken })
  }

  async requestSsoVerificationCode(verificationTicket: string): Promise<void> {
    await this.request('/api/auth/sso/verification/request-code', readSent, { verificationTicket, ...this.device })
  }

  verifySsoVerification(verificationTicket: string, code: string): Promise<LoginOutcome> {
    const body = { verificationTicket, code, ...this.device }
    return this.request('/api/auth/sso/verification/verify', readLoginOutcome, body)
  }

  getMe(accessToken: string): Promise<Membership> {
    return this.request('/api/me', readMembership, undefined, { token: accessToken })
  }

  getAccountDeletionAvailability(accessToken: string): Promise<DeletionAvailability> {
    const options = { token: accessToken }
    return this.request('/api/auth/account/deletion', readDeletionAvailability, undefined, options)
  }

  requestAccountDeletionChallenge(accessToken: string): Promise<DeletionChallenge> {
    const { locale } = this.options
    const options = { token: accessToken }
    return this.request('/api/auth/account/deletion/challenge', readDeletionChallenge, { locale }, options)
  }

  confirmAccountDeletion(accessToken: string, confirmation: DeletionConfirmation): Promise<AccountDeletionStatus> {
    const options = { token: accessToken }
    return this.request('/api/auth/account/deletion/confirm', readAccountDeletionStatus, confirmation, options)
  }

  /**
   * The receipt token alone identifies the deletion, so this can be asked after the account was
   * signed out.
   */
  getAccountDeletionStatus(receiptToken: string): Promise<AccountDeletionStatus> {
    return this.request('/api/auth/account/deletion/status', readAccountDeletionStatus, { receiptToken })
  }

  async logout(accessToken: string): Promise<void> {
    await this.request('/api/auth/logout', readDone, {}, { token: accessToken })
  }

  /**
   * Sends nothing: the address is meant for a browser, so what other calls put in the body goes
   * into the query here. The id is encoded by itself to remain one part of the path, so "a/b"
   * becomes "a%2Fb".
   */
  buildAuthorizeUrl(input: AuthorizeUrlInput): string {
    const { deviceId, clientType, locale } = this.options
    const folder = input.kind === 'social' ? 'social' : 'sso'
    // The locale is spread in only when there is one, because URLSearchParams would write
    // undefined as a word.
    const query = new URLSearchParams({
      client_type: clientType,
      device_id: deviceId,
      redirect_uri: input.redirectUri,
      code_challenge: input.codeChallenge,
      code_challenge_method: 'S256',
      client_state: input.state,
      ...(locale && { ui_locale: locale }),
    })
    return `${this.baseUrl}/api/auth/${folder}/${encodeURIComponent(input.providerOrConnectionId)}/authorize?${query}`
  }

  private checkRegion(answered: AuthRealm, message: string): void {
    if (answered !== this.region) throw new AuthApiError('REGION_MISMATCH', 0, message)
  }

  /**
   * Failures are told apart in the order in which they can happen: transport, JSON, then status,
   * and the shape only for a success. A 503 with an HTML page is therefore INVALID_RESPONSE with
   * status 503, while a 400 with a readable code keeps that code.
   */
  private async request<Answer>(
    path: string,
    read: ReadAnswer<Answer>,
    body?: object,
    { token, timeoutMs = this.options.timeoutMs ?? DEFAULT_TIMEOUT_MS, signal }: RequestOptions = {},
  ): Promise<Answer> {
    // With a limit, abortAfter joins the timer and the caller's signal into one. At 0 there is no
    // timer, and only the caller's signal, if given, can end the request.
    const limit = timeoutMs > 0 ? abortAfter(timeoutMs, signal, this.options.clock) : null
    const ending = limit?.signal ?? signal
    // The caller's signal is asked first, because it aborts the joined one as well and a
    // cancellation would otherwise read as a timeout. It is a function since the signals can be
    // judged only once something has failed.
    const transportFailure = () => {
      if (signal?.aborted) return new AuthApiError('USER_CANCELLED', 0, 'Authentication request was cancelled')
      if (ending?.aborted) return new AuthApiError('REQUEST_TIMEOUT', 0, 'Authentication request timed out')
      return new AuthApiError('NETWORK_ERROR', 0, 'Authentication network request failed')
    }

    try {
      let response: AuthHttpResponse
      try {
        // Optional parts are spread in, so without a token or a signal the request has no such
        // key.
        response = await this.options.fetch(this.baseUrl + path, {
          method: body ? 'POST' : 'GET',
          headers: { 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token}` }) },
          ...(body && { body: JSON.stringify(body) }),
          ...(ending && { signal: ending }),
        })
      } catch (error) {
        // The observer gets the original error here, as the one thrown next does not carry it.
        this.report(path, 0, error)
        throw transportFailure()
      }

      const { status } = response
      // Taken from the response before its body is read, so that a 429 with an unreadable body
      // still says when to try again.
      const retryAt = status === 429 ? retryAfterDeadline(response) : undefined
      const requestId = authRequestId(response)
      let answer: unknown
      try {
        answer = await response.json()
      } catch (error) {
        this.report(path, status, error)
        // An abort can also strike while the body is arriving. That is a cancellation or a
        // timeout, not a bad answer.
        if (ending?.aborted) throw transportFailure()
        // A rate limit may come with a page instead of JSON; the status is enough to name it.
        if (status === 429)
          throw new AuthApiError('RATE_LIMITED', 429, 'Too many requests', retryAt, undefined, requestId)
        throw invalidResponse(status, 'Authentication server returned invalid JSON', requestId)
      }

      if (status >= 200 && status < 300) {
        try {
          // A reader's throw means that the shape is wrong: status 200 with {"accessToken":1} ends
          // as INVALID_RESPONSE with status 200.
          return read(answer)
        } catch (error) {
          this.report(path, status, error)
          throw invalidResponse(status, 'Authentication server response did not match the client contract', requestId)
        }
      }
      const { code, message = 'Authentication request failed' } = readAuthRefusal(answer)
      // Callers see one code for every rate limit, and the service's own word is kept beside it:
      // "SLOW" becomes serverCode.
      if (status === 429) throw new AuthApiError('RATE_LIMITED', status, message, retryAt, code, requestId)
      throw new AuthApiError(code ?? 'AUTH_REQUEST_FAILED', status, message, undefined, undefined, requestId)
    } finally {
      // Runs after success and failure alike, and only once the body was read, so the limit covers
      // the whole answer and no timer stays behind.
      limit?.done()
    }
  }

  private report(path: string, status: number, error: unknown): void {
    try {
      // A syntax error quotes the text that it stumbled over, tokens included.
      const isSyntaxError = error instanceof Error && error.name === 'SyntaxError'
      this.options.onRequestError?.(path, status, isSyntaxError ? 'SyntaxError' : error)
    } catch {
      // An observer's fault is no reason to fail a sign-in.
    }
  }
}

function invalidResponse(status: number, message: string, requestId?: string): AuthApiError {
  // The two undefined stand for retryAt and serverCode, which keeps requestId in its place.
  return new AuthApiError('INVALID_RESPONSE', status, message, undefined, undefined, requestId)
}

function contact(kind: CodeKind, identifier: string): { email: string } | { phone: string } {
  return kind === 'email' ? { email: identifier } : { phone: identifier }
}

/**
 * Turns a throw of the recogniser into an error with a code, like other answers that break the
 * contract. Methods that are merely unknown do not end here; discover deals with them by comparing
 * the lists.
 */
function recognizeOrFail(methods: readonly unknown[]): LoginMethod[] {
  try {
    return recognizeLoginMethods(methods)
  } catch {
    throw new AuthApiError('INVALID_RESPONSE', 200, 'Authentication server returned a malformed known login method')
  }
}
