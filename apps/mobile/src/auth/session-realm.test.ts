/*
 * Checks which base addresses are in use after manifests, realm changes and a relay override. The
 * module's state is not reset between tests, so they build on each other in order; reading through
 * the namespace gives the current value of each exported address.
 */
import { expect, test } from 'vitest'
import { EDITION_MANIFEST } from './endpoints/builtin-manifests'
import * as realm from './session-realm'

test('the relay of the user stays in use whatever happens to the realm', async () => {
  realm.applyResolvedClientEndpoints({
    ...EDITION_MANIFEST,
    deviceLinkApiBaseUrl: 'https://link.example',
    region: null,
  })
  // Activating and resetting both rewrite the official address, but the override takes precedence
  // until it is set to null.
  realm.setDeviceLinkApiBaseOverride('https://relay.example')
  realm.activateMobileSessionRealm('cn')
  realm.resetMobileSessionRealm()
  expect(realm.DEVICE_LINK_API_BASE_URL).toBe('https://relay.example')
  expect(realm.getOfficialDeviceLinkApiBaseUrl()).toBe('https://link.example')
  realm.setDeviceLinkApiBaseOverride(null)
  expect(realm.DEVICE_LINK_API_BASE_URL).toBe('https://link.example')
})

test('a realm that this build does not serve is never active', async () => {
  expect(() => realm.activateMobileSessionRealm('global')).toThrow("mobile endpoints for realm 'global' not loaded")
  await expect(realm.loadMobileEndpointsForRealm('global')).rejects.toThrow('quenmar-region-mismatch')
  expect(realm.getActiveMobileSessionRealm()).toBe('cn')
})

test('a partial manifest changes what it names, for later sign-outs too', () => {
  realm.applyResolvedClientEndpoints({
    authApiBaseUrl: ' https://auth.example/ ',
    mobileUpdateBaseUrl: 'https://up.example//',
  })
  // Reset copies the addresses from the stored home record, so this shows that the partial
  // manifest reached that record too.
  realm.resetMobileSessionRealm()
  expect([realm.AUTH_API_BASE_URL, realm.OTA_SERVER_BASE_URL]).toEqual(['https://auth.example', 'https://up.example'])
  realm.applyResolvedClientEndpoints({ mobileUpdateBaseUrl: '' }, { preserveBuildReleaseMetadata: true })
  expect(realm.OTA_SERVER_BASE_URL).toBe('https://up.example')
})
