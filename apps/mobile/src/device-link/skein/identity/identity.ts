/*
 * Keeps the phone's current identity in its network: a signing engine, a service client and the
 * means to make further engines. Calls for one scope share a flight. A relay without a certificate
 * is joined first, and the work then starts again under the new scope. Otherwise the present
 * identity is reused, or credentials come from the relay's record, or from the vault and
 * enrollment for the official network. A guard tied to the signed-in owner is run between the
 * steps, and `current` changes once the new certificate has passed its checks.
 */
import type { SkeinCertificate } from 'tamber-shared/skein/certificates'
import { PortableSkeinClient } from 'tamber-shared/skein/client/signed-client'
import { toBase64Url } from 'tamber-shared/skein/encodings'
import type { SkeinEngine, SkeinEngineConfig } from 'tamber-shared/skein/engine/engine-types'
import { verifyMobileSkeinCertificate } from 'tamber-shared/skein/signatures'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { getActiveSelfHostedRelay, type SelfHostedRelay } from '@/auth/self-hosted-relay'
import { getOfficialSkeinApiBaseUrl } from '@/auth/session-realm'
import { CodedError, errorCode } from '@/lib/coded-error'
import { SingleFlight } from '@/lib/single-flight'
import { randomBytes } from '@/platform/device/crypto'
import { serviceClientPlatform } from '../service-client'
import { MobileSkeinEngine } from '../skein-engine'
import { enroll, type SkeinEnrollment } from './enrollment'
import { mobileSkeinIdentityScope, ownerGuard, skeinApiBase } from './identity-scope'
import { identityVaultSlot, readVaultedIdentity, writeVaultedIdentity } from './identity-vault'
import { becomeMember, relayIdentity } from './relay-identity'
import { enrollmentUnavailable } from './service-post'

/**
 * Seven days, 604,800,000 ms. A certificate with eight days left is used as it is; with six left,
 * `establish` looks for another.
 */
const RENEW_BEFORE_END_MS = 7 * 86_400_000
const OFFICIAL_NETWORK = 'zephyn'

/**
 * Returns when work may go on and throws when it may not.
 */
type Guard = () => void
type KeySource = Pick<SkeinEngineConfig, 'seed' | 'context' | 'deviceId' | 'legacySigning'>

/** The phone as a device of its network. */
export interface MobileSkeinIdentity {
  scope: string
  api: PortableSkeinClient
  signer: SkeinEngine
  /** Secret. */
  seed: string
  context: string
  legacySigning: boolean
  /** Carries connections. */
  newTransportEngine(guard: Guard): Promise<SkeinEngine>
  /**
   * The same keys as the transport engine, but created with `udp: false`.
   */
  newCryptoEngine(guard: Guard): Promise<SkeinEngine>
  dispose(): Promise<void>
}
/** Enough to say to whom a word belongs while the network is not in use. */
export interface SkeinModeIdentity {
  seed: string
  context: string
  deviceId: string
  guard: Guard
}
interface Credentials {
  rootPublicKey: string
  certificate: SkeinCertificate
  config: KeySource
}

let current: MobileSkeinIdentity | null = null
let currentMode: SkeinModeIdentity | null = null
const flights = new SingleFlight<string, MobileSkeinIdentity>()

/**
 * A check that throws makes the value read as null here; the variable that holds it is left as it
 * is.
 */
function ifCurrent<Value>(value: Value | null, check: (value: Value) => void): Value | null {
  try {
    if (value) check(value)
    return value
  } catch {
    return null
  }
}
export const currentMobileSkeinIdentity = (): MobileSkeinIdentity | null =>
  ifCurrent(current, ({ signer }) => signer.assertCurrent())
export const currentMobileSkeinModeIdentity = (): SkeinModeIdentity | null =>
  ifCurrent(currentMode, ({ guard }) => guard())

export async function clearMobileSkeinIdentity(): Promise<void> {
  // Both variables are emptied before the wait, so nobody is handed an identity whose engine is
  // being destroyed.
  const ended = current
  current = null
  currentMode = null
  await ended?.dispose()
}

/**
 * Owner and scope are read at the call, so the guard stays bound to them however late it runs.
 */
function captureGuard(deviceId: string): Guard {
  return ownerGuard(getMobileAuthOwner(), mobileSkeinIdentityScope(deviceId), deviceId)
}

/** The phone's place in its network, taken or renewed where necessary. */
export function ensureMobileSkeinIdentity(enrollment: SkeinEnrollment): Promise<MobileSkeinIdentity> {
  const scope = mobileSkeinIdentityScope(enrollment.deviceId)
  const guard = captureGuard(enrollment.deviceId)
  return flights.run(scope, async () => {
    guard()
    const relay = getActiveSelfHostedRelay()
    if (!relay || relayIdentity(relay)) return establish(scope, relay, enrollment, guard)
    await becomeMember(relay, getMobileAuthOwner(), enrollment.deviceName, guard)
    // With its new membership the relay is another route, and the phone in another scope.
    if (mobileSkeinIdentityScope(enrollment.deviceId) === scope) throw new CodedError('SKEIN_IDENTITY_MISMATCH')
    // The old guard belongs to the old scope, so the new call captures its own. It also runs under
    // another key; under the same one it would wait for itself, which the check above rules out.
    return ensureMobileSkeinIdentity(enrollment)
  })
}

