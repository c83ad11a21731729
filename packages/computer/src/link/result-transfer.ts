import { encodeBase64 } from 'tamber-shared/base64'
import { utf8Bytes } from 'tamber-shared/base64url'
import type { InvokeResultPayload } from 'tamber-shared/envelope'
import { isRecord } from 'tamber-shared/is-record'
import { scriptedPacking } from '../packing.ts'

/** Below this, packing costs more than it saves. */
const MIN_LENGTH = 16_384

/** A large result goes packed, or not at all when the phone still holds the same one. */
export function packResult(result: unknown, offer: unknown, packing = scriptedPacking): InvokeResultPayload {
  if (!isRecord(offer) || offer.version !== 1 || offer.gzip !== true) return { ok: true, result }
  const text = JSON.stringify(result)
  if (text.length < MIN_LENGTH) return { ok: true, result }
  const bytes = utf8Bytes(text)
  const digest = packing.digest(bytes)
  if (offer.known === digest) return { ok: true, result: null, transfer: { notModified: true } }
  return { ok: true, result: null, transfer: { gzipBase64: encodeBase64(packing.gzip(bytes)), digest } }
}
