/*
 * Describes and checks the record in which a device names the services where its account may be a
 * guest. sharingOriginValid judges one entry and sharingOriginsPolicyValid the record around it,
 * while sharingOriginsPayload builds the text for the signature. The policy looks at form, age and
 * duplicates; whether the signature holds is a separate question.
 */
import { isRecord } from '../../is-record.ts'
import { parseSecureBase } from '../../secure-url.ts'
import { SKEIN_LABELS } from '../../skein.ts'
import { isIdentifier, isPublicKey, isTime, MAX_CLOCK_AHEAD_MS, type SkeinCertificate } from '../certificates.ts'
import type { SkeinSharingRegion } from './invitations.ts'

export const MAX_PUBLISHED_ORIGINS = 128
const MAX_AGE_MS = 2_592_000_000
const MAX_SERVER_LENGTH = 2_048
/**
 * 86 characters of 6 bits are what the 64 bytes of an Ed25519 signature take in base64url without
 * padding.
 */
const SIGNATURE = /^[A-Za-z0-9_-]{86}$/

/** A service where the account may be somebody's guest. */
export interface SkeinSharingOrigin {
  server: string
  networkId: string
  rootPublicKey: string
  region: SkeinSharingRegion
}
/** What one device tells the account's others, by its own word. */
export interface SkeinSharingOriginsRecord {
  v: number
  networkId: string
  certificate: SkeinCertificate
  issuedAt: number
  origins: SkeinSharingOrigin[]
  signature: string
}

export const isSharingServer = (server: unknown): server is string =>
  typeof server === 'string' &&
  server.length <= MAX_SERVER_LENGTH &&
  !server.endsWith('/') &&
  parseSecureBase(server) !== null

export function sharingOriginValid(value: unknown): value is SkeinSharingOrigin {
  if (!isRecord(value) || Object.keys(value).length !== 4) return false
  const { server, networkId, rootPublicKey, region } = value
  const isRegion = region === 'cn' || region === 'global'
  return isSharingServer(server) && isIdentifier(networkId) && isPublicKey(rootPublicKey) && isRegion
}

/**
 * Arrays in a fixed order make the text independent of the key order in the objects. Any change to
 * that order changes what is signed, so both sides must make it together.
 */
export const sharingOriginsPayload = ({
  networkId,
  certificate,
  issuedAt,
  origins,
}: Omit<SkeinSharingOriginsRecord, 'signature'>): string =>
  JSON.stringify([
    ...[SKEIN_LABELS.sharingOrigins, networkId, certificate.signature, issuedAt],
    origins.map(({ server, networkId, rootPublicKey, region }) => [server, networkId, rootPublicKey, region]),
  ])

export function sharingOriginsPolicyValid(record: unknown, now = Date.now()): record is SkeinSharingOriginsRecord {
  if (!isRecord(record) || record.v !== 2 || !isRecord(record.certificate)) return false
  const { networkId, certificate, issuedAt, origins, signature } = record
  if (typeof networkId !== 'string' || certificate.networkId !== networkId) return false
  // The record may be up to 30 days old (2,592,000,000 ms), and its issuer's clock may run ahead
  // by the allowed lead.
  if (!isTime(issuedAt) || issuedAt > now + MAX_CLOCK_AHEAD_MS || issuedAt < now - MAX_AGE_MS) return false
  if (!Array.isArray(origins) || origins.length > MAX_PUBLISHED_ORIGINS || !origins.every(sharingOriginValid))
    return false
  // One server may appear more than once, as long as another field differs.
  const isDistinct = new Set(origins.map((origin) => JSON.stringify(origin))).size === origins.length
  return isDistinct && typeof signature === 'string' && SIGNATURE.test(signature)
}
