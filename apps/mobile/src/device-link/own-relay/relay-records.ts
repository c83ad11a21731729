/*
 * Turns stored text into checked relay records, and those records into the route that the rest of
 * the app connects by. The configuration and the secrets are read apart, so a relay can still be
 * shown when its secrets are missing. relayRouteOf joins the two, and accepts null for the
 * secrets.
 */
import { isRelayPublicKey } from 'tamber-shared/own-relay/relay-certificates'
import { normalizeRelayBaseUrl } from 'tamber-shared/own-relay/relay-join-link'
import { PRIVATE_NETWORK_PREFIX } from 'tamber-shared/skein/certificates'
import type { SelfHostedRelay } from '@/auth/self-hosted-relay'
import { asRecord, parseJson } from '@/lib/read-record'
import type { MobileSkeinMembership } from './skein-membership'

/** What anybody may read of the relay that an account uses. */
export interface RelayConfiguration {
  version: 2
  mode: 'self-hosted'
  relayId: string
  name: string
  baseUrl: string
  role: 'member'
  /** This phone's id at the relay. */
  deviceId: string
  ownerPublicKey: string
  /** Present when somebody else's account offered the relay. */
  shared?: { ownerName: string | null }
}
export interface RelaySecrets {
  /** Empty when the relay is reached through its peer network alone. */
  credential: string
  seed: string
  skein?: MobileSkeinMembership
}

/**
 * A longer name is cut, not refused.
 */
const MAX_OWNER_NAME = 64
const SEED = /^[A-Za-z0-9_-]{43}$/

export const isRelaySeed = (value: unknown): value is string => typeof value === 'string' && SEED.test(value)
export const readSharedBy = (ownerName: unknown) => ({
  ownerName: typeof ownerName === 'string' ? ownerName.slice(0, MAX_OWNER_NAME) : null,
})

/** Null for anything that is no complete record, as if nothing were stored. */
export function readRelayConfiguration(text: string | null): RelayConfiguration | null {
  const record = text === null ? null : asRecord(parseJson(text))
  // Another version is treated as no record at all; nothing is migrated.
  if (record?.version !== 2 || record.mode !== 'self-hosted') return null
  const { relayId, name, deviceId, ownerPublicKey } = record
  const baseUrl = typeof record.baseUrl === 'string' ? normalizeRelayBaseUrl(record.baseUrl) : null
  if (typeof relayId !== 'string' || typeof name !== 'string' || typeof deviceId !== 'string') return null
  if (!isRelayPublicKey(ownerPublicKey) || !baseUrl) return null
  const shared = asRecord(record.shared)
  // Built field by field, so anything else in the stored record is dropped, and the role is
  // 'member' whatever was stored.
  return {
    version: 2,
    mode: 'self-hosted',
    ...{ relayId, name, baseUrl, role: 'member', deviceId, ownerPublicKey },
    ...(shared && { shared: readSharedBy(shared.ownerName) }),
  }
}

export async function readRelaySecrets(text: string | null): Promise<RelaySecrets | null> {
  const record = text === null ? null : asRecord(parseJson(text))
  if (typeof record?.credential !== 'string' || !isRelaySeed(record.seed)) return null
  const { credential, seed } = record
  const skein = record.skein ? await readMembership(record.skein) : undefined
  // An empty credential is accepted only along with a membership that has a certificate, since
  // nothing else would let the phone in.
  return credential !== '' || skein?.certificate ? { credential, seed, ...(skein && { skein }) } : null
}

/** Few relays have a peer network: nobody else waits for the cryptography that checks a place in one. */
export async function readMembership(value: unknown): Promise<MobileSkeinMembership | undefined> {
  // The import at the top is of a type and vanishes at build time; this one loads the module on
  // first use.
  const { parseMobileSkeinMembership } = await import('./skein-membership')
  return parseMobileSkeinMembership(value)
}

export function relayRouteOf(configuration: RelayConfiguration, secrets: RelaySecrets | null): SelfHostedRelay {
  const { relayId, name, baseUrl, deviceId, ownerPublicKey, shared } = configuration
  const skein = secrets?.skein
  // A membership for another network or another owner's key is left out of the route, while the
  // rest of the route stands.
  const isOfThisRelay = skein?.networkId === privateNetworkOf(relayId) && skein.rootPublicKey === ownerPublicKey
  // Two cases end with a null credential: lost secrets, where signing is null too, and an empty
  // credential, where skeinOnly is set. connectionObstacle relies on that mark to tell them apart.
  return {
    ...{ relayId, name, baseUrl, credential: secrets?.credential || null },
    signing: secrets && { deviceId, ownerPublicKey, seed: secrets.seed, ...(isOfThisRelay && { skein: { ...skein } }) },
    ...(secrets?.credential === '' && { skeinOnly: true }),
    ...(shared && { shared }),
  }
}

/**
 * relayRouteOf and the checks before saving compare against this same id, so they must share one
 * way of building it.
 */
export const privateNetworkOf = (relayId: string): string => PRIVATE_NETWORK_PREFIX + relayId
