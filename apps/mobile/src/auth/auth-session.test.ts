/*
 * Runs whole sessions against a fake auth service, an in-memory secure store and a clock that is
 * moved by hand, and checks sign-in, refresh, switch, sign-out and deletion through the session's
 * operations. A test starts a session, waits for `started` and signs in; a further start over the
 * same store plays the next run of the app or a second window. Store, service, clock and session
 * list begin anew before each test. Where two steps overlap, the test holds back an answer,
 * through the service's `hold` or a deferred port, and so decides which one ends first.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createDeferred } from '@/lib/deferred'
import { ManualClock, settle } from '@/lib/manual-clock'
import { secureStore } from '@/platform/storage/secure-store'
import { accountVaultKey } from './account-key'
import type { MobileAccountVault } from './accounts/vault/account-vault-record'
import { MOBILE_ACCOUNT_VAULT_KEY, readMobileAccountVault } from './accounts/vault/account-vault-store'
import { authClientFor } from './auth-client'
import { getMobileAuthOwner, setMobileAuthOwner, subscribeMobileAuthOwner } from './auth-owner'
import { AuthSession } from './auth-session'
import { EDITION_MANIFEST } from './endpoints/builtin-manifests'
import { FakeAuthService } from './service/fake-auth-service'
import type { AuthBrowserResult, AuthSessionPorts } from './session/session-core'
import { applyResolvedClientEndpoints, resetMobileSessionRealm } from './session-realm'

/**
 * Vitest moves `vi.mock` above the imports, so whatever its factories use has to be hoisted as
 * well.
 */
const items = vi.hoisted(() => new Map<string, string>())
vi.mock('@/platform/storage/secure-store', () => ({
  secureStore: {
    getItem: async (key: string) => items.get(key) ?? null,
    setItem: async (key: string, value: string) => void items.set(key, value),
    removeItem: async (key: string) => void items.delete(key),
  },
}))
/**
 * Filled in before each test. The mock looks `fetch` up at every request, so requests go to the
 * service of the running test.
 */
const http = vi.hoisted(() => ({ fetch: null as unknown as (url: string, request: never) => Promise<Response> }))
vi.mock('@/platform/network/http', () => ({ httpRequest: (url: string, request: never) => http.fetch(url, request) }))

const baseUrl = 'http://localhost:4780'
const keyOf = (id: string) => accountVaultKey('cn', id)
let service: FakeAuthService
let clock: ManualClock
let sessions: AuthSession[]
/**
 * By default the browser never answers, which leaves a browser sign-in open.
 */
const browser = { open: (_url: string): Promise<AuthBrowserResult> => new Promise(() => undefined) }
const clearAccountData = vi.fn(async (_accountKey: string) => undefined)

/** Starts the app; what an earlier run left in the store is still there. */
function start(ports: Partial<AuthSessionPorts> = {}): AuthSession {
  // The owner is module state and outlives a session, so it is emptied here as it would be in a
  // fresh process.
  setMobileAuthOwner(null)
  const session = new AuthSession({
    clock,
    appState: { get: () => 'active', subscribe: () => () => undefined },
    clientFor: authClientFor,
    // Looked up at the call, so that a test can put its own `open` in place.
    openAuthSession: (url) => browser.open(url),
    acquireNativeSocialCredential: async () => ({}),
    releaseAccount: async () => undefined,
    clearAccountData,
    afterSignIn: () => undefined,
    ...ports,
  })
  sessions.push(session)
  return session
}

/**
 * A sign-in that fails shows up in the state and need not reject, so the user is checked here,
 * before a test builds on it.
 */
async function signIn(session: AuthSession, id: string): Promise<void> {
  await session.operations.dispatchLoginAction({ type: 'password-login', username: id, password: 'secret' })
  expect(session.core.current.user?.id).toBe(id)
}

beforeEach(() => {
  items.clear()
  clearAccountData.mockClear()
  sessions = []
  service = new FakeAuthService()
  http.fetch = service.fetch
  clock = new ManualClock()
  applyResolvedClientEndpoints({ ...EDITION_MANIFEST, region: null })
  for (const id of ['anna', 'ben']) service.addAccount(id)
})
afterEach(() => {
  // Some tests have disposed a session themselves, so `dispose` has to bear a second call. It
  // comes before the check of the clock, which demands that no timer outlives its session.
  for (const session of sessions) session.dispose()
  resetMobileSessionRealm()
  expect(clock.pending).toBe(0)
})

