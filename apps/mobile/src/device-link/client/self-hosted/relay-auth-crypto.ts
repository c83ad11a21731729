/*
 * Supplies the hash, HMAC, Ed25519 and random functions of the shared relay authentication, from
 * noble and the platform module.
 */
import { ed25519 } from '@noble/curves/ed25519.js'
import { hmac } from '@noble/hashes/hmac.js'
import type { RelayAuthCrypto } from 'tamber-shared/own-relay/relay-certificates'
import { randomBytes, sha256 } from '@/platform/device/crypto'

export const mobileRelayAuthCrypto: RelayAuthCrypto = {
  sha256,
  hmacSha256: (key, message) => hmac(sha256, key, message),
  ed25519PublicKey: (seed) => ed25519.getPublicKey(seed),
  // The library takes the message first, this interface the seed.
  ed25519Sign: (seed, message) => ed25519.sign(message, seed),
  ed25519Verify(publicKey, message, signature) {
    if (publicKey.length !== 32 || signature.length !== 64) return false
    try {
      // The lenient rules would take a second encoding of one key or signature.
      return ed25519.verify(signature, message, publicKey, { zip215: false })
    } catch {
      // Bytes that decode to no curve point make the library throw; that counts as a failed check.
      return false
    }
  },
  randomBytes,
}
