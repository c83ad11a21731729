/*
 * Turns untrusted values into typed file-peer messages, or throws an error whose message is a
 * fixed code. Each parser builds a fresh object from the fields it has checked, so unknown fields
 * do not get through. An open request hands its range to the range parser, whose own error code
 * then reaches the caller.
 */
import { isRecord, type PlainRecord } from '../is-record.ts'
import { matches } from '../read-record.ts'

export const FILE_PEER_CHANNEL = 'device-link:file-peer'
export const FILE_PEER_VERSION = 1
/** The largest byte range of one open request. */
export const FILE_PEER_RANGE_BYTES = 1_048_576
export const FILE_PEER_CHUNK_BYTES = 16_384
export const FILE_PEER_MAX_BYTES = 2_147_483_648
export const FILE_PEER_MAX_CONNECTIONS = 4
export const FILE_PEER_IDLE_MS = 300_000
export const FILE_PEER_WRITE_BATCH_BYTES = 262_144

const MAX_SDP_LENGTH = 131_072
const MAX_URL_LENGTH = 16_384
/**
 * Checks length and alphabet only: 36 lowercase hex digits or hyphens, wherever the hyphens stand.
 */
const CONNECTION_ID = /^[a-f0-9-]{36}$/
const CONTENT_VERSION = /^[a-f0-9]{64}$/
const MIME_TYPE = /^[A-Za-z0-9_.+-]+\/[A-Za-z0-9_.+-]+$/

/** Both ends included; `version` names the content that the range belongs to. */
export interface FilePeerRange {
  start: number
  end: number
  version: string
}
export interface FilePeerFile {
  ticket: string
  size: number
  mimeType: string
  version?: string
}
export type FilePeerRequest =
  | { action: 'caps' }
  | { action: 'offer'; sdp: string; sessionBound?: true }
  | { action: 'close'; connection: string }
  | { action: 'attachment'; connection: string; request: PlainRecord }
  | { action: 'open'; connection: string; url: string; range?: FilePeerRange }

export function parseFilePeerRequest(value: unknown): FilePeerRequest {
  if (!isRecord(value)) throw new Error('INVALID_FILE_PEER_REQUEST')
  const { action, sdp, connection, request, url, range } = value
  if (action === 'caps') return { action }
  if (action === 'offer' && isFilled(sdp, MAX_SDP_LENGTH)) {
    // Kept only when it is exactly true; another value such as 1 is dropped without an error.
    return value.sessionBound === true ? { action, sdp, sessionBound: true } : { action, sdp }
  }
  if (matches(CONNECTION_ID, connection)) {
    if (action === 'close') return { action, connection }
    if (action === 'attachment' && isRecord(request)) return { action, connection, request }
    if (action === 'open' && isFilled(url, MAX_URL_LENGTH)) {
      // Only undefined means the whole file. A null range goes to the parser and throws.
      return range === undefined
        ? { action, connection, url }
        : { action, connection, url, range: parseFilePeerRange(range) }
    }
  }
  throw new Error('INVALID_FILE_PEER_REQUEST')
}

export function parseFilePeerRange(value: unknown): FilePeerRange {
  if (isRecord(value)) {
    const { start, end, version } = value
    if (isSize(start) && isSize(end) && matches(CONTENT_VERSION, version)) {
      // As both ends are included, a range has `end - start + 1` bytes: 0 to 1048575 differs by
      // 1048575 and passes as 1048576 bytes, while an end of 1048576 fails. The last offset must
      // also stay below the largest file size.
      if (start <= end && end < FILE_PEER_MAX_BYTES && end - start < FILE_PEER_RANGE_BYTES)
        return { start, end, version }
    }
  }
  throw new Error('FILE_PEER_RANGE')
}

export function parseFilePeerFile(value: unknown): FilePeerFile {
  if (isRecord(value)) {
    const { ticket, size, mimeType, version } = value
    if (matches(CONNECTION_ID, ticket) && isSize(size) && matches(MIME_TYPE, mimeType)) {
      // An absent or malformed version leaves the field out; the file stays valid.
      return matches(CONTENT_VERSION, version) ? { ticket, size, mimeType, version } : { ticket, size, mimeType }
    }
  }
  throw new Error('INVALID_FILE_PEER_FILE')
}

function isFilled(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maxLength
}
/**
 * The maximum itself passes, since it is a valid size; as an offset it is refused by the range
 * parser.
 */
function isSize(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0 && (value as number) <= FILE_PEER_MAX_BYTES
}
