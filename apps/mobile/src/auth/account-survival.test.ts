/*
 * Plays random but repeatable stories of three accounts on one phone, while the app is killed or
 * its store refuses writes. A run of the app gets fresh modules, and the stored items and the fake
 * service are handed on from one run to the next, as they would outlast a real crash. Actions
 * overlap within a round, with delayed and lost answers. After each round every account must still
 * be reachable and must be answered in its own name.
 */
import { expect, test, vi } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import type { AuthSession } from './auth-session'
import { FakeAuthService } from './service/fake-auth-service'

type Trouble = 'crashes' | 'fails to write'

const ids = ['anna', 'ben', 'cleo']
const keyOf = (id: string) => JSON.stringify(['cn', id])
const never = () => new Promise<never>(() => undefined)
/**
 * Each tick lets the promise callbacks that are ready run to their end, so a count of ticks
 * decides how far overlapping work gets.
 */
const ticks = async (count: number) => {
  for (let tick = 0; tick < count; tick++) await new Promise(setImmediate)
}

function seededRandom(seed: number) {
  // The same seed gives the same choices, so the seed in a failing story replays it. The state
  // stays below 2 ** 32, which keeps the result between 0 and limit - 1: `random(2)` is 0 or 1.
  let state = (seed * 2654435761) >>> 0
  return (limit: number) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return Math.floor((state / 2 ** 32) * limit)
  }
}

/** One run of the app with modules of its own. Once it is killed, nothing of it reaches the store or the service. */
class AppRun {
  session!: AuthSession
  isAlive = true
  writesLeft = Number.POSITIVE_INFINITY
  /** The service did what it was asked, and the phone does not learn of it. */
  isAnswerLost = () => false
  readonly trouble: Trouble
  readonly items: Map<string, string>

  constructor(items: Map<string, string>, trouble: Trouble) {
    this.items = items
    this.trouble = trouble
  }

  async start(service: FakeAuthService): Promise<this> {
    // Life is checked before the work and again after it. A request under way at the kill may
    // still change the service, but its answer never arrives. Dead calls hang instead of failing,
    // since a rejection would let the dead run's error handling go on.
    const whileAlive = async <Result>(work: () => Result) => {
      const result = this.isAlive ? await work() : never()
      return this.isAlive ? result : never()
    }
    // The mocks must stand before the imports below, which load the modules anew and bind them to
    // this run's items and life.
    vi.resetModules()
    vi.doMock('@/platform/storage/secure-store', () => ({
      secureStore: {
        getItem: (key: string) => whileAlive(() => this.items.get(key) ?? null),
        setItem: (key: string, value: string) => whileAlive(() => this.write(() => this.items.set(key, value))),
        removeItem: (key: string) => whileAlive(() => this.write(() => this.items.delete(key))),
      },
    }))
    vi.doMock('@/platform/network/http', () => ({
      httpRequest: (url: string, request: never) =>
        whileAlive(async () => {
          const answer = await service.fetch(url, request)
          if (this.isAnswerLost()) throw new TypeError('Network request failed')
          return answer
        }),
    }))
    const { AuthSession } = await import('./auth-session')
    const { authClientFor } = await import('./auth-client')
    const { EDITION_MANIFEST } = await import('./endpoints/builtin-manifests')
    const { applyResolvedClientEndpoints } = await import('./session-realm')
    applyResolvedClientEndpoints({ ...EDITION_MANIFEST, region: null })
    this.session = new AuthSession({
      clock: new ManualClock(),
      appState: { get: () => 'active', subscribe: () => () => undefined },
      clientFor: authClientFor,
      openAuthSession: never,
      acquireNativeSocialCredential: async () => ({}),
      releaseAccount: async () => undefined,
      clearAccountData: async () => undefined,
      afterSignIn: () => undefined,
    })
    await this.session.started
    return this
  }

  private write(change: () => void): Promise<void> | void {
    // With `writesLeft` at 2, two changes go through, removals included, and the third meets the
    // trouble. A crash leaves that third change undone and stops the run there.
    if (this.writesLeft-- > 0) return change()
    if (this.trouble === 'crashes') {
      this.isAlive = false
      return
    }
    // Three writes in a row fail, at -1, -2 and -3; then the store works again, so the app also
    // has to recover within the same run.
    if (this.writesLeft < -2) this.writesLeft = Number.POSITIVE_INFINITY
    throw new Error('The store is full')
  }