test('calls that are refused at once share one refresh and each is repeated once', async () => {
  const session = start()
  await session.started
  await signIn(session, 'anna')
  service.expireAccessTokens()

  const call = () => session.operations.apiFetch('/api/thing', { baseUrl })
  expect(await Promise.all([call(), call(), call()])).toEqual(Array(3).fill({ accountId: 'anna' }))
  expect(service.countCalls('/api/auth/refresh')).toBe(1)
  // Three calls, each refused once and repeated once after the shared refresh, make 3 × 2 = 6.
  expect(service.countCalls('/api/thing')).toBe(6)
})

test('a token that was renewed before all tokens lapsed is no reason to sign out', async () => {
  const session = start()
  await session.started
  await signIn(session, 'anna')
  let release: () => void = () => undefined
  // A promise keeps the request waiting, undefined lets it pass. `release` gets its resolver only
  // when the request arrives, hence the `settle` before anything else happens.
  service.hold = (path) => (path === '/api/thing' ? new Promise((resolve) => (release = resolve)) : undefined)
  const late = session.operations.apiFetch('/api/thing', { baseUrl })
  await settle()
  await session.operations.refreshAccessToken()
  // The waiting call set out before the renewal, and now the renewed token has lapsed too. That
  // call may fail, but the session must stay, so that the next call gets through.
  service.expireAccessTokens()
  service.hold = null
  release()
  await expect(late).rejects.toMatchObject({ code: 'TOKEN_EXPIRED' })
  expect(await session.operations.apiFetch('/api/thing', { baseUrl })).toEqual({ accountId: 'anna' })
})

test('a start without network shows the user of the last run and recovers by itself', async () => {
  const first = start()
  await first.started
  await signIn(first, 'anna')
  first.dispose()

  service.isOffline = true
  const session = start()
  await session.started
  // The user and the owner come from the store alone: there is no access token yet, and still the
  // session counts as initialized.
  expect(session.core.current).toMatchObject({ initialized: true, user: { id: 'anna' }, accessToken: null })
  expect(getMobileAuthOwner().accountKey).toBe(keyOf('anna'))
  // Time for attempts to fail. A service that can't be reached has refused nothing, so the user
  // stays.
  await clock.advance(25_000)
  expect(session.core.current.user?.id).toBe('anna')

  service.isOffline = false
  await clock.advance(60_000)
  expect(await session.operations.apiFetch('/api/thing', { baseUrl })).toEqual({ accountId: 'anna' })
})

test('a deletion receipt of an earlier version that cannot be written anew signs nobody out', async () => {
  const first = start()
  await first.started
  await signIn(first, 'anna')
  first.dispose()

  const receiptKey = 'zephyn.mobile.auth.deletionReceipt.v1'
  items.set(receiptKey, 'receipt')
  // Taken before the spy is in place; calling `secureStore.setItem` inside the spy would call the
  // spy again.
  const write = secureStore.setItem
  const failing = vi.spyOn(secureStore, 'setItem').mockImplementation(async (key, value) => {
    if (key === receiptKey) throw new Error('full')
    await write(key, value)
  })
  const { core, started } = start()
  await started
  failing.mockRestore()
  // The receipt reaches the state although writing it threw, and the failure doesn't touch the
  // user.
  expect(core.current).toMatchObject({ user: { id: 'anna' }, accountDeletionReceipt: 'receipt' })
})

test('while the auth service is down, however many ask for a token, it is asked at growing pauses', async () => {
  const first = start()
  await first.started
  await signIn(first, 'anna')
  first.dispose()

  service.isOffline = true
  // Forgets the requests of the first run, so that the count below covers only the run without a
  // service.
  service.calls.length = 0
  let networkChanges: () => void = () => undefined
  // Keeps the session's listener, so that the test can report a network change itself.
  const followNetwork = (listener: () => void) => {
    networkChanges = listener
    return () => undefined
  }
  const session = start({ followNetwork })
  await session.started
  // Asks 39 times, once every 5 seconds over 195 seconds. Only six refresh requests may reach the
  // service, those of the start included.
  for (let second = 0; second < 195; second += 5) {
    await session.operations.getAccessToken().catch(() => undefined)
    await clock.advance(5_000)
  }
  expect(service.countCalls('/api/auth/refresh')).toBe(6)
  service.isOffline = false
  // The clock isn't moved after this, so the network change itself has to end the pause.
  networkChanges()
  await vi.waitFor(() => expect(session.core.current.accessToken).not.toBeNull())
})

