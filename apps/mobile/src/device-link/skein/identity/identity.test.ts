/*
 * Takes the phone's identity through enrolment, restart, renewal and a change of account, against
 * a fake `fetch` that signs real certificates with a fixed root key. The later tests check the
 * signed statement on whether the phone uses the network, and which enrolment errors are worth
 * another try. Identity, owner and preferences outlive a single test, so the tests set the owner
 * they need and clear the identity where they must begin without one.
 */
import { ed25519 } from '@noble/curves/ed25519.js'
import { certificatePayload } from 'tamber-shared/skein'
import type { SkeinCertificate } from 'tamber-shared/skein/certificates'
import { toBase64Url, utf8 } from 'tamber-shared/skein/encodings'
import { expect, onTestFinished, test, vi } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { setActiveSelfHostedRelay } from '@/auth/self-hosted-relay'
import { setMobileSkeinPreferences } from '../skein-preferences'
import { clearMobileSkeinIdentity, ensureMobileSkeinIdentity, loadExistingMobileSkeinModeIdentity } from './identity'
import { enrollmentUnavailable } from './service-post'
import { mobileSkeinTransportProof, verifyMobileSkeinModeProof } from './transport-proof'

// Only the address is replaced; it must not be empty, or the service would count as offering no
// network.
vi.mock('@/auth/session-realm', async (original) => ({
  ...(await original<object>()),
  getOfficialSkeinApiBaseUrl: () => 'https://skein.example',
}))

const DAY = 86_400_000
/**
 * Padded to 32 bytes, the length of an Ed25519 secret key.
 */
const ROOT = utf8('root'.padEnd(32, '.'))

/** The service's network, as far as it certifies devices. */
function startService() {
  // Tests change this object midway, and the next request sees it. `enrolled` also numbers the
  // serials, so a serial tells which enrolment a certificate came from.
  const service = { lifetimeMs: 30 * DAY, refusal: null as null | { status: number; code: string }, enrolled: 0 }
  const answer = async (_url: unknown, request?: RequestInit) => {
    // Refusals return before the count, so they use up no serial.
    if (service.refusal) {
      const { status, code } = service.refusal
      return Response.json({ error: { code } }, { status })
    }
    const { networkId, deviceId, signingKey, transportKey } = JSON.parse(String(request?.body))
    const issuedAt = Date.now()
    const keys = { networkId, subject: 'ada', deviceId, serial: `s${++service.enrolled}`, signingKey, transportKey }
    const fields = { v: 2, ...keys, role: 'member', issuedAt, expiresAt: issuedAt + service.lifetimeMs } as const
    // The signature covers the fields without itself and is added to them afterwards.
    const signature = toBase64Url(ed25519.sign(utf8(certificatePayload(fields)), ROOT))
    const certificate: SkeinCertificate = { ...fields, signature }
    return Response.json({ rootPublicKey: toBase64Url(ed25519.getPublicKey(ROOT)), certificate })
  }
  vi.spyOn(globalThis, 'fetch').mockImplementation(answer)
  // Restores the spies on `Date.now` too, which the tests set after this.
  onTestFinished(() => void vi.restoreAllMocks())
  return service
}
const enrollment = (deviceId: string) => ({ deviceId, deviceName: 'Phone', getAccessToken: async () => 'token' })

test('takes its place once, keeps it over restarts, and renews it in time while the service lets it', async () => {
  setMobileAuthOwner('ada')
  const service = startService()
  const ensure = () => ensureMobileSkeinIdentity(enrollment('phone-1'))
  // Two calls at the same time must share one enrolment and get the same object, as must a third
  // one later.
  const [first, again] = await Promise.all([ensure(), ensure()])
  expect([first === again, first === (await ensure()), service.enrolled]).toEqual([true, true, 1])
  // Stands for a restart: the identity in memory goes, the stored one stays. The same certificate
  // therefore comes back without a second enrolment.
  await clearMobileSkeinIdentity()
  const restarted = await ensure()
  expect([restarted.api.certificate, service.enrolled]).toEqual([first.api.certificate, 1])

  // 25 of 30 days are over, so the certificate is still good but due for renewal.
  const later = Date.now() + 25 * DAY
  vi.spyOn(Date, 'now').mockReturnValue(later)
  service.refusal = { status: 503, code: 'BUSY' }
  // A passing failure leaves the phone with what it has, as five days remain.
  expect(await ensure()).toBe(restarted)
  service.refusal = { status: 503, code: 'DEVICE_REVOKED' }
  // The same status with another code: being revoked is final, so the old certificate no longer
  // helps.
  await expect(ensure()).rejects.toMatchObject({ code: 'DEVICE_REVOKED', status: 503 })
  service.refusal = null
  const renewed = await ensure()
  // The `api` object stays the same and carries the new certificate, so its holders need not fetch
  // another. The signer is replaced, and the old one is closed.
  expect([renewed.api === restarted.api, renewed.api.certificate.serial]).toEqual([true, 's2'])
  await expect(restarted.signer.sign('x')).rejects.toThrow('SKEIN_ENGINE_CLOSED')
})

