export { digestOf } from 'tamber-shared/digest'

/**
 * A byte order mark at the start stays in the text, and bytes that are not UTF-8 become U+FFFD
 * instead of throwing.
 */
export const textOf = (bytes: Uint8Array): string => new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes)
