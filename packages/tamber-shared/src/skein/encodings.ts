import { bytesToHex } from '@noble/hashes/utils.js'
import { decodeBase64Url, encodeBase64Url, utf8Bytes } from '../base64url.ts'
import { SkeinError } from './skein-error.ts'

export { concatBytes } from '../concat-bytes.ts'
export const toBase64Url = encodeBase64Url
export const utf8 = utf8Bytes

export function fromBase64Url(text: string): Uint8Array<ArrayBuffer> {
  const bytes = typeof text === 'string' ? decodeBase64Url(text) : null
  if (!bytes) throw new SkeinError('INVALID_BASE64URL')
  return bytes
}

/** Fails for bytes that no text encodes to, in place of putting signs of replacement into names and keys. */
export function decodeUtf8(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    throw new SkeinError('INVALID_UTF8')
  }
}

/** A record as one word, for headers and links. */
export const encodeRecord = (record: object): string => toBase64Url(utf8(JSON.stringify(record)))
export const keyHex = (key: string): string => bytesToHex(fromBase64Url(key))
