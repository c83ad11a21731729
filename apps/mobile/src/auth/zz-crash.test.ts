/*
 * Fuzzes account switching, token refresh, sign-in and API calls over an in-memory store whose
 * writes stop working after a random count, then checks that three accounts are still stored and
 * usable. Each seed signs the accounts in and runs up to four rounds of overlapping operations.
 * Before the checks, crash mode builds a new session from fresh modules over the same stored
 * items, while fail mode lets the work settle and keeps the session. The mocked store and HTTP
 * layer read `disk` and `http`, which the test changes between steps. Findings gather in one list,
 * so a failure shows the seed and its steps.
 */
import { expect, test, vi } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { accountVaultKey } from './account-key'
import { readMobileAccountVault } from './account-vault-store'
import { authClientFor } from './auth-client'
import { setMobileAuthOwner, getMobileAuthOwner } from './auth-owner'
import { AuthSession } from './auth-session'
import { EDITION_MANIFEST } from './builtin-manifests'
import { FakeAuthService } from './fake-auth-service'
import { applyResolvedClientEndpoints } from './session-realm'

/**
 * `budget` is how many more writes succeed, and `run` numbers the simulated life of the app that a
 * write belongs to. They are hoisted because the mock factories below are moved above the ordinary
 * statements and still need them.
 */
const disk = vi.hoisted(() => ({ items: new Map<string, string>(), budget: Number.POSITIVE_INFINITY, mode: 'crash' as 'crash' | 'fail', run: 0 }))
vi.mock('@/platform/secure-store', () => {
  // The run number is taken before the pause. A write begun before `disk.run` goes up therefore
  // neither changes the items nor settles, just as if its process had died.
  const write = async (change: () => void) => {
    const run = disk.run
    await Promise.resolve()
    if (run !== disk.run) return new Promise<void>(() => undefined)
    if (disk.budget-- <= 0) {
      if (disk.mode === 'crash') return new Promise<void>(() => undefined)
      // The budget has already been lowered here. Starting from 0 it reads -1, -2 and -3 on three
      // writes in a row; all three throw, and the third also restores the budget, so the fourth
      // write succeeds.
      if (disk.budget < -2) disk.budget = Number.POSITIVE_INFINITY
      throw new Error('full')
    }
    change()
  }
  return {
    secureStore: {
      getItem: async (key: string) => disk.items.get(key) ?? null,
      setItem: (key: string, value: string) => write(() => void disk.items.set(key, value)),
      removeItem: (key: string) => write(() => void disk.items.delete(key)),
    },
  }
})
const http = vi.hoisted(() => ({ fetch: null as unknown as (url: string, request: never) => Promise<Response> }))
vi.mock('@/platform/http', () => ({ httpRequest: (url: string, request: never) => http.fetch(url, request) }))

const baseUrl = 'http://localhost:4780'
const keyOf = (id: string) => accountVaultKey('cn', id)
const tick = () => new Promise((r) => setTimeout(r, 0))

/**
 * The owner lives in a module and not in the session, so it is cleared before a new session
 * starts.
 */
function open(clock: ManualClock) {
  setMobileAuthOwner(null)
  return new AuthSession({
    clock,
    appState: { get: () => 'active', subscribe: () => () => undefined },
    clientFor: authClientFor,
    openAuthSession: () => new Promise(() => undefined),
    acquireNativeSocialCredential: async () => ({}),
    releaseAccount: async () => undefined,
    clearAccountData: async () => undefined,
    afterSignIn: () => undefined,
  })
}
/**
 * A xorshift generator: one seed gives one sequence of numbers. `>>> 0` keeps the state unsigned,
 * so the quotient stays below 1. A state of 0 would repeat for ever, but seeds 1 to 400 don't lead
 * to it.
 */
