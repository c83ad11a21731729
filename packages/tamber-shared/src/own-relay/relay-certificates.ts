/*
 * Makes and checks the two proofs that tie a device to its key on a relay: a pairing proof keyed
 * with the secret of an invitation, and a certificate signed by the relay's owner. Both cover a
 * JSON array that starts with a label of its own, so one cannot pass for the other, and whoever
 * checks rebuilds the same array from the fields. Keys, secrets and signatures travel as base64url
 * text. The platform's cryptography is handed in with each call.
 */
import { decodeBase64Url, encodeBase64Url, utf8Bytes } from '../base64url.ts'
import { KEY_PATTERN } from '../identifiers.ts'
import { isRecord } from '../is-record.ts'
import { RELAY_CERTIFICATE_LABEL, RELAY_PAIRING_LABEL } from '../relay-auth.ts'
import { isSameSecret } from '../same-secret.ts'

export const RELAY_CERT_VERSION = 1
/**
 * An Ed25519 signature has 64 bytes, which makes 86 characters in base64url without padding.
 */
const SIGNATURE = /^[A-Za-z0-9_-]{86}$/
const KEY_BYTES = 32

/** What signing takes; each side brings its platform's own. */
export interface RelayAuthCrypto {
  sha256(bytes: Uint8Array): Uint8Array
  hmacSha256(key: Uint8Array, message: Uint8Array): Uint8Array
  ed25519PublicKey(seed: Uint8Array): Uint8Array
  ed25519Sign(seed: Uint8Array, message: Uint8Array): Uint8Array
  /** False for anything but a valid signature; never throws. */
  ed25519Verify(publicKey: Uint8Array, message: Uint8Array, signature: Uint8Array): boolean
  randomBytes(length: number): Uint8Array
  utf8?(text: string): Uint8Array
}

export interface RelaySigningKey {
  /** Secret of the device. */
  seed: string
  publicKey: string
}
/** The relay owner's word that a key belongs to a device. */
export interface RelayDeviceCert {
  v: 1
  relayId: string
  deviceId: string
  publicKey: string
  role: 'owner' | 'member'
  issuedAt: number
  signature: string
}
export interface RelayPairIdentity {
  relayId: string
  deviceId: string
  publicKey: string
}

/**
 * Prefers the platform's own encoder when it brings one. Both ways have to give the same bytes, or
 * a proof made on one device fails on another.
 */
export const encodeText = (crypto: RelayAuthCrypto, text: string) => crypto.utf8?.(text) ?? utf8Bytes(text)
export const isRelayPublicKey = (value: unknown): value is string =>
  typeof value === 'string' && KEY_PATTERN.test(value)
export const isShortId = (value: unknown): value is string =>
  typeof value === 'string' && value.length >= 1 && value.length <= 256
export const isSignatureText = (value: unknown): value is string => typeof value === 'string' && SIGNATURE.test(value)

/**
 * Null when the text does not have the form of a key. Seeds go through here too, as they are
 * written in the same form.
 */
export function decodeRelayKey(value: unknown): Uint8Array | null {
  return isRelayPublicKey(value) ? decodeBase64Url(value) : null
}

export function createRelaySigningKey(crypto: RelayAuthCrypto): RelaySigningKey {
  const seed = crypto.randomBytes(KEY_BYTES)
  return { seed: encodeBase64Url(seed), publicKey: encodeBase64Url(crypto.ed25519PublicKey(seed)) }
}

/**
 * Derives the public key again from the seed alone, so a stored pair can be restored or compared.
 * Null for a malformed seed.
 */
export function relayPublicKeyOf(crypto: RelayAuthCrypto, seed: string): string | null {
  const bytes = decodeRelayKey(seed)
  return bytes && encodeBase64Url(crypto.ed25519PublicKey(bytes))
}

export const createRelayPairSecret = (crypto: RelayAuthCrypto): string => encodeBase64Url(crypto.randomBytes(KEY_BYTES))

