/*
 * Checks the choice between the two auth realms and the rules for a typed address, with plain
 * objects in place of the auth services. An Error given as an answer makes the lookup reject, so
 * each outcome can be written as one table row.
 */
import { expect, test, vi } from 'vitest'
import { AuthApiError } from '../../service/auth-api-error'
import type { SsoOrgDiscovery } from '../../service/auth-schemas'
import { discoverEmailLogin, discoverSsoOrgRealm, isValidEmail } from './organization-discovery'

const found = (region: 'cn' | 'global'): SsoOrgDiscovery => ({
  region,
  connections: [{ id: 'okta', displayName: 'Okta' }],
})
const missing = new AuthApiError('ORG_SSO_NOT_FOUND', 404, '')
const offline = new AuthApiError('NETWORK_ERROR', 0, '')
const client = (answer: SsoOrgDiscovery | Error) => ({
  discoverSsoOrg: () => (answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer)),
})

// Each row holds the expected outcome, then the answers of cn and global. The last one shows that
// a find in cn does not count while global is offline.
test.each([
  ['cn', found('cn'), missing],
  ['global', missing, found('global')],
  ['ORG_REALM_AMBIGUOUS', found('cn'), found('global')],
  ['ORG_SSO_NOT_FOUND', missing, missing],
  ['ORG_REALM_UNAVAILABLE', found('cn'), offline],
])('an organisation lookup gives %s', async (expected, cn, global) => {
  const result = discoverSsoOrgRealm('acme', { cn: client(cn), global: client(global) })
  // Success and failure fold into one string, the region or the error code.
  expect(
    await result.then(
      ({ region }) => region,
      ({ code }) => code,
    ),
  ).toBe(expected)
})

test('an address signs in as the service says, unless its organisation lives in the other realm', async () => {
  const discoverPersonal = vi.fn(async () => [{ type: 'password' as const }])
  const discover = (region: 'cn' | 'global') => {
    const discoverOrganization = async () => ({ region, discovery: found(region) })
    return discoverEmailLogin(' Anna@Acme.Example ', { buildRegion: 'cn', discoverOrganization, discoverPersonal })
  }
  expect(await discover('cn')).toEqual({ email: 'anna@acme.example', region: 'cn', methods: [{ type: 'password' }] })
  // The personal lookup offers only a password, so these methods can come only from the
  // organisation.
  expect((await discover('global')).methods.map(({ type }) => type)).toEqual(['sso', 'email_code'])
})

test('an address needs one @ and a domain with a dot inside', () => {
  // In "a@.c" the domain's last dot comes first and in "a@b." it comes last, so neither has text
  // on both sides.
  const texts = ['a@b.c', ' a@b.c ', 'a@b', '@b.c', 'a@.c', 'a@b.', 'a@b@c.d', 'a b@c.d', '']
  expect(texts.filter(isValidEmail)).toEqual(['a@b.c', ' a@b.c '])
})
