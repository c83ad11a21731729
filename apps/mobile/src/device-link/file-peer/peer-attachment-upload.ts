/*
 * Sends a file as one begin, a row of writes and one finish, tied together by the ticket that
 * begin returns. Pieces are read in order, and up to `window` writes are under way at once; their
 * results are taken oldest first, so progress only grows. Once there is a ticket, any failure
 * sends a cancel and rethrows the original error.
 */
import { buildPeerAttachmentRef, OSS_ATTACHMENT_MAX_BYTES } from 'tamber-shared/attachments'
import { asRecord } from '@/lib/read-record'
import type { PeerUploadFile } from '../media/peer-hooks'
import { FILE_PEER_COMMAND_TIMEOUT_MS } from './transfer-guards'

export const PEER_ATTACHMENT_STREAM_WINDOW = 3
const CHUNK_BYTES = 1_048_576
/**
 * Each started step of this size adds a second to the wait for finish: 50,000,000 bytes are three
 * steps, so 3,000 ms on top of the default.
 */
const FINISH_STEP_BYTES = 20_971_520
const TICKET = /^[a-f0-9-]{36}$/

export type PeerUploadRequest =
  | ({ op: 'begin' } & PeerUploadFile)
  | { op: 'write'; ticket: string; offset: number; data?: unknown }
  | { op: 'finish' | 'cancel'; ticket: string }

/** What the computer said that it takes. */
export interface PeerAttachmentSupport {
  attachments: boolean
  largeAttachments: boolean
}
/**
 * A file above the limit needs both flags; one of exactly the limit needs only the first.
 */
export const canSendPeerAttachment = (connection: PeerAttachmentSupport, size: number): boolean =>
  connection.attachments && (size <= OSS_ATTACHMENT_MAX_BYTES || connection.largeAttachments)

/** The computer checks the whole file before it answers. */
export const peerAttachmentFinishTimeoutMs = (size: number): number =>
  FILE_PEER_COMMAND_TIMEOUT_MS + Math.ceil(Math.max(0, size) / FINISH_STEP_BYTES) * 1_000

/** Moves a file to the computer piece by piece; gives the reference by which a message names it there. */
export async function uploadPeerAttachment<Chunk>(
  metadata: PeerUploadFile,
  readChunk: (offset: number, length: number) => Promise<Chunk>,
  invoke: (request: PeerUploadRequest, timeoutMs?: number, body?: Chunk) => Promise<unknown>,
  assertCurrent: () => void,
  onProgress?: (written: number) => void,
  streaming = false,
): Promise<string> {
  const { size } = metadata
  assertCurrent()
  const ticket = asRecord(await invoke({ op: 'begin', ...metadata }))?.ticket
  if (typeof ticket !== 'string' || !TICKET.test(ticket)) throw new Error('INVALID_PEER_ATTACHMENT')

  const window = streaming ? PEER_ATTACHMENT_STREAM_WINDOW : 1
  const flying: { end: number; done: Promise<unknown> }[] = []
  let hasFailed = false
  const settleOldest = async () => {
    const write = flying.shift()
    if (!write) return
    await write.done
    onProgress?.(write.end)
  }
  const start = (offset: number, end: number, chunk: Chunk) => {
    // When streaming, the piece travels as a separate body, and the limit covers the whole window,
    // since a write may wait behind the others. Otherwise the piece is part of the request.
    const done = streaming
      ? invoke({ op: 'write', ticket, offset }, FILE_PEER_COMMAND_TIMEOUT_MS * window, chunk)
      : invoke({ op: 'write', ticket, offset, data: chunk })
    // Told when its turn comes; until then nobody else must hear of it.
    done.catch(() => {
      hasFailed = true
    })
    flying.push({ end, done })
  }
  try {
    for (let offset = 0; offset < size; offset += CHUNK_BYTES) {
      assertCurrent()
      // The last piece may be shorter: 2,500,000 bytes go as 1,048,576, 1,048,576 and 402,848.
      const end = Math.min(offset + CHUNK_BYTES, size)
      const chunk = await readChunk(offset, end - offset)
      assertCurrent()
      // Makes room for one more write. After a failure it empties the whole queue, so the failed
      // write is awaited and throws before another piece is sent.
      while (flying.length >= window || (hasFailed && flying.length > 0)) await settleOldest()
      start(offset, end, chunk)
    }
    while (flying.length > 0) await settleOldest()
    assertCurrent()
    await invoke({ op: 'finish', ticket }, peerAttachmentFinishTimeoutMs(size))
    assertCurrent()
    return buildPeerAttachmentRef({ ...metadata, ticket })
  } catch (error) {
    // Not awaited, and its own failure is swallowed, so the caller gets the first error without
    // delay.
    invoke({ op: 'cancel', ticket }).catch(() => undefined)
    throw error
  }
}
