/*
 * Tests saving, loading and leaving a relay through the real settings module, with fetch replaced
 * and storage made to fail where a case needs it. Switching the account is what sets off a load,
 * so the tests change owners to force one.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { getMobileAuthOwner, setMobileAuthOwner } from '@/auth/auth-owner'
import { getActiveSelfHostedRelay, waitForSelfHostedRelayRoute } from '@/auth/self-hosted-relay'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { secureStore } from '@/platform/storage/secure-store'
import { clearSelfHostedRelay, saveSelfHostedRelay } from './relay-settings'

const KEY = 'A'.repeat(43)
/**
 * The owner is read when this is called, so setMobileAuthOwner has to come first. `change` is
 * spread last and can replace any field, the owner included.
 */
const relay = (change: object = {}) => ({
  owner: getMobileAuthOwner(),
  ...{ relayId: 'r1', name: 'Home', baseUrl: 'https://home.example/', deviceId: 'phone' },
  ...{ ownerPublicKey: KEY, credential: 'secret', seed: KEY, ...change },
})

/** The requests by which the phone takes leave of a relay. */
function hearLeaving() {
  const left: string[] = []
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, request) => {
    // Method, address and authorization in one string, so a single comparison covers all three.
    left.push(`${request?.method} ${url} ${new Headers(request?.headers).get('authorization')}`)
    return new Response('{}')
  })
  onTestFinished(() => void vi.restoreAllMocks())
  return left
}

test('a phone leaves the relay that it changes for another one, but not one that has only moved', async () => {
  const left = hearLeaving()
  setMobileAuthOwner('ada')
  await saveSelfHostedRelay(relay())
  // Same relayId at a new address: the phone has just joined there, and a DELETE would remove it
  // again.
  await saveSelfHostedRelay(relay({ baseUrl: 'https://moved.example', credential: 'newer' }))
  expect([getActiveSelfHostedRelay()?.baseUrl, left]).toEqual(['https://moved.example', []])
  await saveSelfHostedRelay(relay({ relayId: 'r2', baseUrl: 'https://other.example' }))
  // Sent to the moved address with the newer credential, which shows that the old route is
  // captured before the new one is published.
  expect(left).toEqual(['DELETE https://moved.example/api/device-link/devices/phone ZephynRelay newer'])
  await clearSelfHostedRelay()
})

test('a relay that can’t be read yet keeps the phone away from the service’s until it can', async () => {
  hearLeaving()
  setMobileAuthOwner('ada')
  await saveSelfHostedRelay(relay())
  // Going straight back to 'ada' would load nothing, as an account that is already loaded is
  // skipped.
  setMobileAuthOwner('grace')
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const reading = vi.spyOn(keyValueStore, 'getItem').mockRejectedValue(new Error('busy'))
  setMobileAuthOwner('ada')
  const known = vi.fn()
  void waitForSelfHostedRelayRoute().then(known)
  // The first read fails at once and the next comes after 500 ms, so at 400 the route is still
  // unknown. The 200 ms below pass that point, with storage working again.
  await vi.advanceTimersByTimeAsync(400)
  expect(known).not.toHaveBeenCalled()
  reading.mockRestore()
  await vi.advanceTimersByTimeAsync(200)
  expect([known.mock.calls.length, getActiveSelfHostedRelay()?.name]).toEqual([1, 'Home'])
})

test('a relay whose secrets are lost stays in sight, and can be joined again', async () => {
  hearLeaving()
  setMobileAuthOwner('ada')
  await saveSelfHostedRelay(relay())
  setMobileAuthOwner('grace')
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const reading = vi.spyOn(secureStore, 'getItem').mockRejectedValue(new Error('could not decrypt'))
  onTestFinished(() => reading.mockRestore())
  setMobileAuthOwner('ada')
  // Reads fail at 0, 500 and 1500 ms. At the third the next pause has grown to 2000 ms, which is
  // the patience limit, so the relay is published without its secrets.
  await vi.advanceTimersByTimeAsync(2_000)
  expect(getActiveSelfHostedRelay()).toMatchObject({ name: 'Home', credential: null, signing: null })
  await saveSelfHostedRelay(relay({ credential: 'newer' }))
  expect(getActiveSelfHostedRelay()?.credential).toBe('newer')
})

// An empty credential alone is already an invalid relay; with a certificate it passes that check
// and fails at the membership. 'private:other' fails because the network must be the one of relay
// 'r1'.
test.each([
  ['INVALID_RELAY', { baseUrl: 'ftp://home.example' }],
  ['INVALID_RELAY', { credential: '' }],
  ['SKEIN_IDENTITY_MISMATCH', { credential: '', skein: { certificate: {} } }],
  ['SKEIN_IDENTITY_MISMATCH', { skein: { version: 2, networkId: 'private:other', rootPublicKey: KEY } }],
  ['ACCOUNT_CHANGED', { owner: { accountId: 'x', accountKey: 'x', generation: 0 } }],
])('refuses with %s: %o', async (code, change) => {
  setMobileAuthOwner('hopper')
  // Lets the load for this account settle first, so that the null at the end comes from the
  // refusal and not from a load still running.
  await waitForSelfHostedRelayRoute()
  await expect(saveSelfHostedRelay(relay(change))).rejects.toThrow(code)
  expect(getActiveSelfHostedRelay()).toBeNull()
})
