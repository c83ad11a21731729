/*
 * Runs the vault functions against a secure store kept in memory, so real parsing, queueing and
 * writing are covered. Sign-ins fill the vault, and the tests then look at what refreshes,
 * sign-outs and failing steps leave in it. Tokens are named after their account and a number,
 * which shows at a glance which credential survived. All tests share the one map, which is emptied
 * before each of them.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { accountVaultKey } from '../../account-key'
import type { Membership } from '../../service/auth-schemas'
import {
  commitMobileLoginSessions,
  commitMobileRuntimeResourceSession,
  reconcileMobileActiveAuthSession,
  replaceMobilePassportSessionIfCurrent,
  replaceMobileResourceSessionIfCurrent,
} from './account-vault'
import { type AuthSessionRecord, listMobileSavedAccounts } from './account-vault-record'
import {
  clearMobileAccountVault,
  clearMobileLoginCredentialsForLogout,
  MOBILE_ACCOUNT_VAULT_KEY,
  readMobileAccountVault,
} from './account-vault-store'

/**
 * Vitest lifts `vi.mock` above the imports, so the map its factory uses must be lifted too.
 */
const items = vi.hoisted(() => new Map<string, string>())
vi.mock('@/platform/storage/secure-store', () => ({
  secureStore: {
    getItem: async (key: string) => items.get(key) ?? null,
    setItem: async (key: string, value: string) => void items.set(key, value),
    removeItem: async (key: string) => void items.delete(key),
  },
}))

const membership = (id: string): Membership => ({
  id,
  displayName: id,
  email: null,
  kind: 'org',
  role: 'member',
  orgId: 'org',
  orgName: 'Org',
})
const pair = (id: string, refreshToken: string) => ({ refreshToken, membership: membership(id) })
/**
 * `login('a')` stores the token a-1 and makes a the active account. The passport lists three
 * memberships each time, which leaves "never-opened" without a credential of its own.
 */
const login = (id: string, token = `${id}-1`, afterPersist: () => unknown = () => undefined) =>
  commitMobileLoginSessions(
    {
      pair: pair(id, token),
      realm: 'cn',
      passportId: 'person',
      accountRefreshToken: 'person-1',
      memberships: [membership('a'), membership('b'), membership('never-opened')],
    },
    afterPersist,
  )
/**
 * `used` is the token that the refresh started from and `next` the one that it brought back.
 */
const refreshed = (id: string, used: string, next: string, afterPersist = vi.fn()) =>
  commitMobileRuntimeResourceSession({
    realm: 'cn',
    pair: pair(id, next),
    passportId: 'person',
    expectedRefreshToken: used,
    afterPersist,
  })
const tokenOf = async (id: string) =>
  (await readMobileAccountVault()).resources[accountVaultKey('cn', id)]?.refreshToken
/**
 * The raw text, so that a rollback can be compared character by character.
 */
const stored = () => items.get(MOBILE_ACCOUNT_VAULT_KEY)

beforeEach(() => items.clear())

test('a refreshed credential is stored only over the one that it was made from', async () => {
  await login('a')
  expect(await refreshed('a', 'a-1', 'a-2')).toBe('active')
  // The vault already holds a-2, so a second answer to the refresh from a-1 comes too late and
  // must not replace it.
  expect(await refreshed('a', 'a-1', 'a-late')).toBe('stale')
  expect(await tokenOf('a')).toBe('a-2')

  const afterPersist = vi.fn()
  await login('b')
  // Another account is active by now: a-3 is still saved for a, but `afterPersist` must not run
  // for an account that is no longer in use.
  expect(await refreshed('a', 'a-2', 'a-3', afterPersist)).toBe('inactive')
  expect(afterPersist).not.toHaveBeenCalled()
  expect((await readMobileAccountVault()).activeAccountKey).toBe(accountVaultKey('cn', 'b'))

  const replace = (expectedRefreshToken: string) =>
    replaceMobileResourceSessionIfCurrent({
      accountKey: accountVaultKey('cn', 'a'),
      expectedRefreshToken,
      realm: 'cn',
      pair: pair('a', 'a-4'),
      passportId: 'person',
    })
  // The calls run in the order written. a-1 is outdated, while a-3 matches what the inactive
  // refresh stored, so a-4 takes its place.
  expect([await replace('a-1'), await replace('a-3'), await tokenOf('a')]).toEqual(['stale', 'stored', 'a-4'])
  const passport = { realm: 'cn' as const, passportId: 'person', accountRefreshToken: 'person-2', memberships: [] }
  // The stored passport token is person-1, so expecting "other" must not replace it.
  expect(await replaceMobilePassportSessionIfCurrent({ ...passport, expectedAccountRefreshToken: 'other' })).toBe(false)
})

