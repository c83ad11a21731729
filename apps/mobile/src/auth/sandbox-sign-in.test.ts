import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { systemClock } from '@/lib/clock'
import { startTestSandbox, type TestSandbox } from '../../../../packages/sandbox/src/testing/test-sandbox.ts'
import { accountVaultKey } from './account-key'
import { authClientFor } from './auth-client'
import { AuthSession } from './auth-session'
import { EDITION_MANIFEST } from './endpoints/builtin-manifests'
import type { LoginAction } from './login/flow/login-flow'
import type { AuthBrowserResult } from './session/session-core'
import { applyResolvedClientEndpoints } from './session-realm'

/**
 * vi.mock is moved above the imports, so a map that its factory uses must come from vi.hoisted to
 * exist by then. The tests also clear it and read it directly.
 */
const items = vi.hoisted(() => new Map<string, string>())
vi.mock('@/platform/storage/secure-store', () => ({
  secureStore: {
    getItem: async (key: string) => items.get(key) ?? null,
    setItem: async (key: string, value: string) => void items.set(key, value),
    removeItem: async (key: string) => void items.delete(key),
  },
}))

let sandbox: TestSandbox
let session: AuthSession
/** Whom the user picks on the sign-in page; empty refuses. */
let chosen = ''

/** Does on the sign-in page what the user would do there. */
async function browse(url: string): Promise<AuthBrowserResult> {
  // The page holds a ticket that ties the answer to this sign-in. It is cut out of the HTML and
  // posted back together with the chosen person.
  const page = await (await fetch(url)).text()
  const ticket = /name="ticket" value="([^"]+)"/.exec(page)?.[1]
  const answer = await sandbox.call('POST', '/api/auth/authorize', { body: { ticket, person: chosen } })
  // The type is success even when the person refuses: the browser did come back, and the refusal
  // travels in the address it was sent to.
  return { type: 'success', url: answer.headers.get('location') ?? '' }
}

beforeAll(async () => {
  sandbox = await startTestSandbox()
})
afterAll(() => sandbox.close())
beforeEach(async () => {
  // The store is emptied and the endpoints point at the sandbox before the session is built,
  // because it starts working without a further call.
  items.clear()
  applyResolvedClientEndpoints({ ...EDITION_MANIFEST, authApiBaseUrl: sandbox.origin, region: null })
  session = new AuthSession({
    clock: systemClock,
    appState: { get: () => 'active', subscribe: () => () => undefined },
    clientFor: authClientFor,
    openAuthSession: browse,
    // The sandbox issues the credential that Google's native sign-in would hand over on a phone.
    acquireNativeSocialCredential: async () => ({ idToken: await sandbox.control.socialCredential('google') }),
    releaseAccount: async () => undefined,
    clearAccountData: async () => undefined,
    afterSignIn: () => undefined,
  })
  // The session starts in the background; waiting for the first step keeps a test from sending
  // actions into a session that is still starting.
  await vi.waitFor(() => expect(state().loginState?.step).toBe('identifier'))
})
afterEach(() => session.dispose())

const state = () => session.core.current
/**
 * Each action is awaited before the next is sent, since a later one such as select-account needs
 * the step that the earlier one leads to.
 */
const act = async (...actions: LoginAction[]) => {
  for (const action of actions) await session.operations.dispatchLoginAction(action)
  return state()
}
const user = () => state().user?.id
const password = (username: string): LoginAction => ({ type: 'password-login', username, password: 'test' })

test('every way to sign in ends in a session that can work', async () => {
  // The address goes in with capitals and comes out in lower case, which is also the form that the
  // code is later looked up by.
  await act({ type: 'discover', email: 'Captcha@Example.com' })
  expect(state().loginState).toMatchObject({ step: 'method-choice', email: 'captcha@example.com' })
  const request = { type: 'request-code', kind: 'email', identifier: 'captcha@example.com' } as const
  // Without a captcha token the request is refused; the same request is then repeated with one.
  expect(await act(request)).toMatchObject({ authError: 'CAPTCHA_REQUIRED' })
  const captchaToken = (await sandbox.call('POST', '/api/auth/captcha', { body: {} })).body.token
  await act({ ...request, captchaToken })
  // A wrong code does not end the step, so the right one can follow without asking for another.
  expect(await act({ type: 'verify-code', code: '000000' })).toMatchObject({ authError: 'INVALID_CODE' })
  await act({ type: 'verify-code', code: await sandbox.control.codeFor('captcha@example.com') })
  expect(user()).toBe('captcha')
  await session.operations.logout()

  // Someone whom Google knows and the service does not.
  await act({ type: 'native-social', provider: 'google' })
  // An unknown Google identity stops at binding: the person proves a contact with a code, and that
  // address becomes the user's email.
  expect(state().loginState).toMatchObject({ step: 'binding', codeRequested: false })
  await act({ type: 'request-binding-code', contact: 'new@example.com' })
  await act({ type: 'verify-binding', code: await sandbox.control.codeFor('new@example.com') })
  expect(state().user?.email).toBe('new@example.com')
  await session.operations.logout()

  // Through an organisation that checks a second time.
  await act({ type: 'discover-organization', identifier: 'aurora' })
  // browse reads this when the sign-in page opens, so it has to be set before the browser step
  // starts.
  chosen = 'id:vera'
  await act({ type: 'start-sso-browser', connectionId: 'aurora-staff', label: 'Aurora' })
  expect(state().loginState).toMatchObject({ step: 'sso-verification' })
  await act({ type: 'request-sso-verification-code' })
  await act({ type: 'verify-sso-verification', code: await sandbox.control.codeFor('vera@aurora.example') })
  expect(state().user).toMatchObject({ membershipKind: 'org', orgId: 'org-aurora' })
})