test('a network that never answers does not hold the first screen back', async () => {
  const first = start()
  await first.started
  await signIn(first, 'anna')
  first.dispose()

  let release: () => void = () => undefined
  // Holds every request, whatever its path; `release` belongs to the latest one.
  service.hold = () => new Promise((resolve) => (release = resolve))
  const session = start()
  await vi.waitFor(() => expect(service.countCalls('/api/auth/refresh')).toBe(1))
  // After ten seconds without an answer the start has stopped waiting and shows the stored user.
  // The request itself isn't given up: its late answer still brings the access token.
  await clock.advance(10_000)
  expect(session.core.current).toMatchObject({ initialized: true, isBusy: false, user: { id: 'anna' } })
  release()
  await vi.waitFor(() => expect(session.core.current.accessToken).not.toBeNull())
})

test('of twenty quick switches the last one decides, and no account loses its credential', async () => {
  const session = start()
  await session.started
  await signIn(session, 'anna')
  session.operations.beginAddAccount()
  await signIn(session, 'ben')

  // Even taps choose ben and odd ones anna, so the last, tap 19, chooses anna.
  const taps = Array.from({ length: 20 }, (_, tap) => session.operations.switchAccount(keyOf(tap % 2 ? 'anna' : 'ben')))
  // Taps that a later one overtakes may reject, so only the outcome of the last is checked.
  const results = await Promise.allSettled(taps)
  expect(results.at(-1)?.status).toBe('fulfilled')
  expect(session.core.current.user?.id).toBe('anna')
  expect(getMobileAuthOwner()).toMatchObject({ accountKey: keyOf('anna') })
  expect(await session.operations.apiFetch('/api/thing', { baseUrl })).toEqual({ accountId: 'anna' })

  // One after the other this time: each switch works only if the credentials of both accounts came
  // through the rush.
  for (const id of ['ben', 'anna', 'ben']) await session.operations.switchAccount(keyOf(id))
  expect(session.core.current.user?.id).toBe('ben')
  expect((await readMobileAccountVault()).activeAccountKey).toBe(keyOf('ben'))
})

test('a window follows the account that another one has chosen, with screens of its own', async () => {
  const session = start()
  await session.started
  await signIn(session, 'anna')
  const { accountGeneration } = session.core.current
  // Both sessions share one store, as two windows would. The first never signs in to ben itself;
  // it comes upon him when it refreshes.
  const other = start()
  await other.started
  await signIn(other, 'ben')
  await session.operations.refreshAccessToken()
  expect(session.core.current.user?.id).toBe('ben')
  // One step of the generation marks the change of account, just as if the switch had been made in
  // this window.
  expect(session.core.current.accountGeneration).toBe(accountGeneration + 1)
})

test('a refresh that finishes after a switch leaves its account usable', async () => {
  const session = start()
  await session.started
  await signIn(session, 'ben')
  session.operations.beginAddAccount()
  await signIn(session, 'anna')

  let release: () => void = () => undefined
  // Holds only the refresh, so that it is still under way when the account changes.
  service.hold = (path) => (path === '/api/auth/refresh' ? new Promise((resolve) => (release = resolve)) : undefined)
  const late = session.operations.refreshAccessToken()
  await settle()
  const releaseLate = release
  // Lifted before the switch, so that a refresh made for ben isn't held as well.
  service.hold = null
  await session.operations.switchAccount(keyOf('ben'))
  const before = (await readMobileAccountVault()).resources[keyOf('anna')]?.refreshToken
  releaseLate()
  // The caller gets null, since the token belongs to an account that is no longer the active one.
  expect(await late).toBeNull()

  // The answer brought a new refresh token. It has to be stored with anna although ben is active,
  // or switching back to her would rely on the replaced one.
  expect((await readMobileAccountVault()).resources[keyOf('anna')]?.refreshToken).not.toBe(before)
  expect(session.core.current.user?.id).toBe('ben')
  await session.operations.switchAccount(keyOf('anna'))
  expect(session.core.current.user?.id).toBe('anna')
})

