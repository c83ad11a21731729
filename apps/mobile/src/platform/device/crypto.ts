/*
 * Gives random bytes and ids from expo-crypto, and sha256 from noble.
 */
import { getRandomBytes, randomUUID } from 'expo-crypto'

export { sha256 } from '@noble/hashes/sha2.js'

export function randomBytes(length: number): Uint8Array<ArrayBuffer> {
  return new Uint8Array(getRandomBytes(length))
}

export function randomUuid(): string {
  // Lower case, as crypto.randomUUID gives it in a browser.
  return randomUUID().toLowerCase()
}