/** Binds a joining device's key to the link that invited it: the relay between them cannot swap the key. */
export function computeRelayPairProof(
  crypto: RelayAuthCrypto,
  pairSecret: string,
  { relayId, deviceId, publicKey }: RelayPairIdentity,
): string {
  const key = decodeBase64Url(pairSecret)
  if (key?.length !== KEY_BYTES) throw new Error('invalid pairing secret')
  // The array keeps the fields apart: `ab` and `c` give another message than `a` and `bc`.
  // Changing the order or the label would break pairing with devices that still use the present
  // one.
  const message = JSON.stringify([RELAY_PAIRING_LABEL, relayId, deviceId, publicKey])
  return encodeBase64Url(crypto.hmacSha256(key, encodeText(crypto, message)))
}

export function verifyRelayPairProof(
  crypto: RelayAuthCrypto,
  pairSecret: string,
  { proof, ...identity }: RelayPairIdentity & { proof: unknown },
): boolean {
  try {
    // An HMAC is checked by computing it again from the claimed identity, so a proof made for
    // another relay, device or key does not match.
    return typeof proof === 'string' && isSameSecret(proof, computeRelayPairProof(crypto, pairSecret, identity))
  } catch {
    return false
  }
}

type CertFields = Omit<RelayDeviceCert, 'v' | 'signature'>

/**
 * Signing and checking share this one message. Any change to its members or their order makes the
 * certificates already issued fail.
 */
const certificateMessage = (crypto: RelayAuthCrypto, cert: CertFields) => {
  const { relayId, deviceId, publicKey, role, issuedAt } = cert
  return encodeText(crypto, JSON.stringify([RELAY_CERTIFICATE_LABEL, relayId, deviceId, publicKey, role, issuedAt]))
}

export function issueRelayDeviceCert(crypto: RelayAuthCrypto, ownerSeed: string, fields: CertFields): RelayDeviceCert {
  const seed = decodeBase64Url(ownerSeed)
  if (seed?.length !== KEY_BYTES) throw new Error('invalid owner key')
  // The fields are picked by name, so a caller may hand in an existing certificate with changes:
  // its old signature is not carried over.
  const { relayId, deviceId, publicKey, role, issuedAt } = fields
  if (!isShortId(relayId) || !isShortId(deviceId) || !isRelayPublicKey(publicKey))
    throw new Error('invalid certificate fields')
  const signature = encodeBase64Url(crypto.ed25519Sign(seed, certificateMessage(crypto, fields)))
  return { v: RELAY_CERT_VERSION, relayId, deviceId, publicKey, role, issuedAt, signature }
}

/**
 * Checks the form only and says nothing about who signed. Unknown members are dropped, and
 * `issuedAt` must be a whole number: 1.5 is refused.
 */
export function parseRelayDeviceCert(value: unknown): RelayDeviceCert | null {
  if (!isRecord(value)) return null
  const { v, relayId, deviceId, publicKey, role, issuedAt, signature } = value
  if (v !== RELAY_CERT_VERSION || !isShortId(relayId) || !isShortId(deviceId) || !isRelayPublicKey(publicKey))
    return null
  if ((role !== 'owner' && role !== 'member') || !Number.isSafeInteger(issuedAt) || !isSignatureText(signature))
    return null
  return { v, relayId, deviceId, publicKey, role, issuedAt: issuedAt as number, signature }
}

/** The certificate when the relay's owner issued it for this relay. */
export function verifyRelayDeviceCert(
  crypto: RelayAuthCrypto,
  ownerPublicKey: string,
  relayId: string,
  value: unknown,
): RelayDeviceCert | null {
  const cert = parseRelayDeviceCert(value)
  const owner = decodeRelayKey(ownerPublicKey)
  const signature = cert && decodeBase64Url(cert.signature)
  // The relay id is compared here although it is signed as well: a certificate by the same owner
  // for another of their relays has a valid signature, but does not count on this one.
  if (!cert || cert.relayId !== relayId || !owner || !signature) return null
  try {
    // The message is built from the parsed fields, so what was checked is exactly what is
    // returned. Should the platform's verifier throw, the certificate counts as refused.
    return crypto.ed25519Verify(owner, certificateMessage(crypto, cert), signature) ? cert : null
  } catch {
    return null
  }
}