test('what was begun for one account ends with it', async () => {
  setMobileAuthOwner('ada')
  startService()
  const { signer } = await ensureMobileSkeinIdentity(enrollment('phone-3'))
  // Deliberately not awaited: the account changes while this is still under way.
  const late = ensureMobileSkeinIdentity(enrollment('phone-4'))
  setMobileAuthOwner('grace')
  await expect(late).rejects.toThrow('SKEIN_OWNER_CHANGED')
  // A signer handed out earlier ends with its account as well.
  await expect(signer.random()).rejects.toThrow('SKEIN_ENGINE_CLOSED')
})

test('says for one request whether it uses the network, also while it doesn’t', async () => {
  setMobileAuthOwner('ada')
  startService()
  await clearMobileSkeinIdentity()
  // Without an identity there is nothing to sign with, so the answer is missing rather than a
  // signed no.
  expect(mobileSkeinTransportProof('desk', 'r1')).toBeUndefined()
  const { api } = await ensureMobileSkeinIdentity(enrollment('phone-5'))
  await clearMobileSkeinIdentity()
  await setMobileSkeinPreferences({ enabled: false, onlyEncrypted: false })
  // Brings the stored identity back although the network is switched off, so that the no can be
  // signed.
  await loadExistingMobileSkeinModeIdentity('phone-5')

  const proof = mobileSkeinTransportProof('desk', 'r1')
  const isGood = (value: unknown, to = 'desk', request = 'r1') =>
    verifyMobileSkeinModeProof(api.certificate, to, request, value)
  expect([proof?.enabled, isGood(proof)]).toEqual([false, true])
  // A flipped answer no longer fits the signature, and a field too many is refused as well.
  const forged = [{ ...proof, enabled: true }, { ...proof, extra: 1 }, null]
  // Five refusals: the three forgeries, then the genuine proof shown to another device and for
  // another request.
  expect([...forged.map((value) => isGood(value)), isGood(proof, 'lap'), isGood(proof, 'desk', 'r2')]).toEqual([
    ...Array(5).fill(false),
  ])
  // A proof holds for 90 seconds, the last millisecond included: 90,000 passes and 90,001 fails.
  const at = proof?.at as number
  vi.spyOn(Date, 'now').mockReturnValue(at + 90_000)
  expect(isGood(proof)).toBe(true)
  vi.spyOn(Date, 'now').mockReturnValue(at + 90_001)
  expect(isGood(proof)).toBe(false)
})

test('a phone that a relay’s network has not let in yet does not say that it uses it', async () => {
  setMobileAuthOwner('ada')
  await setMobileSkeinPreferences({ enabled: true, onlyEncrypted: false })
  onTestFinished(() => setActiveSelfHostedRelay(null))
  const [seed, ownerPublicKey] = [toBase64Url(ROOT), toBase64Url(ed25519.getPublicKey(ROOT))]
  const says = (skein: Record<string, unknown>) => {
    const signing = { deviceId: 'phone', ownerPublicKey, seed, skein }
    const relay = { relayId: 'home', name: 'Home', baseUrl: 'https://home.example', credential: 'c', signing }
    setActiveSelfHostedRelay(relay)
    return mobileSkeinTransportProof('desk', 'r1')?.enabled
  }
  // The preference is on in both cases. While admission is pending the phone still answers, but
  // with false; here the presence of a certificate is enough for true.
  expect([says({ pending: {} }), says({ certificate: {} })]).toEqual([false, true])
})

// The status alone doesn't decide: 503 would pass as temporary, but a code that tells of a revoked
// key outweighs it. Status 0 stands for a request that got no answer.
test.each([
  [{ status: 0, code: 'SKEIN_NETWORK_ERROR' }, true],
  [{ status: 429, code: 'BUSY' }, true],
  [{ status: 404, code: 'GONE' }, false],
  [{ status: 503, code: 'KEY_REVOKED' }, false],
])('whether to ask again later after %o: %s', (error, expected) => expect(enrollmentUnavailable(error)).toBe(expected))
