import { gzipSync } from 'fflate'
import { digestOf } from 'tamber-shared/digest'

/** What every large answer to a phone goes through. */
export interface Packing {
  gzip(bytes: Uint8Array): Uint8Array
  /** The SHA-256, as hex. */
  digest(bytes: Uint8Array): string
}

/** Works on every machine, several times slower than what most have of their own. */
export const scriptedPacking: Packing = { gzip: (bytes) => gzipSync(bytes), digest: digestOf }
