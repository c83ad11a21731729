import { gunzipSync, gzipSync } from 'fflate'

export function gzip(bytes: Uint8Array): Uint8Array {
  return gzipSync(bytes)
}

/** Throws when the bytes are damaged. */
export function gunzip(bytes: Uint8Array): Uint8Array {
  return gunzipSync(bytes)
}