test('after signing out nothing that is still under way brings an account back', async () => {
  await login('a')
  await clearMobileAccountVault()
  expect(await refreshed('a', 'a-1', 'a-2')).toBe('stale')
  const clearPersistedSession = vi.fn()
  const result = await reconcileMobileActiveAuthSession({
    // A session left over beside the emptied vault: it must be cleared and not offered as a way
    // back in.
    readPersistedSession: async () => ({ version: 1, realm: 'cn', refreshToken: 'a-1' }),
    writePersistedSession: vi.fn(),
    clearPersistedSession,
  })
  expect(result.refreshCandidates).toEqual([])
  expect(clearPersistedSession).toHaveBeenCalledOnce()
})

test('a step that fails puts back what was stored before', async () => {
  const fail = () => Promise.reject(new Error('full'))
  await expect(login('a', 'a-1', fail)).rejects.toThrow('full')
  // Nothing was stored before the failed sign-in, so the rollback removes the item and does not
  // leave an empty vault.
  expect(stored()).toBeUndefined()
  await login('a')
  const before = stored()
  await expect(login('b', 'b-1', fail)).rejects.toThrow('full')
  const restoreSessionRaw = vi.fn()
  // Clearing the session succeeds and clearing the receipt fails, so the session has to be put
  // back along with the vault.
  const steps = { readSessionRaw: async () => 'session', clearSession: async () => undefined, restoreSessionRaw }
  await expect(clearMobileLoginCredentialsForLogout({ ...steps, clearReceipt: fail })).rejects.toThrow('full')
  expect(restoreSessionRaw).toHaveBeenCalledWith('session')
  // One comparison covers both failures: neither the sign-in of b nor the sign-out may leave a
  // trace.
  expect(stored()).toBe(before)
})

test('the stored session is tried first, then the active account', async () => {
  await login('a')
  const record = (refreshToken: string): AuthSessionRecord => ({ version: 1, realm: 'cn', refreshToken })
  const candidates = async (session: AuthSessionRecord | null) => {
    const writePersistedSession = vi.fn()
    const { refreshCandidates } = await reconcileMobileActiveAuthSession({
      readPersistedSession: async () => session,
      writePersistedSession,
      clearPersistedSession: vi.fn(),
    })
    return [refreshCandidates, writePersistedSession.mock.calls.length]
  }
  // A stored session that differs from the active account is kept as it is, with no write, and the
  // account follows as second choice.
  expect(await candidates(record('other'))).toEqual([[record('other'), record('a-1')], 0])
  // Without a stored session the active account is the one candidate, and its record is written
  // once.
  expect(await candidates(null)).toEqual([[record('a-1')], 1])
})

test('a damaged entry stops a refresh from writing, while a sign-in keeps the entries that can be read', async () => {
  await login('a')
  const vault = JSON.parse(stored() ?? '')
  // Lacks the token, metadata and time, so it fails the check of a resource entry while the rest
  // of the vault stays valid.
  vault.resources.broken = { realm: 'cn' }
  items.set(MOBILE_ACCOUNT_VAULT_KEY, JSON.stringify(vault))
  await expect(refreshed('a', 'a-1', 'a-2')).rejects.toThrow('Saved resource credential could not be read safely')
  // Signing in recovers: the write that adds b drops the broken entry and keeps a.
  await login('b')
  expect(Object.keys((await readMobileAccountVault()).resources)).toEqual(
    ['a', 'b'].map((id) => accountVaultKey('cn', id)),
  )
})

test('the list shows each account once: the current one, those used, those never opened', async () => {
  await login('a')
  await login('b')
  const accounts = listMobileSavedAccounts(await readMobileAccountVault())
  // Times are compared with 0 because their exact values depend on the clock. All three accounts
  // are in the passport too, yet a and b appear once, with their time of use.
  expect(accounts.map(({ membershipId, isCurrent, lastUsedAt }) => [membershipId, isCurrent, lastUsedAt > 0])).toEqual([
    ['b', true, true],
    ['a', false, true],
    ['never-opened', false, false],
  ])
})
