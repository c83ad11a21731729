/*
 * Checks when certificates and delegations are believed, who sees a delegation, and which requests
 * for one are valid. Keys are derived from readable names: 'root' signs certificates, and 'desk'
 * signs delegations as their host. The factories apply a case's change before they sign, so a
 * refused case fails for its content and not for a broken signature. Tampering is tested apart, by
 * altering a field after signing.
 */
import { ed25519 } from '@noble/curves/ed25519.js'
import { expect, test } from 'vitest'
import { CERT_LIFETIME_MS, certificatePayload } from '../skein.ts'
import type { SkeinCertificate } from './certificates.ts'
import {
  delegationEndpointCertificate,
  delegationPayload,
  delegationRequestPolicyValid,
  delegationVisibleTo,
  type SkeinDelegation,
  verifyMobileSkeinDelegation,
} from './delegations.ts'
import { toBase64Url, utf8 } from './encodings.ts'
import { verifyMobileSkeinCertificate } from './signatures.ts'

/**
 * Read once, so that limits can be tested to the millisecond.
 */
const NOW = Date.now()
const HOUR = 3_600_000
/**
 * An Ed25519 seed has 32 bytes, so 'root' is filled up with 28 dots. Names must be plain ASCII of
 * at most 32 characters, or the length no longer fits.
 */
const seedOf = (name: string) => utf8(name.padEnd(32, '.'))
const keyOf = (name: string) => toBase64Url(ed25519.getPublicKey(seedOf(name)))
const sign = (name: string, text: string) => toBase64Url(ed25519.sign(utf8(text), seedOf(name)))
const ROOT = keyOf('root')

/**
 * The transport key comes from the device's name plus ' transport'; identity and GUEST repeat that
 * rule, and their keys match for that reason. The signature is set last and replaces one given in
 * the change.
 */
function certify(deviceId: string, change: Partial<SkeinCertificate> = {}): SkeinCertificate {
  const keys = { signingKey: keyOf(deviceId), transportKey: keyOf(`${deviceId} transport`) }
  const fields = { v: 2, networkId: 'home', subject: 'ada', deviceId, serial: 's1', ...keys, role: 'owner' } as const
  const certificate = { ...fields, issuedAt: NOW - HOUR, expiresAt: NOW + 24 * HOUR, signature: '', ...change }
  return { ...certificate, signature: sign('root', certificatePayload(certificate)) }
}

// The limits are exact: 30,000 ms ahead passes and 30,001 does not, and a certificate has already
// ended at expiresAt itself. The row that is too long exceeds thirty days by 1 ms, which a private
// network permits. The extra member makes twelve keys where eleven are required.
test.each<[boolean, string, Partial<SkeinCertificate>, number?]>([
  [true, 'a good one', {}],
  [true, 'issued by a clock that is 30 s ahead', { issuedAt: NOW + 30_000 }],
  [false, 'issued by a clock that is further ahead', { issuedAt: NOW + 30_001 }],
  [false, 'at its end', { expiresAt: NOW }],
  [true, 'ended, judged by the day of its issue', { expiresAt: NOW - 1 }, NOW - HOUR],
  [false, 'too long for the service’s network', { expiresAt: NOW - HOUR + CERT_LIFETIME_MS + 1 }],
  [true, 'as long on a network of one’s own', { networkId: 'private:r1', expiresAt: NOW + 1e12 }],
  [false, 'an unknown role', { role: 'admin' as 'owner' }],
  [false, 'a member too many', { extra: 1 } as object],
])('believes a certificate: %s, %s', (isGood, _case, change, at = NOW) => {
  const certificate = certify('desk', change)
  expect(verifyMobileSkeinCertificate(ROOT, certificate, at)).toBe(isGood)
  // This and the next check expect false in the good rows too: a subject changed after signing,
  // then a root key that did not sign.
  expect(verifyMobileSkeinCertificate(ROOT, { ...certificate, subject: 'eve' }, at)).toBe(false)
  expect(verifyMobileSkeinCertificate(keyOf('eve'), certificate, at)).toBe(false)
})

const GUEST = { guestDeviceId: 'pad', guestSigningKey: keyOf('pad'), guestTransportKey: keyOf('pad transport') }
const SCOPE = { memberId: 'm1', guestSubject: 'grace', memberVersion: 1 }
/**
 * The certificate and the signature stay those of 'desk' whatever the change, so a delegation that
 * names 'lap' as its host contradicts its issuer.
 */
