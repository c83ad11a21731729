/*
 * Provides the relay's hashes and signatures with Node's own crypto, wrapping bare Ed25519 keys in
 * DER, since Node builds its key objects from that.
 */
import { createHash, createHmac, createPrivateKey, createPublicKey, randomBytes, sign, verify } from 'node:crypto'
import type { RelayAuthCrypto } from 'tamber-shared/own-relay/relay-certificates'

/** What stands before a bare Ed25519 key in the forms that Node reads. */
const PRIVATE_PREFIX = Buffer.from('302e020100300506032b657004220420', 'hex')
const PUBLIC_PREFIX = Buffer.from('302a300506032b6570032100', 'hex')

const privateKey = (seed: Uint8Array) =>
  createPrivateKey({ key: Buffer.concat([PRIVATE_PREFIX, seed]), format: 'der', type: 'pkcs8' })

export const relayCrypto: RelayAuthCrypto = {
  sha256: (bytes) => createHash('sha256').update(bytes).digest(),
  hmacSha256: (key, message) => createHmac('sha256', key).update(message).digest(),
  // The exported form is the 12 bytes of PUBLIC_PREFIX and then the key, so cutting them off
  // leaves the bare 32 bytes.
  ed25519PublicKey: (seed) =>
    createPublicKey(privateKey(seed)).export({ format: 'der', type: 'spki' }).subarray(PUBLIC_PREFIX.length),
  // Ed25519 does its own hashing, so Node takes null for the digest.
  ed25519Sign: (seed, message) => sign(null, message, privateKey(seed)),
  ed25519Verify(publicKey, message, signature) {
    // Malformed keys make Node throw; callers get the same false as for a signature that does not
    // fit.
    try {
      const key = createPublicKey({ key: Buffer.concat([PUBLIC_PREFIX, publicKey]), format: 'der', type: 'spki' })
      return verify(null, message, key, signature)
    } catch {
      return false
    }
  },
  randomBytes,
}