  async signIn(id: string): Promise<void> {
    const { core, operations } = this.session
    if (core.current.user) operations.beginAddAccount()
    await operations.dispatchLoginAction({ type: 'password-login', username: id, password: 'secret' })
  }

  /** The account in whose name the service answers. */
  async call(): Promise<string> {
    const baseUrl = 'http://localhost:4780'
    return (await this.session.operations.apiFetch<{ accountId: string }>('/api/thing', { baseUrl })).accountId
  }

  kill(): void {
    this.isAlive = false
    this.session.dispose()
  }
}

async function liveThrough(seed: number, trouble: Trouble): Promise<void> {
  const random = seededRandom(seed)
  const told = [`seed ${seed}`]
  const service = new FakeAuthService()
  for (const id of ids) service.addAccount(id)
  let app = await new AppRun(new Map(), trouble).start(service)
  for (const id of ids) await app.signIn(id)

  const actions: Record<string, (id: string) => Promise<unknown>> = {
    switch: (id) => app.session.operations.switchAccount(keyOf(id)),
    refresh: () => app.session.operations.refreshAccessToken(),
    async call() {
      // Noted before the request, because another action may switch the account while the answer
      // is on its way.
      const asked = app.session.core.current.user?.id
      const answered = await app.call()
      if (answered !== asked) told.push(`MIXED UP: ${answered} answered for ${asked}`)
    },
    async 'add and cancel'() {
      if (app.session.core.current.user) app.session.operations.beginAddAccount()
      await app.session.operations.cancelAddAccount()
    },
    'sign in': (id) => app.signIn(id),
  }
  const pick = <Item>(list: readonly Item[]) => list[random(list.length)] as Item

  for (let round = 0; round < 3; round++) {
    // Eight delays of 0 to 5 ticks, used in turn by the requests of this round. The answers walk
    // through the same list, and one that meets a 5 is lost.
    const delays = Array.from({ length: 8 }, () => random(6))
    let requests = 0
    let answers = 0
    service.hold = () => ticks(delays[requests++ % 8] ?? 0)
    app.isAnswerLost = () => delays[answers++ % 8] === 5
    if (random(2)) service.expireAccessTokens()
    app.writesLeft = random(12)
    const work: Promise<unknown>[] = []
    for (let step = 0; step < 4; step++) {
      const action = pick(Object.keys(actions))
      const id = pick(ids)
      told.push(`${action} ${id}`)
      // An action may well fail under such trouble. What counts is the state that the round leaves
      // behind.
      work.push(actions[action]?.(id).catch(() => undefined) as Promise<unknown>)
      await ticks(random(4))
    }
    told.push(trouble)
    if (trouble === 'crashes') {
      // The work is not awaited here: calls of a dead run never settle. The kill comes after 0 to
      // 19 ticks, whether or not a write has already stopped the run.
      await ticks(random(20))
      app.kill()
      service.hold = null
      app = await new AppRun(app.items, trouble).start(service)
    } else {
      // The trouble ends only once all actions have settled, so that the checks below run against
      // a working store and service.
      await Promise.all(work)
      service.hold = null
      app.isAnswerLost = () => false
      app.writesLeft = Number.POSITIVE_INFINITY
      await app.session.operations.cancelAddAccount()
    }

    const story = told.join(', ')
    expect(story).not.toContain('MIXED UP')
    expect(app.session.core.current.user, story).not.toBeNull()
    for (const id of ids) {
      const fail = (error: unknown) => expect.unreachable(`${id}: ${error} after ${story}`)
      // Being listed is not enough: each account has to be switched to and get an answer, which
      // needs credentials that still work.
      await app.session.operations.switchAccount(keyOf(id)).catch(fail)
      expect(await app.call().catch(fail), story).toBe(id)
    }
  }
  app.kill()
}

/** 174, 194, 290 and 587 once ended at the sign-in screen: the app had died between two writes of a sign-in. */
const seeds = [174, 194, 290, 587, ...Array.from({ length: 4 }, (_, index) => index + 1)]

test.each<Trouble>(['crashes', 'fails to write'])('no account is lost or mixed up when the app %s', async (trouble) => {
  // One story after the other, because module mocks are shared by the whole file.
  for (const seed of seeds) await liveThrough(seed, trouble)
})