function delegate(change: Partial<SkeinDelegation> = {}): SkeinDelegation {
  const resource = {
    id: 'd1',
    kind: 'provider-share',
    networkId: 'home',
    hostDeviceId: 'desk',
    resourceId: 'x',
  } as const
  // Issued one second ago, so the row that ends seven days from NOW lasts a week and one second.
  const times = { issuedAt: NOW - 1_000, expiresAt: NOW + HOUR }
  const fields = {
    v: 2,
    ...resource,
    ...GUEST,
    ...times,
    issuerCertificate: certify('desk'),
    scope: SCOPE,
    signature: '',
  }
  const delegation = { ...fields, ...change }
  return { ...delegation, signature: sign('desk', delegationPayload(delegation)) }
}
/**
 * Ends together with the delegation by default, which is still allowed; the row with one
 * millisecond more is not.
 */
const executor = (deviceId: string, expiresAt = NOW + HOUR) => ({
  ...{ generation: 'g1', certificate: certify(deviceId), expiresAt },
})

test.each<[boolean, string, Partial<SkeinDelegation>]>([
  [true, 'another device of the host serves, too', { executors: [executor('lap')] }],
  [false, 'tasks have no other devices', { kind: 'shared-task', executors: [executor('lap')] }],
  [false, 'one device twice', { executors: [executor('lap'), executor('lap')] }],
  [false, 'the host itself as another device', { executors: [executor('desk')] }],
  [false, 'longer than the delegation', { executors: [executor('lap', NOW + HOUR + 1)] }],
  [false, 'more than a week', { expiresAt: NOW + 7 * 24 * HOUR }],
  [false, 'of another host', { hostDeviceId: 'lap' }],
  [false, 'for a member without a version', { scope: { ...SCOPE, memberVersion: 0 } }],
])('lets a guest in: %s, %s', (isGood, _case, change) => {
  const delegation = delegate(change)
  expect(verifyMobileSkeinDelegation(ROOT, delegation)).toBe(isGood)
  // The resource is changed after signing, so this is refused even where the row itself is good.
  expect(verifyMobileSkeinDelegation(ROOT, { ...delegation, resourceId: 'y' })).toBe(false)
})

test('a delegation shows to its host, to those who serve it now, and to its guest', () => {
  // 'old' stopped serving one millisecond before NOW, while the delegation itself still runs.
  const delegation = delegate({ executors: [executor('lap'), executor('old', NOW - 1)] })
  const identity = (deviceId: string) => ({
    ...{ deviceId, signingKey: keyOf(deviceId), transportKey: keyOf(`${deviceId} transport`) },
  })
  const sees = (deviceId: string, own?: SkeinDelegation) => delegationVisibleTo(delegation, identity(deviceId), own)
  // No delegation of their own is passed here: the host and the current executor see it, the
  // expired executor and the guest do not.
  expect(['desk', 'lap', 'old', 'pad'].map((deviceId) => sees(deviceId))).toEqual([true, true, false, false])
  // The guest has to bring this same delegation; one with the id 'd2' does not open it. 'lap',
  // which saw it above, gets false once it comes with a delegation.
  expect([sees('pad', delegation), sees('pad', delegate({ id: 'd2' })), sees('lap', delegation)]).toEqual([
    true,
    false,
    false,
  ])
  expect(delegationEndpointCertificate(delegation, 'old')).toBeUndefined()
})

test('a request must ask this very device, and for somebody', () => {
  const { id, kind, networkId, hostDeviceId, resourceId, scope } = delegate()
  const asked = {
    id,
    kind,
    networkId,
    hostDeviceId,
    resourceId,
    ...GUEST,
    scope,
    requestedAt: NOW,
    expiresAt: NOW + HOUR,
  }
  // The certificate stands for the device being asked. The request names 'desk' as host, so it is
  // not valid for 'lap', and without a scope it is not valid for 'desk' either.
  const isFor = (deviceId: string, change = {}) =>
    delegationRequestPolicyValid({ ...asked, ...change }, certify(deviceId))
  expect([isFor('desk'), isFor('lap'), isFor('desk', { scope: undefined })]).toEqual([true, false, false])
})
