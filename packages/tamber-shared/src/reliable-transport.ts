/**
 * Sets the limits of a transport that sends payloads in segments, with retries, and defines a
 * marker payload with its test, along with the shapes of a transfer offer and its answer.
 */
export const TRANSPORT_FRAME_VERSION = 1
export const TRANSPORT_SEGMENT_BYTES = 65_536
/**
 * A payload of 8,388,608 bytes fills 128 segments of 65,536, so with full segments the payload
 * limit is met before this one.
 */
export const TRANSPORT_MAX_SEGMENTS = 512
export const TRANSPORT_MAX_PAYLOAD_BYTES = 8_388_608
export const MAX_TRANSPORT_PENDING_MESSAGES = 512
export const MAX_TRANSPORT_PENDING_BYTES = 20_971_520
export const MAX_TRANSPORT_SEQUENCE_WINDOW = 256
export const MAX_TRANSPORT_REASSEMBLIES = 32
export const MAX_TRANSPORT_REASSEMBLY_BYTES = 16_777_216
export const MAX_TRANSPORT_WEBSOCKET_BUFFERED_BYTES = 18_874_368
export const TRANSPORT_PENDING_PUSH_MAX_AGE_MS = 30_000
export const TRANSPORT_RETRY_INTERVAL_MS = 1_000
export const TRANSPORT_MAX_RETRY_ATTEMPTS = 8
export const TRANSPORT_RETRY_PASS_BUDGET = 32
export const TRANSPORT_MAX_RTO_MS = 10_000

export const makeTransportSkipPayload = () => ({ __rorazaZeviceLinkSkip: true })
/**
 * Looks for the key alone and ignores its value; null is ruled out first because its typeof is
 * also 'object'.
 */
export function isTransportSkipPayload(payload: unknown): boolean {
  return typeof payload === 'object' && payload !== null && '__rorazaZeviceLinkSkip' in payload
}

/** Optional saving for large answers, for own computers only. A host may always answer plainly. */
export interface InvokeTransferOffer {
  version: 1
  gzip: true
  known?: string
}
export type InvokeTransfer = { notModified: true } | { gzipBase64: string; digest: string }
