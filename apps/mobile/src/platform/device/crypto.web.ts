export { sha256 } from '@noble/hashes/sha2.js'

export function randomBytes(length: number): Uint8Array<ArrayBuffer> {
  // getRandomValues throws when asked for more than 65,536 bytes at once.
  return crypto.getRandomValues(new Uint8Array(length))
}

export function randomUuid(): string {
  return crypto.randomUUID()
}
