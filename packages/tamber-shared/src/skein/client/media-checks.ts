/*
 * Holds the conditions that media reading and uploading share. One function builds a check that
 * throws at the first reason to stop a transfer; the predicates judge, without throwing, what the
 * engine has answered.
 */
import { MAX_MEDIA_OBJECT_BYTES } from '../../skein.ts'
import type { MediaSession, SkeinEngine } from '../engine/engine-types.ts'
import { encryptedSizeOf, MAX_PLAIN_MEDIA_BYTES } from '../media-layout.ts'
import { SkeinError } from '../skein-error.ts'

/**
 * Visible ASCII without spaces: "task:7" passes, "task 7" and an empty string don't.
 */
const BINDING = /^[\x21-\x7e]{1,256}$/

export interface MediaOptions {
  signal?: AbortSignal
  /**
   * Stops the transfer by throwing; what it returns is ignored.
   */
  assertCurrent?: () => void
  /** Ties the object to one shared task or provider share: elsewhere it can't be opened. */
  binding?: string
  onProgress?: (done: number, total: number) => void
}
export type MediaEngine = Pick<SkeinEngine, 'command' | 'assertCurrent'>

/** Runs before and after every wait. */
export function mediaCheck(engine: MediaEngine, { binding, signal, assertCurrent }: MediaOptions): () => void {
  return () => {
    if (binding !== undefined && !BINDING.test(binding)) throw new SkeinError('INVALID_MEDIA_BINDING')
    if (signal?.aborted) throw new SkeinError('MEDIA_CANCELLED')
    assertCurrent?.()
    engine.assertCurrent()
  }
}

export const isDigest = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)

/**
 * Without `expectedSize` the size is compared with itself and that condition holds; an upload
 * passes the size it asked for. The encrypted size must match the one computed from `size`.
 */
export function isValidSession(session: MediaSession, expectedSize = session.size): boolean {
  const { id, size, encryptedSize, headerSha256 } = session
  return (
    Number.isSafeInteger(id) &&
    id > 0 &&
    Number.isSafeInteger(size) &&
    size >= 0 &&
    size <= MAX_PLAIN_MEDIA_BYTES &&
    size === expectedSize &&
    encryptedSize === encryptedSizeOf(size) &&
    encryptedSize <= MAX_MEDIA_OBJECT_BYTES &&
    isDigest(headerSha256)
  )
}
