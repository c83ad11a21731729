/*
 * Checks the relay route that the module keeps for the whole process: which address traffic takes,
 * what a request may carry, and when listeners and waiters hear of it. The active relay is taken
 * away after each test, but the generation and the known addresses stay, so a test compares with a
 * generation that it read itself.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { settle } from '@/lib/manual-clock'
import {
  deviceLinkMediaApiBaseUrl,
  getSelfHostedRelayRouteGeneration,
  type SelfHostedRelay,
  selfHostedRelayAuthorizationFor,
  setActiveSelfHostedRelay,
  setSelfHostedRelayLoading,
  subscribeSelfHostedRelayRoute,
  waitForSelfHostedRelayRoute,
} from './self-hosted-relay'
import { DEVICE_LINK_API_BASE_URL, getOfficialDeviceLinkApiBaseUrl } from './session-realm'

const signing = { deviceId: 'phone', ownerPublicKey: 'key', seed: 'seed' }
/**
 * The untidy address exercises the normalising: spaces and the last slash go, scheme and host
 * become lower case, and /Path keeps its capital.
 */
const relay: SelfHostedRelay = {
  relayId: 'r1',
  name: 'Home',
  baseUrl: ' HTTPS://Relay.Example:8443/Path/ ',
  credential: 'secret',
  signing,
}
afterEach(() => setActiveSelfHostedRelay(null))

test('traffic follows the relay, and only a real change tells the listeners', () => {
  const changed = vi.fn()
  const unsubscribe = subscribeSelfHostedRelayRoute(changed)
  const before = getSelfHostedRelayRouteGeneration()
  setActiveSelfHostedRelay(relay)
  // A null skein and a false skeinOnly mean the same as leaving them out, so this second call
  // counts as no change.
  setActiveSelfHostedRelay({ ...relay, signing: { ...signing, skein: null }, skeinOnly: false })
  expect([changed.mock.calls.length, getSelfHostedRelayRouteGeneration()]).toEqual([1, before + 1])
  expect(DEVICE_LINK_API_BASE_URL).toBe('https://relay.example:8443/Path')
  expect(deviceLinkMediaApiBaseUrl('zephyn/device-link/shared-task/t1/pc/x')).toBe(getOfficialDeviceLinkApiBaseUrl())
  // Another seed alone is a real change, because the signing identity is part of what is compared.
  setActiveSelfHostedRelay({ ...relay, signing: { ...signing, seed: 'other' } })
  expect(changed).toHaveBeenCalledTimes(2)
  unsubscribe()
})

test('the credential goes to the active relay alone; an earlier relay gets nothing, not even the account', () => {
  setActiveSelfHostedRelay(relay)
  expect(selfHostedRelayAuthorizationFor('https://relay.example:8443/Path/')).toEqual({
    kind: 'relay',
    credential: 'secret',
  })
  expect(selfHostedRelayAuthorizationFor('https://service.example')).toBeNull()
  setActiveSelfHostedRelay({ ...relay, baseUrl: 'https://new.example', credential: null })
  // Blocked differs from null: the address is still known as a relay, so the request may not fall
  // back to the account's token.
  expect(selfHostedRelayAuthorizationFor('https://relay.example:8443/Path')).toEqual({ kind: 'blocked' })
  expect(selfHostedRelayAuthorizationFor('https://new.example')).toEqual({ kind: 'blocked' })
})

test('whoever needs the route waits until the stored one is read', async () => {
  setSelfHostedRelayLoading(true)
  const order: string[] = []
  // Had the promise not waited, settle would have let it push its entry before "loaded".
  void waitForSelfHostedRelayRoute().then(() => order.push('route'))
  await settle()
  order.push('loaded')
  setSelfHostedRelayLoading(false)
  await settle()
  expect(order).toEqual(['loaded', 'route'])
})
