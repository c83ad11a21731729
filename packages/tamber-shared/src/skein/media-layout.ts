import { MEDIA_ENCRYPTED_HEADER_BYTES, MEDIA_PLAINTEXT_CHUNK_BYTES } from '../skein.ts'

/** Every encrypted piece is longer by the proof that nobody altered it. */
export const SEAL_BYTES = 16
export const MAX_PLAIN_MEDIA_BYTES = 2_147_483_648

export const encryptedSizeOf = (size: number): number =>
  MEDIA_ENCRYPTED_HEADER_BYTES + size + Math.ceil(size / MEDIA_PLAINTEXT_CHUNK_BYTES) * SEAL_BYTES