test('an app that was ended while the browser was open still signs in', async () => {
  let opened = ''
  browser.open = (url) => {
    opened = url
    return new Promise(() => undefined)
  }
  const first = start()
  await first.started
  // Not awaited, because the browser opened here never answers. Disposing the session then stands
  // for the end of the app.
  void first.operations.dispatchLoginAction({ type: 'start-social-browser', provider: 'apple', label: 'Apple' })
  await vi.waitFor(() => expect(opened).not.toBe(''))
  first.dispose()

  const session = start()
  await session.started
  // The new session has only the store to go by, and takes the open sign-in up again from there.
  await vi.waitFor(() => expect(session.core.current.loginState).toEqual({ step: 'browser-redirect', label: 'Apple' }))
  // The link has to carry back the state that the first run gave to the browser.
  const state = new URL(opened).searchParams.get('client_state')
  const link = `zephyn://auth?code=anna&state=${state}`
  // The browser's result and the link of the system may both deliver it.
  await Promise.all([session.receiveLink(link), session.receiveLink(link)])
  expect(session.core.current.user?.id).toBe('anna')
  // Both deliveries succeed, but the code is exchanged only once.
  expect(service.countCalls('/api/auth/token')).toBe(1)
})

test('a session that the service ends clears its account and leaves the others alone', async () => {
  const session = start()
  await session.started
  await signIn(session, 'ben')
  session.operations.beginAddAccount()
  await signIn(session, 'anna')
  service.expireAccessTokens()
  // With her refresh tokens gone, anna's lapsed access token can't be renewed, while ben's
  // credentials stay valid. A Map allows deleting during its iteration.
  for (const [token, { accountId }] of service.refreshTokens)
    if (accountId === 'anna') service.refreshTokens.delete(token)

  await expect(session.operations.apiFetch('/api/thing', { baseUrl })).rejects.toThrow()
  expect(session.core.current).toMatchObject({ user: null, accessToken: null, authError: 'UNAUTHENTICATED' })
  expect(getMobileAuthOwner().accountKey).toBe('')
  expect(clearAccountData).toHaveBeenCalledWith(keyOf('anna'))
  const { resources, activeAccountKey } = await readMobileAccountVault()
  // Ben stays saved but isn't made active in her place, so the next start signs nobody in.
  expect({ saved: Object.keys(resources), activeAccountKey }).toEqual({ saved: [keyOf('ben')], activeAccountKey: null })
  // Searches the raw values, so that a leftover token is found under any key.
  expect([...items.values()].join()).not.toContain('refresh-anna')

  session.dispose()
  const next = start()
  await next.started
  expect(next.core.current.user).toBeNull()
})

test('logging out removes every credential here and at the service, and no start brings one back', async () => {
  const session = start()
  await session.started
  await signIn(session, 'ben')
  session.operations.beginAddAccount()
  await signIn(session, 'anna')
  // Under way when the sign-out begins: whatever tokens it still brings must not end up in the
  // store.
  const late = session.operations.refreshAccessToken()
  await session.operations.logout()
  await late

  expect([...items.values()].join()).not.toMatch(/refresh-|access-/)
  expect(service.countCalls('/api/auth/logout')).toBe(3)
  // Read raw from the store: the record isn't removed but stays, without accounts and with the
  // time of the sign-out.
  expect(JSON.parse((await secureStore.getItem(MOBILE_ACCOUNT_VAULT_KEY)) ?? '') as MobileAccountVault).toMatchObject({
    resources: {},
    signedOutAt: expect.any(Number),
  })
  session.dispose()
  const next = start()
  await next.started
  expect(next.core.current.user).toBeNull()
})

test('a slow sign-out takes nothing from the account that signs in meanwhile', async () => {
  // Keeps the sign-out waiting in the middle until the test resolves it.
  const clearing = createDeferred<undefined>()
  const clearDrafts = vi.fn(async () => undefined)
  const session = start({ clearAccountData: () => clearing.promise, clearDrafts })
  await session.started
  await signIn(session, 'anna')
  const leaving = session.operations.logout()
  // The user disappears before the account's data is cleared, which is why another sign-in can
  // fall in between.
  await vi.waitFor(() => expect(session.core.current.user).toBeNull())
  expect(clearDrafts).toHaveBeenCalledOnce()
  await signIn(session, 'ben')
  clearing.resolve(undefined)
  await leaving
  // Drafts were cleared once, before ben came. A second clearing when the sign-out resumes would
  // hit his.
  expect(clearDrafts).toHaveBeenCalledOnce()
  expect(session.core.current.savedAccounts.map(({ membershipId }) => membershipId)).toEqual(['ben'])
})

