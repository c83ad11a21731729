/*
 * Drives the source with a manual clock and a fetch that never answers, only rejecting when its
 * signal aborts. No certificate ever arrives, so `verify` stays false, and the tests count the
 * requests and watch their signals to see when a read starts, is held back or is given up.
 */
import { createRelaySigningKey } from 'tamber-shared/own-relay/relay-certificates'
import { afterEach, expect, test } from 'vitest'
import { setActiveSelfHostedRelay } from '@/auth/self-hosted-relay'
import { ManualClock } from '@/lib/manual-clock'
import { mobileRelayAuthCrypto } from './relay-auth-crypto'
import { createRelayFrameAuthSource } from './relay-frame-auth'
import type { RelayFetchRequest } from './relay-requests'

const key = createRelaySigningKey(mobileRelayAuthCrypto)
const signing = { deviceId: 'phone', ownerPublicKey: key.publicKey, seed: key.seed }
const route = { relayId: 'r1', name: 'Home', baseUrl: 'https://relay.example', credential: 'secret', signing }
const from = (src: string) => ({ v: 1, kind: 'push' as const, src, dst: 'phone' })
const auth = { t: 0, b: 'b'.repeat(16), r: '', c: 1, s: 's'.repeat(86) }

// The active route is shared by the whole module, so it must not leak into the next test.
afterEach(() => setActiveSelfHostedRelay(null))

function createSource() {
  const clock = new ManualClock()
  const requests: RelayFetchRequest[] = []
  const source = createRelayFrameAuthSource((_url, request) => {
    requests.push(request)
    return new Promise((_resolve, reject) =>
      request.signal?.addEventListener('abort', () => reject(new Error('aborted'))),
    )
  }, clock)
  return { clock, requests, source }
}

test('certificates are read at once, every ten minutes, and soon when a stranger speaks', async () => {
  const { clock, requests, source } = createSource()
  expect(source.currentFrameAuth()).toBeNull()
  setActiveSelfHostedRelay(route)
  const first = source.currentFrameAuth()
  // The second call returns the same object and starts no second read, since the first is still
  // open.
  expect(source.currentFrameAuth()).toBe(first)
  expect(requests).toHaveLength(1)
  expect(requests[0]?.headers).toEqual({ Authorization: 'ZephynRelay secret' })
  // Exactly the time limit of a certificate read.
  await clock.advance(10_000)
  expect(requests[0]?.signal?.aborted).toBe(true)
  // The last read began 10_000 ms ago, more than the 5_000 ms gap, so the first stranger starts
  // one; the other two find it still open.
  for (const stranger of ['a', 'b', 'c']) expect(first?.verify({ ...from(stranger), auth })).toBe(false)
  expect(requests).toHaveLength(2)
  // Counted from the second read, the ten minutes are just up, and the next call starts the third.
  await clock.advance(600_000)
  source.currentFrameAuth()
  expect(requests).toHaveLength(3)
  source.dispose()
})

test('a route that cannot sign lets nothing in, and an earlier route has no say any more', () => {
  const { requests, source } = createSource()
  setActiveSelfHostedRelay(route)
  const old = source.currentFrameAuth()
  expect(old?.sign(from(''))).toBeTruthy()
  setActiveSelfHostedRelay({ ...route, credential: null })
  // The route change alone stops the old state; nobody has asked for the new one yet.
  expect(requests[0]?.signal?.aborted).toBe(true)
  expect(old?.sign(from(''))).toBeNull()
  // Without a credential there is no state key at all; the seed 'x' gets one, but cannot sign.
  // Both must refuse, not return null as having no route does.
  for (const unusable of [
    { ...route, credential: null },
    { ...route, signing: { ...signing, seed: 'x' } },
  ]) {
    setActiveSelfHostedRelay(unusable)
    const blocking = source.currentFrameAuth()
    expect([blocking?.verify({ ...from('desk'), auth }), blocking?.sign(from(''))]).toEqual([false, null])
  }
  source.dispose()
})