test('a refused browser sign-in says so and leads back to the first step', async () => {
  chosen = ''
  await act({ type: 'start-social-browser', provider: 'apple', label: 'Apple' })
  // The refusal becomes a step of its own and the session is no longer busy, so the back action
  // can lead on and clear the error.
  expect(state()).toMatchObject({ loginState: { step: 'error' }, authError: 'access_denied', isBusy: false })
  expect(await act({ type: 'back' })).toMatchObject({ loginState: { step: 'identifier' }, authError: null })
})

test('an address of an organisation is asked about, and may go on as a personal account', async () => {
  await act(password('vera@aurora.example'))
  // An account choice may come first; with or without it, the sign-in has to arrive at the
  // confirmation.
  const step = state().loginState
  if (step?.step === 'account-selection') await act({ type: 'select-account', accountId: 'vera' })
  expect(state().loginState).toMatchObject({ step: 'realm-confirmation', personalLoginAvailable: true })
  // The password was accepted, yet nobody is signed in until the question about the organisation
  // is answered.
  expect(user()).toBeUndefined()
  await act({ type: 'decline-realm' })
  expect(user()).toBe('vera')
})

test('one person switches between accounts, also to one never opened here, and signs out of all', async () => {
  await act(password('grace@example.com'), { type: 'select-account', accountId: 'grace' })
  expect(user()).toBe('grace')
  await session.operations.syncSavedAccounts()
  const other = state().savedAccounts.find((account) => !account.isCurrent)
  // A lastUsedAt of 0 marks an account that is known from the sync but was not yet used on this
  // phone.
  expect(other).toMatchObject({ kind: 'org', lastUsedAt: 0 })
  await session.operations.switchAccount(other?.accountKey ?? '')
  expect(state().user?.membershipKind).toBe('org')

  await sandbox.control.expireAccessTokens()
  const me = () => session.operations.apiFetch('/api/me', { baseUrl: sandbox.origin })
  // Both calls start together with expired access tokens, and both must still be answered for the
  // organisation account.
  expect(await Promise.all([me(), me()])).toMatchObject([{ kind: 'org' }, { kind: 'org' }])
  await session.operations.switchAccount(accountVaultKey('cn', 'grace'))

  // Copied before signing out, so that the refresh tokens stored until then can be tried
  // afterwards.
  const credentials = [...items.values()].join()
  await session.operations.logout()
  const tokens = credentials.match(/"refreshToken":"[^"]+"/g) ?? []
  // A token may be stored under several keys; the set tries it once.
  for (const token of new Set(tokens)) {
    // Each match is a bare name and value, so braces around it make it JSON that can be parsed.
    const body = { ...JSON.parse(`{${token}}`), deviceId: state().deviceId }
    expect((await sandbox.call('POST', '/api/auth/refresh', { body })).status).toBe(401)
  }
})

test('a suspended account is signed out at its first call and stays saved', async () => {
  await act(password('suspended@example.com'))
  expect(user()).toBe('suspended')
  // The sign-in itself succeeds; it is the first API call that is refused and ends the session.
  await expect(session.operations.apiFetch('/api/me', { baseUrl: sandbox.origin })).rejects.toThrow()
  expect(state()).toMatchObject({ user: null, authError: 'ACCOUNT_UNAVAILABLE' })
  // Still the active one, it would be signed in again by the next start.
  expect(state().savedAccounts).toMatchObject([{ membershipId: 'suspended', isCurrent: false }])
})

test('a deletion leaves other accounts alone, is followed after signing out and called off by signing in', async () => {
  await sandbox.control.addPerson({ name: 'Gone', email: 'gone@example.com' })
  await act(password('ada@example.com'))
  // A second login is added beside the first, so that there is an account which the deletion must
  // leave alone.
  session.operations.beginAddAccount()
  await act(password('gone@example.com'))
  expect(await session.operations.getAccountDeletionAvailability()).toMatchObject({ status: 'available' })
  // Confirming takes two things: the receipt token from this challenge and the code sent to the
  // address.
  const { receiptToken } = await session.operations.requestAccountDeletionChallenge()
  const code = await sandbox.control.codeFor('gone@example.com')
  await session.operations.confirmAccountDeletion({ receiptToken, code })
  expect(user()).toBeUndefined()
  expect(state().savedAccounts).toMatchObject([{ membershipId: 'ada', isCurrent: false }])
  // Nobody is signed in at this point, so the status has to be available without a user.
  expect(await session.operations.getAccountDeletionStatus()).toMatchObject({ status: 'pending' })
  expect(await act(password('gone@example.com'))).toMatchObject({ accountDeletionRestored: true })
})
