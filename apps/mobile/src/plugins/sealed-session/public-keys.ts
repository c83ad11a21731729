/*
 * Turns raw keys into their public text form and back, and checks Ed25519 signatures against keys
 * in that form. Text that does not fit the wanted algorithm gives null, which the signature check
 * turns into false instead of an error.
 */
import { ed25519 } from '@noble/curves/ed25519.js'
import { decodeBase64Url, encodeBase64Url, utf8Bytes } from 'tamber-shared/base64url'

/** What stands before the key itself in its public form (RFC 8410). */
const HEADERS = { X25519: '302a300506032b656e032100', Ed25519: '302a300506032b6570032100' }
type Algorithm = keyof typeof HEADERS
/**
 * Two hex digits make one byte: `302a` gives 48 and 42.
 */
const headerOf = (algorithm: Algorithm) =>
  Uint8Array.from(HEADERS[algorithm].match(/../g) ?? [], (byte) => Number.parseInt(byte, 16))

export const publicKeyText = (algorithm: Algorithm, key: Uint8Array): string =>
  encodeBase64Url(Uint8Array.from([...headerOf(algorithm), ...key]))

/** Null for a key of another kind. */
export function publicKeyBytes(algorithm: Algorithm, text: string): Uint8Array | null {
  const bytes = decodeBase64Url(text)
  const header = headerOf(algorithm)
  // 12 header bytes and 32 of the key make 44. The header alone would also match a text that is
  // too short or too long.
  const fits = bytes?.length === header.length + 32 && header.every((byte, at) => bytes[at] === byte)
  return fits ? bytes.slice(header.length) : null
}

export function verifyOauthSignature(identityKey: string, signature: string, signed: string): boolean {
  const key = publicKeyBytes('Ed25519', identityKey)
  const bytes = decodeBase64Url(signature)
  try {
    // `zip215: false` asks for the stricter rules of verification. A malformed signature can make
    // `verify` throw, which counts as a failed check.
    return key !== null && bytes !== null && ed25519.verify(bytes, utf8Bytes(signed), key, { zip215: false })
  } catch {
    return false
  }
}
