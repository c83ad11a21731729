/*
 * Turns a value into four decimal digits by hashing it behind a label, so equal values give equal
 * digits.
 */
import { RELAY_VERIFY_LABEL } from '../relay-auth.ts'
import { encodeText, type RelayAuthCrypto } from './relay-certificates.ts'

/** Four digits that two people can compare. */
export function relayPairingVerifyCode(crypto: RelayAuthCrypto, value: string): string {
  const digest = crypto.sha256(encodeText(crypto, `${RELAY_VERIFY_LABEL}:${value}`))
  // Takes the first four digest bytes, big-endian; byteOffset matters when the digest is a view
  // into a larger buffer. 1230007 gives "0007".
  const number = new DataView(digest.buffer, digest.byteOffset).getUint32(0)
  return String(number % 10_000).padStart(4, '0')
}