test('a sign-out ends the account also when the adding of another one begins meanwhile', async () => {
  const releasing = createDeferred<undefined>()
  const releaseAccount = vi.fn(() => releasing.promise)
  const session = start({ releaseAccount })
  await session.started
  await signIn(session, 'anna')
  const leaving = session.operations.logout()
  // Makes sure that the sign-out has got as far as the release, so that adding an account begins
  // right in its middle.
  await vi.waitFor(() => expect(releaseAccount).toHaveBeenCalled())
  session.operations.beginAddAccount()
  releasing.resolve(undefined)
  await leaving
  // The sign-out wins: anna is gone, and the adding that began meanwhile has ended too.
  expect(session.core.current).toMatchObject({ user: null, addingAccount: false })
})

test('an account that cannot be saved does not hand the session back to the one before', async () => {
  // Without a passport id an account can sign in, but it isn't saved in the vault.
  service.addAccount('carl', { passportId: undefined })
  const session = start()
  await session.started
  await signIn(session, 'anna')
  session.operations.beginAddAccount()
  await signIn(session, 'carl')
  // If anna were still active in the vault, the refresh below would follow the vault and bring her
  // back.
  expect((await readMobileAccountVault()).activeAccountKey).toBeNull()
  await session.operations.refreshAccessToken()
  expect(session.core.current.user?.id).toBe('carl')
})

test('the first sign-in is one change of owner, so that what waited for it can go on', async () => {
  const session = start()
  await session.started
  const owners: unknown[] = []
  const { generation } = getMobileAuthOwner()
  // Records the owner at every change, so that a passing one, such as an empty owner between two
  // accounts, would show up as an additional entry.
  const unsubscribe = subscribeMobileAuthOwner(() => owners.push(getMobileAuthOwner()))
  await signIn(session, 'anna')
  unsubscribe()
  expect(owners).toEqual([{ accountId: 'anna', accountKey: keyOf('anna'), generation: generation + 1 }])
})

test('a sign-in whose credentials cannot be stored leaves the earlier account as it was', async () => {
  const session = start()
  await session.started
  await signIn(session, 'anna')
  // A copy of the entries as they are now; the map itself goes on changing.
  const before = [...items]
  const original = items.set.bind(items)
  // Fails only where ben's refresh token is written under a key without `accounts`. Other writes
  // pass, so the sign-in can fail when it is already half stored.
  items.set = (key, value) => {
    if (value.includes('refresh-ben') && !key.includes('accounts')) throw new Error('full')
    return original(key, value)
  }
  await session.operations.dispatchLoginAction({ type: 'password-login', username: 'ben', password: 'secret' })
  items.set = original
  expect(session.core.current).toMatchObject({ user: { id: 'anna' }, authError: 'AUTH_REQUEST_FAILED' })
  // Compares the order of the entries as well as their values. A map keeps the place of a key that
  // is overwritten, but a key removed and added again moves to the end.
  expect([...items]).toEqual(before)
  expect(await session.operations.apiFetch('/api/thing', { baseUrl })).toEqual({ accountId: 'anna' })
})

// Each row gives the status that the service reports afterwards and whether the account then
// counts as deleted; both also fill in the title.
test.each([
  ['pending', true],
  ['cancelled', false],
])('a deletion whose answer was lost and that is %s now has signed the phone out: %s', async (status, isDeleted) => {
  const session = start()
  await session.started
  await signIn(session, 'anna')
  service.script.set('/api/auth/account/deletion/challenge', [
    200,
    { receiptToken: 'receipt', channel: 'email', targetMasked: 'a***', expiresAt: '2030-01-01' },
  ])
  // The answer to the confirmation is unreadable, so whether the deletion went through can only be
  // learned from the status.
  service.script.set('/api/auth/account/deletion/confirm', [502, 'not json'])
  service.script.set('/api/auth/account/deletion/status', [200, { status }])
  const { receiptToken } = await session.operations.requestAccountDeletionChallenge()
  const result = session.operations.confirmAccountDeletion({ receiptToken, code: '123456' })
  // With `pending` the deletion counts as accepted and the call succeeds. With `cancelled` the
  // error of the unreadable answer reaches the caller, and the account stays signed in and saved.
  if (isDeleted) expect(await result).toMatchObject({ status })
  else await expect(result).rejects.toMatchObject({ code: 'INVALID_RESPONSE' })

  expect(session.core.current.user === null).toBe(isDeleted)
  expect(session.core.current.savedAccounts).toHaveLength(isDeleted ? 0 : 1)
  session.dispose()
  const next = start()
  await next.started
  // The receipt outlives the session in both cases, so a later run can still ask about the
  // deletion.
  expect(next.core.current.accountDeletionReceipt).toBe('receipt')
})