function rng(seed: number) {
  let s = seed * 2654435761 >>> 0
  return () => { s ^= s << 13; s >>>= 0; s ^= s >>> 17; s ^= s << 5; s >>>= 0; return s / 4294967296 }
}
const ids = ['anna', 'ben', 'cleo']
for (const mode of ['crash', 'fail'] as const)
test(`fuzz ${mode}`, async () => {
  const problems: string[] = []
  for (let seed = 1; seed <= 400; seed++) {
    const random = rng(seed)
    const pick = <T,>(list: T[]) => list[Math.floor(random() * list.length)] as T
    // Raising `run` here also cuts off writes left over from the previous seed, which could
    // otherwise land in the emptied map.
    disk.items.clear(); disk.run++; disk.budget = Number.POSITIVE_INFINITY; disk.mode = mode
    const service = new FakeAuthService()
    http.fetch = service.fetch
    for (const id of ids) service.addAccount(id)
    applyResolvedClientEndpoints({ ...EDITION_MANIFEST, region: null })
    const clock = new ManualClock()
    let s = open(clock)
    await s.started
    const steps: string[] = []
    // With somebody signed in, a login has to be announced as an added account first.
    const login = async (id: string) => {
      if (s.core.current.user) s.operations.beginAddAccount()
      await s.operations.dispatchLoginAction({ type: 'password-login', username: id, password: 'x' })
    }
    for (const id of ids) await login(id)
    const saved = new Set(ids)
    for (let round = 0; round < 4; round++) {
      // Between 0 and 9 writes succeed in this round; with 0 the very first one is stopped.
      disk.budget = Math.floor(random() * 10)
      // About half the rounds get a delay. Its limit is drawn anew on each pass, so it lasts at
      // most five ticks.
      service.hold = random() < 0.5 ? async () => { for (let i = 0; i < random() * 5; i++) await tick() } : null
      const work: Promise<unknown>[] = []
      for (let i = 0; i < 4; i++) {
        const op = pick(['switch', 'switch', 'refresh', 'call', 'expire', 'addcancel', 'login'])
        const id = pick(ids)
        steps.push(`${op}:${id}`)
        if (op === 'switch') work.push(s.operations.switchAccount(keyOf(id)))
        if (op === 'refresh') work.push(s.operations.refreshAccessToken())
        if (op === 'expire') service.expireAccessTokens()
        if (op === 'call') {
          const owner = getMobileAuthOwner()
          work.push(s.operations.apiFetch<{ accountId: string }>('/api/thing', { baseUrl }).then((a) => {
            if (a.accountId !== owner.accountId) problems.push(`${seed} answered ${a.accountId} for ${owner.accountId}`)
          }))
        }
        if (op === 'addcancel' && s.core.current.user) { s.operations.beginAddAccount(); work.push(s.operations.cancelAddAccount()) }
        if (op === 'login') work.push(login(id))
        // Handlers are attached at once so that an early rejection isn't reported as unhandled.
        // `work` keeps the original promises.
        for (const w of work) w.catch(() => undefined)
        if (random() < 0.7) for (let k = 0; k < random() * 4; k++) await tick()
      }
      for (let k = 0; k < 12; k++) await tick()
      if (mode === 'crash') {
        // Writes still in their pause see another run number and hang, so the dead session can't
        // touch what the next one reads.
        s.dispose(); disk.run++
      } else { service.hold = null; await Promise.race([Promise.allSettled(work), (async () => { for (let k = 0; k < 60; k++) await tick() })()]) }
      steps.push('|')
      disk.budget = Number.POSITIVE_INFINITY
      service.hold = null
      if (mode === 'crash') {
        // The stored items outlive the reset because `disk` belongs to this test. Endpoints set in
        // the old modules don't, so they are applied again before the session is built.
        vi.resetModules()
        // queues of the dead run are stuck: fresh modules
        const fresh = await import('./auth-session')
        const owner = await import('./auth-owner')
        const realm = await import('./session-realm')
        const client = await import('./auth-client')
        realm.applyResolvedClientEndpoints({ ...EDITION_MANIFEST, region: null })
        void owner
        s = new fresh.AuthSession({ clock, appState: { get: () => 'active', subscribe: () => () => undefined }, clientFor: client.authClientFor, openAuthSession: () => new Promise(() => undefined), acquireNativeSocialCredential: async () => ({}), releaseAccount: async () => undefined, clearAccountData: async () => undefined, afterSignIn: () => undefined }) as never
        await s.started
      } else if (s.core.current.addingAccount) await s.operations.cancelAddAccount().catch(() => undefined)
      const user = s.core.current.user?.id
      if (!user) { problems.push(`${seed} signed out after ${steps.join(' ')}`); break }
      const vault = JSON.parse(disk.items.get('zephyn.mobile.auth.accounts.v1') ?? '{}')
      if (Object.keys(vault.resources ?? {}).length !== 3) { problems.push(`${seed} lost an account: ${Object.keys(vault.resources ?? {})} after ${steps.join(' ')}`); break }
      for (const id of ids) {
        // A rejection is turned into a value: anything truthy in `e` counts as a failed switch,
        // and the current user must match as well.
        const e = await s.operations.switchAccount(keyOf(id)).catch((x) => x)
        if (e || s.core.current.user?.id !== id) { problems.push(`${seed} cannot use ${id} (${e?.code}) after ${steps.join(' ')}`); saved.delete(id) }
        const a = await s.operations.apiFetch<{ accountId: string }>('/api/thing', { baseUrl }).catch((x) => x)
        if (a.accountId !== id) problems.push(`${seed} wrong answer ${a.accountId ?? a.code} for ${id}`)
      }
      if (problems.length) break
    }
    s.dispose()
    if (problems.length > 6) break
  }
  expect(problems).toEqual([])
}, 120_000)