async function establish(
  scope: string,
  relay: SelfHostedRelay | null,
  enrollment: SkeinEnrollment,
  guard: Guard,
): Promise<MobileSkeinIdentity> {
  // An identity whose signer is no longer current counts as absent here, and one from another
  // scope isn't reused either.
  const present = currentMobileSkeinIdentity()
  const known = present?.scope === scope ? present : null
  const isFresh = (certificate: SkeinCertificate) => certificate.expiresAt - Date.now() > RENEW_BEFORE_END_MS
  if (known && isFresh(known.api.certificate)) return known

  const credentials = relay ? relayIdentity(relay) : await officialIdentity(enrollment, isFresh, guard)
  guard()
  if (!credentials) throw new CodedError('SKEIN_IDENTITY_MISMATCH')
  // The same certificate can come back, as when renewal was unavailable or the relay's record
  // hasn't changed. The running engine is then kept.
  if (known?.api.certificate.signature === credentials.certificate.signature) return known
  const signer = await MobileSkeinEngine.create({ ...credentials.config, udp: false }, guard)
  try {
    const next = prepared(scope, signer, credentials, guard, relay !== null)
    const previous = current
    // If `prepared` throws, this isn't reached: the new signer is destroyed and the earlier
    // identity stays in place.
    current = next
    // This ends the old signer and not its client, which `prepared` may have carried over to the
    // new identity.
    void previous?.dispose()
    return next
  } catch (error) {
    await signer.destroy()
    throw error
  }
}

async function officialIdentity(
  { deviceId, deviceName, getAccessToken }: SkeinEnrollment,
  isFresh: (certificate: SkeinCertificate) => boolean,
  guard: Guard,
): Promise<Credentials> {
  const baseUrl = getOfficialSkeinApiBaseUrl()
  if (baseUrl === '') throw new CodedError('SKEIN_UNAVAILABLE')
  const owner = getMobileAuthOwner()
  const context = identityVaultSlot(owner)
  // What is damaged, or was another device's, is of no use to anybody any more.
  const known = await readVaultedIdentity(context, owner, deviceId).catch((error) => {
    if (errorCode(error) === 'SKEIN_IDENTITY_UNREADABLE') return null
    // Going on with null after some other failure would make a new seed and overwrite a stored one
    // that may still be good.
    throw error
  })
  guard()
  // Renewal keeps the stored seed, and with it the device's keys; 32 new random bytes are drawn
  // when there is none.
  const config = { seed: known?.seed ?? toBase64Url(randomBytes(32)), context, deviceId }
  if (known && isFresh(known.certificate)) return { ...known, config }
  try {
    const authorization = `Bearer ${await getAccessToken()}`
    const request = {
      baseUrl,
      networkId: OFFICIAL_NETWORK,
      deviceName,
      config: { ...config, udp: false },
      authorization,
    }
    const enrolled = await enroll({ ...request, rootPublicKey: known?.rootPublicKey }, guard)
    // A new seed has been in memory only until now. It is stored together with its certificate
    // before anyone gets to use it.
    await writeVaultedIdentity(context, { seed: config.seed, ...enrolled })
    return { ...enrolled, config }
  } catch (error) {
    // A change of owner outranks the service's error, so the fallback below can't return the
    // credentials of the account before.
    guard()
    // The one that the phone has may still be good for a while.
    if (!known || !enrollmentUnavailable(error)) throw error
    // With five days left and a 503 from the service, the stored certificate is returned and a
    // later call tries again.
    return { ...known, config }
  }
}

function prepared(
  scope: string,
  signer: SkeinEngine,
  { rootPublicKey, certificate, config }: Credentials,
  assertCurrent: Guard,
  ownerPinnedHttp: boolean,
): MobileSkeinIdentity {
  // The certificate must verify against the network's root key and name both the signed-in account
  // and this device.
  const isOurs =
    verifyMobileSkeinCertificate(rootPublicKey, certificate) &&
    certificate.subject === getMobileAuthOwner().accountId &&
    certificate.deviceId === config.deviceId
  if (!isOurs) throw new CodedError('SKEIN_IDENTITY_MISMATCH')
  const baseUrl = skeinApiBase()
  // `current` is still the earlier identity here. With the same scope and root key its client
  // lives on with the new signer, so those who hold it needn't fetch another.
  const known = current?.scope === scope && current.api.rootPublicKey === rootPublicKey ? current.api : null
  known?.replaceCredentials(signer, certificate)
  const api =
    known ??
    new PortableSkeinClient(baseUrl, signer, certificate, rootPublicKey, {
      ...serviceClientPlatform,
      assertCurrent,
      ownerPinnedHttp,
    })
  // Each call makes a separate engine, which answers to the identity's guard as well as the
  // caller's. `dispose` doesn't end it, so whoever asked for it must.
  const createEngine = (udp: boolean) => (guard: Guard) =>
    MobileSkeinEngine.create({ ...config, udp }, () => {
      assertCurrent()
      guard()
    })
  return {
    ...{ scope, api, signer, seed: config.seed, context: config.context },
    legacySigning: config.legacySigning === true,
    newTransportEngine: createEngine(true),
    newCryptoEngine: createEngine(false),
    dispose: () => signer.destroy(),
  }
}

/** Lets the phone say which transport it prefers while its network is not in use. Asks nobody. */
export async function loadExistingMobileSkeinModeIdentity(deviceId: string): Promise<void> {
  if (getActiveSelfHostedRelay() || getOfficialSkeinApiBaseUrl() === '') return
  const owner = getMobileAuthOwner()
  const guard = captureGuard(deviceId)
  guard()
  const context = identityVaultSlot(owner)
  const known = await readVaultedIdentity(context, owner, deviceId)
  guard()
  // The certificate's age isn't looked at, as the seed is enough for signing. When nothing is
  // stored, the earlier mode identity stays.
  if (known) currentMode = { seed: known.seed, context, deviceId, guard }
}
