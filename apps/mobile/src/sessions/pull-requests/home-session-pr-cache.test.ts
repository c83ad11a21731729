/*
 * Runs the pull request cache together with the real loader, against a made-up computer and a
 * clock moved by hand. A test starts a read, lets it settle, and then looks at what the cache
 * holds or how long it asks to wait. Times passed as now decide freshness, while the manual clock
 * drives only the delayed storing.
 */
import { beforeEach, expect, test } from 'vitest'
import { CodedError } from '@/lib/coded-error'
import { ManualClock, settle } from '@/lib/manual-clock'
import {
  clearHomeSessionPrCache,
  expireHomeSessionPr,
  homeSessionPrCacheKey,
  hydrateHomeSessionPr,
  readHomeSessionPr,
  refreshHomeSessionPr,
} from './home-session-pr-cache'
import type { PrStatus } from './pr-status'
import { loadHomeSessionPr } from './session-pull-requests'

/**
 * lastSeenAt equals the number, so a higher number was seen more recently.
 */
const ref = (prNumber: number, more: object = {}) => ({
  owner: 'garden',
  repo: 'diary',
  prNumber,
  lastSeenAt: prNumber,
  ...more,
})
const open = (prNumber: number): PrStatus => ({ ...ref(prNumber), ok: true, status: 'open' })
const KEY = homeSessionPrCacheKey(1, 'pc', 's')
const place = { scope: 1, userId: 'me', deviceId: 'pc', sessionId: 's', related: false }

/** A computer with these pull requests; a code host that may be away. */
const computer =
  (refs: object[], statuses: unknown) =>
  async <Result>(_: string, channel: string): Promise<Result> => {
    // Only the list of refs has its own answer; any other channel gets the statuses. An Error
    // therefore fails the status request while the refs still arrive.
    if (channel.endsWith('pr-refs:list')) return refs as Result
    if (statuses instanceof Error) throw statuses
    return statuses as Result
  }
// The arrow returns the promise, so each test waits until the stored rows are gone.
beforeEach(() => clearHomeSessionPrCache())

test('a row asks again only when its answer has grown old or something has happened', async () => {
  const clock = new ManualClock()
  let reads = 0
  const start = (known: Parameters<typeof loadHomeSessionPr>[3]) => {
    reads += 1
    return loadHomeSessionPr(computer([ref(1)], [open(1)]), 'pc', 's', known)
  }
  const refresh = (now: number, refreshKey = 'a') => refreshHomeSessionPr(KEY, start, { now, refreshKey }, clock)
  // The first call starts a read. The second has a new refresh key, but that read is still under
  // way, so it gets the rest of the ten seconds: 10,000 - 500 = 9,500.
  expect([refresh(0), refresh(500, 'b')]).toEqual([0, 9_500])
  await settle()
  expect(readHomeSessionPr(KEY)).toMatchObject({ ref: { prNumber: 1 }, status: { status: 'open' } })
  // The same key at 30 s is still fresh, hence 0. Key "b" at 4 s is eventful and must wait 10,000
  // - 4,000 = 6,000. Neither starts a read.
  expect([refresh(30_000), refresh(4_000, 'b'), reads]).toEqual([0, 6_000, 1])
  refresh(90_000)
  // Without this, the request one millisecond later would find a read on its way and start none.
  expireHomeSessionPr(KEY)
  refresh(90_001)
  expect(reads).toBe(3)
})

test('while the code host is away a pull request keeps the state that was known', async () => {
  const load = (statuses: unknown, known = null as Awaited<ReturnType<typeof loadHomeSessionPr>>, related = false) =>
    loadHomeSessionPr(
      computer([ref(1, { pinned: true }), ref(9), ref(0), ref(5), ref(3)], statuses),
      'pc',
      's',
      known,
      related,
    )
  const known = await load([open(9)])
  expect(known?.ref.prNumber).toBe(9)
  expect(await load(new CodedError('FETCH'), known)).toEqual(known)
  const related = await load([{ ...ref(9), ok: false, reason: 'fetch-failed' }], known, true)
  // The failed answer for 9 gives way to its known open state, while 1 and 5 never had a status.
  expect([related, ...(related?.additional ?? [])].map((entry) => [entry?.ref.prNumber, entry?.status?.ok])).toEqual([
    [1, undefined],
    [9, true],
    [5, undefined],
  ])
})

test('an answer that makes no sense costs no other, nor does a host that is written as null', async () => {
  // Only the first ref is usable, and its null host must still match an answer that has no host.
  const refs = [ref(1, { provider: null, host: null }), ref(2, { host: 5 }), ref(3, { owner: null })]
  const known = await loadHomeSessionPr(computer(refs, [null, { ok: true }, open(1)]), 'pc', 's')
  expect(known).toMatchObject({ ref: { prNumber: 1 }, status: { status: 'open' } })
})

test('what was known is there at the next start, unless somebody signed out', async () => {
  const clock = new ManualClock()
  const read = () => loadHomeSessionPr(computer([ref(1)], [open(1)]), 'pc', 's')
  refreshHomeSessionPr(KEY, read, { persist: place }, clock)
  await settle()
  // The timer is set only once the read has completed, so settling comes first; the second settle
  // lets the write finish.
  await clock.advance(1_200)
  await settle(100)
  // A new scope has no entry in memory, so a value found under it must come from the store.
  const nextStart = homeSessionPrCacheKey(2, 'pc', 's')
  await hydrateHomeSessionPr(2, 'me')
  expect(readHomeSessionPr(nextStart)).toMatchObject({ ref: { prNumber: 1 }, status: { status: 'open' } })
  await clearHomeSessionPrCache()
  await hydrateHomeSessionPr(3, 'me')
  expect(readHomeSessionPr(homeSessionPrCacheKey(3, 'pc', 's'))).toBeNull()
})
