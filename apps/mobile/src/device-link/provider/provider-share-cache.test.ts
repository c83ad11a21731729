/*
 * Exercises the share cache on a hand-driven clock: how long catalogues and missing shares last,
 * and what complete, failed and late answers do to them. Each test gets a fresh cache with one
 * listener on the device 'pc', feeds it answers through refresh and reads the result through
 * shown. Time passes only through clock.advance, so deadlines can be checked to the minute.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import { createProviderShareCache } from './provider-share-cache'

const MINUTE = 60_000
const provider = (id: string) => ({ id, name: id, agents: ['pi'], connected: true, models: { pi: [] } })
const catalog = (remainingMs?: number) => ({
  providers: [provider('p'), provider('other')],
  ...(remainingMs !== undefined && { providerContinuity: { stale: false, remainingMs } }),
})
const share = (shareId: string, fields: object = {}) => ({
  agentDeviceId: `share:${shareId}`,
  shareId,
  providerId: 'p',
  providerLabel: 'Label',
  deviceName: 'Zephyn',
  owner: { displayName: 'Ann' },
  hostOnline: true,
  ...fields,
})

let clock: ManualClock
let cache: ReturnType<typeof createProviderShareCache>
let listener: ReturnType<typeof vi.fn<(entries: unknown[]) => void>>
beforeEach(() => {
  clock = new ManualClock()
  cache = createProviderShareCache(clock)
  listener = vi.fn<(entries: unknown[]) => void>()
  cache.subscribeProviderShareCatalogs('pc', listener)
})
// Clearing must release every timer; one left behind fails the test that made it.
afterEach(() => {
  cache.clearAllProviderShareCatalogs()
  expect(clock.pending).toBe(0)
})
const refresh = (shares: object[], ready = true) =>
  cache.refreshProviderShareCatalogs('pc', async () => ({ shares, ready }))
/** Share ids; those without a catalogue in brackets. */
const shown = () =>
  cache.getCachedProviderShareCatalogs('pc')?.map(({ shareId, payload }) => (payload ? shareId : `(${shareId})`))

test('a share keeps its catalogue while its host vouches for it, and shows only the shared provider', async () => {
  await refresh([share('s1', { catalog: catalog(10 * MINUTE) }), share('s2', { catalog: catalog() })])
  expect(cache.getCachedProviderShareCatalogs('pc')?.[0]?.payload?.providers.map(({ id }) => id)).toEqual(['p'])
  // Silence about s1's catalogue leaves the earlier one in force, while the pause of s2 hides even
  // the catalogue sent with it.
  await refresh([share('s1'), share('s2', { status: 'paused', catalog: catalog() })])
  expect(shown()).toEqual(['s1', '(s2)'])
  await clock.advance(10 * MINUTE)
  expect(shown()).toEqual(['(s1)', '(s2)'])
  // Two answers and one expiry make three notices.
  expect(listener).toHaveBeenCalledTimes(3)
})

test('a share that is missing while others still come stays half an hour after it was last seen', async () => {
  await refresh([share('s1', { catalog: catalog() }), share('s2', { catalog: catalog(5 * MINUTE) })])
  await clock.advance(4 * MINUTE)
  // At minute 4 both shares go missing. s2 may stay until minute 5, as far as its host vouched; s1
  // has no such limit and gets the full half hour from minute 0.
  await refresh([], false)
  expect([shown(), cache.isProviderShareCatalogComplete('pc')]).toEqual([['s1', 's2'], false])
  await clock.advance(MINUTE)
  expect(shown()).toEqual(['s1'])
  // A second incomplete answer at minute 5 must not renew the deadline of s1: 4 + 1 + 25 minutes
  // reach the original half hour.
  await refresh([], false)
  await clock.advance(25 * MINUTE)
  expect(shown()).toEqual([])
  expect(listener.mock.lastCall).toEqual([[]])
})

test('a complete answer removes what it omits; a host without shares has none', async () => {
  await refresh([share('s1'), share('s2')])
  await refresh([share('s2')])
  expect(shown()).toEqual(['(s2)'])
  // This code means that the host does not know the request, which counts as a complete and empty
  // answer instead of a failure.
  const unsupported = Object.assign(new Error(), { code: 'CHANNEL_NOT_ALLOWED' })
  await cache.refreshProviderShareCatalogs('pc', () => Promise.reject(unsupported))
  expect([shown(), cache.isProviderShareCatalogComplete('pc')]).toEqual([[], true])
})

test('withdrawn access drops everything, a time-out nothing, a late answer changes nothing', async () => {
  await refresh([share('s1')])
  const fail = (code: string) =>
    cache.refreshProviderShareCatalogs('pc', () => Promise.reject(Object.assign(new Error(), { code }))).catch(() => {})
  await fail('INVOKE_TIMEOUT')
  expect(shown()).toEqual(['(s1)'])
  await fail('SHARE_REVOKED')
  // Undefined, unlike an empty list, means that nothing is known of this computer any more.
  expect(shown()).toBeUndefined()

  let answer = (_: unknown) => {}
  const late = cache.refreshProviderShareCatalogs('pc', () => new Promise((resolve) => (answer = resolve)))
  // Lets the read begin: until the promise has put its resolve into answer, calling that would do
  // nothing.
  await settle()
  cache.evictProviderShareCatalogs('pc')
  answer({ shares: [share('s1')] })
  // The caller still receives what was read, although the eviction keeps it out of the cache.
  expect(await late).toHaveLength(1)
  expect(shown()).toBeUndefined()
})
