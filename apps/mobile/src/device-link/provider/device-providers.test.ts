/*
 * Exercises the provider cache on a manual clock: shared reads, overtaking, expiry, retries,
 * failures and order. Each test gets its own cache, so nothing carries over, and looks at it
 * through shown(), the ids a screen would get for 'pc'. held() makes a read that answers only on
 * demand, which fixes the order of events.
 */
import type { ProviderDirectory } from 'tamber-shared/records'
import { beforeEach, expect, test, vi } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import { createDeviceProviders, orderDeviceProviders } from './device-providers'

const provider = (id: string) => ({ id, name: id, agents: [], connected: true, models: {} })
const reply = (id: string, providerContinuity?: ProviderDirectory['providerContinuity']): ProviderDirectory => ({
  providers: [provider(id)],
  ...(providerContinuity && { providerContinuity }),
})
const failure = (code: string) => Object.assign(new Error(`[${code}] refused`), { code })

let clock: ManualClock
let cache: ReturnType<typeof createDeviceProviders>
beforeEach(() => {
  clock = new ManualClock()
  cache = createDeviceProviders(clock)
})
const shown = () => cache.getCachedDeviceProviders('pc')?.providers.map(({ id }) => id)

/** A read that answers when told to. */
function held() {
  // Does nothing until the read has been called, so a test has to let the read start before it
  // answers.
  let answer = (_: ProviderDirectory) => {}
  const read = vi.fn(() => new Promise<ProviderDirectory>((resolve) => (answer = resolve)))
  return { read, answer: (value: ProviderDirectory) => answer(value) }
}

test('one read serves all callers, and an answer after the eviction only its own', async () => {
  const changed = vi.fn()
  cache.subscribeDeviceProviders('pc', changed)
  const late = held()
  const first = cache.fetchDeviceProviders('pc', late.read)
  const second = cache.fetchDeviceProviders('pc', late.read)
  await settle()
  expect(late.read).toHaveBeenCalledTimes(1)
  cache.evictDeviceProviders('pc')
  // The answer comes after the eviction: both callers still get it, but the cache stays empty and
  // the listener hears nothing.
  late.answer(reply('old'))
  expect((await first).providers).toEqual((await second).providers)
  expect(shown()).toBeUndefined()
  expect(changed).not.toHaveBeenCalled()
})

test('a fresh read overtakes an ordinary one and keeps the list on screen meanwhile', async () => {
  await cache.fetchDeviceProviders('pc', async () => reply('known'))
  const reasons = vi.fn()
  cache.subscribeDeviceProvidersGen('pc', reasons)
  const [fresh, never] = [held(), held()]
  const asked = cache.fetchDeviceProvidersFresh('pc', fresh.read)
  // A fresh read does not overtake another fresh one; the second caller gets the very same
  // promise.
  expect(cache.fetchDeviceProvidersFresh('pc', never.read)).toBe(asked)
  await settle()
  expect(shown()).toEqual(['known'])
  fresh.answer(reply('new'))
  await asked
  // No reason was emitted, because no ordinary read was running that had to be overtaken.
  expect([shown(), reasons.mock.calls]).toEqual([['new'], []])

  cache.evictDeviceProviders('pc')
  const ordinary = held()
  const overtaken = cache.fetchDeviceProviders('pc', ordinary.read)
  // Now an ordinary read is open. The fresh one supersedes it, which emits 'fresh-invalidate', and
  // the late ordinary answer does not replace 'newest'.
  await cache.fetchDeviceProvidersFresh('pc', async () => reply('newest'))
  ordinary.answer(reply('ordinary'))
  await overtaken
  expect([shown(), reasons.mock.calls]).toEqual([['newest'], [['evict'], ['fresh-invalidate']]])
})

test('the list goes when its host no longer vouches for it, also when the clock was set back', async () => {
  const reasons = vi.fn()
  cache.subscribeDeviceProvidersGen('pc', reasons)
  await cache.fetchDeviceProviders('pc', async () => reply('a', { stale: false, remainingMs: 60_000 }))
  // The wall clock goes back an hour, yet the list still ends 60,000 ms after the read, so its
  // lifetime has to follow elapsed time.
  clock.setWallClock(clock.now() - 3_600_000)
  await clock.advance(59_999)
  expect(shown()).toEqual(['a'])
  await clock.advance(1)
  expect([shown(), reasons.mock.calls, clock.pending]).toEqual([undefined, [['evict']], 0])

  // An answer that the expiry does not accept makes the call itself fail and is not kept.
  const expired = cache.fetchDeviceProviders('pc', async () => reply('a', { stale: true, remainingMs: 1_800_001 }))
  await expect(expired).rejects.toThrow('[MODEL_VISIBILITY_NOT_READY] Provider directory snapshot expired')
  expect(shown()).toBeUndefined()
})

test('a host that is still starting is asked three times; an eviction ends that', async () => {
  const read = vi.fn(async () => Promise.reject(failure('MODEL_VISIBILITY_NOT_READY')))
  const failed = cache.fetchDeviceProviders('pc', read).catch((error) => error.code)
  // The waits double: 250 ms before the second read, 500 ms before the third, and then the error
  // reaches the caller.
  await clock.advance(250)
  expect(read).toHaveBeenCalledTimes(2)
  await clock.advance(500)
  expect([await failed, read.mock.calls.length]).toEqual(['MODEL_VISIBILITY_NOT_READY', 3])

  const ended = cache.fetchDeviceProviders('pc', read).catch((error) => error.code)
  await settle()
  cache.evictDeviceProviders('pc')
  await clock.advance(1000)
  // Three reads came from the first call, so 4 means one read before the eviction and no retry in
  // the 1000 ms after it.
  expect([await ended, read.mock.calls.length]).toEqual(['MODEL_VISIBILITY_NOT_READY', 4])
})

test.each([
  ['CHANNEL_NOT_ALLOWED', undefined],
  ['PRECONDITION_FAILED', undefined],
  ['REMOTE_AGENT_SHARE_UNAVAILABLE', undefined],
  ['INVOKE_TIMEOUT', ['a']],
])('after %s the list shown is %j', async (code, left) => {
  await cache.fetchDeviceProviders('pc', async () => reply('a'))
  const errors = vi.fn()
  cache.subscribeDeviceProvidersError('pc', errors)
  // The first three codes take the list away. A timeout says nothing about access, so 'a' stays;
  // the error listener is called once in each case.
  await cache.fetchDeviceProvidersFresh('pc', () => Promise.reject(failure(code))).catch(() => {})
  expect([shown(), errors.mock.calls.length]).toEqual([left, 1])
})

test('a record of another version is left out instead of breaking every picker', async () => {
  const odd = [{ id: 'no-agents', name: 'x' }, null, provider('ok')]
  await cache.fetchDeviceProviders('pc', async () => ({ providers: odd }))
  expect(shown()).toEqual(['ok'])
})

test('the host names the order; what it does not name follows', () => {
  // 'b' occurs twice and 'x' has no record: 'b' comes first and once, 'x' is skipped, 'a' and 'c'
  // keep their order.
  const providers = ['a', 'b', 'c', 'b'].map(provider)
  expect(orderDeviceProviders({ providers, providerOrder: ['b', 'x'] }).providers.map(({ id }) => id)).toEqual([
    'b',
    'a',
    'c',
  ])
})
