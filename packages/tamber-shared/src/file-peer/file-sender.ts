/*
 * Sends files over a data channel in blocks, at the pace the receiver sets through JSON control
 * messages. `serveRequests` answers each request with a fixed batch, while `serveStreams` keeps
 * one stream going for as long as credit lasts. In both, an empty block marks the end of the file,
 * and bad input or a failed read ends in `violated`. After each awaited read they check that the
 * channel is still wanted and open.
 */
import { decodeBase64 } from '../base64.ts'
import { isRecord, type PlainRecord } from '../is-record.ts'
import {
  BATCH_BLOCKS,
  BLOCK_BYTES,
  FilePeerError,
  MAX_CONTROL_LENGTH,
  MAX_CREDIT,
  MAX_OFFSET,
  TICKET,
} from './limits.ts'

export interface SendStats {
  startedAt: number
  sent: number
  credit: number
  reads: number
  readMs: number
  readMaxMs: number
  creditWaitMs: number
  /** Since when the receiver has given no credit. */
  waitingSince: number | null
}

export interface FileSenderOptions {
  channel: RTCDataChannel
  /** Base64 of at most one block from there; empty at the end of the file. */
  read: (ticket: string, offset: number) => Promise<string>
  readBatch?: (ticket: string, offset: number, maxBytes: number) => Promise<string>
  isCurrent: () => boolean
  violated: () => void
}

const isWhole = (value: unknown, min: number, max: number): value is number =>
  Number.isInteger(value) && (value as number) >= min && (value as number) <= max

/**
 * The length is checked before parsing. Broken JSON throws here as well, and both callers catch
 * it.
 */
function parseControl(data: unknown): PlainRecord {
  const control: unknown = typeof data === 'string' && data.length <= MAX_CONTROL_LENGTH ? JSON.parse(data) : null
  if (!isRecord(control)) throw new FilePeerError('FILE_PEER_BLOCK')
  return control
}
function decodeBlock(text: unknown, limit: number): Uint8Array<ArrayBuffer> {
  const bytes = decodeBase64(text)
  // An empty array is truthy and passes, which the end-of-file block depends on.
  if (!bytes || bytes.length > limit) throw new FilePeerError('FILE_PEER_BLOCK')
  return bytes
}

/** Sixteen blocks for each request. */
export function serveRequests({ channel, read, isCurrent, violated }: FileSenderOptions): void {
  let isBusy = false
  channel.onmessage = async ({ data }) => {
    try {
      const { ticket, offset, credit } = parseControl(data)
      if (!isCurrent() || isBusy || credit !== BATCH_BLOCKS || !isWhole(offset, 0, MAX_OFFSET))
        throw new FilePeerError('FILE_PEER_BLOCK')
      if (typeof ticket !== 'string' || !TICKET.test(ticket)) throw new FilePeerError('FILE_PEER_BLOCK')
      isBusy = true
      let at = offset
      for (let count = 0; count < BATCH_BLOCKS; count++) {
        const block = decodeBlock(await read(ticket, at), BLOCK_BYTES)
        // Things may have changed during the read. Stopping here is quiet and does not count as a
        // violation.
        if (!isCurrent() || channel.readyState !== 'open') return
        channel.send(block)
        at += block.length
        // The empty block has been sent by now, so the receiver learns of the end.
        if (block.length === 0) return
      }
    } catch {
      violated()
    } finally {
      isBusy = false
    }
  }
}

/** A stream that flows as far as the receiver's credit goes. Returns what it says about itself. */
export function serveStreams(options: FileSenderOptions): () => SendStats | null {
  const { channel, read, readBatch, isCurrent, violated } = options
  // Null before the first ticket and again after the end of a file; `stats` outlives it.
  let stream: { ticket: string; offset: number; credit: number } | null = null
  let stats: SendStats | null = null
  let isPumping = false

  function accept({ credit, ticket, offset }: PlainRecord): void {
    if (!isWhole(credit, 1, MAX_CREDIT)) throw new FilePeerError('FILE_PEER_BLOCK')
    if (ticket === undefined) {
      // The cap holds for the unspent credit and the new credit together, not for one grant alone.
      if (!stream || !stats || stream.credit + credit > MAX_CREDIT) throw new FilePeerError('FILE_PEER_BLOCK')
      stream.credit += credit
      stats.credit = stream.credit
      if (stats.waitingSince !== null) stats.creditWaitMs += Date.now() - stats.waitingSince
      stats.waitingSince = null
      return
    }
    // A ticket opens a stream, which must start at 0 and may not replace one still running.
    if (stream || typeof ticket !== 'string' || !TICKET.test(ticket) || offset !== 0)
      throw new FilePeerError('FILE_PEER_BLOCK')
    stream = { ticket, offset: 0, credit }
    stats = {
      startedAt: Date.now(),
      sent: 0,
      credit,
      reads: 0,
      readMs: 0,
      readMaxMs: 0,
      creditWaitMs: 0,
      waitingSince: null,
    }
  }

  async function pump(): Promise<void> {
    // A running pump sees added credit in its loop condition; a second one would read the same
    // offset twice.
    if (isPumping) return
    isPumping = true
    try {
      while (stream && stats && stream.credit > 0) {
        const { ticket, offset } = stream
        // With batch reads, credit 3 allows three blocks and credit 40 only `BATCH_BLOCKS`. Credit
        // can only grow during the read, so the sends below never overdraw it.
        const allowance = readBatch ? Math.min(stream.credit, BATCH_BLOCKS) * BLOCK_BYTES : BLOCK_BYTES
        const startedAt = Date.now()
        const text = await (readBatch ? readBatch(ticket, offset, allowance) : read(ticket, offset))
        const readMs = Date.now() - startedAt
        const bytes = decodeBlock(text, allowance)
        if (!isCurrent() || channel.readyState !== 'open') return
        let start = 0
        // Runs at least once, so an empty read still sends its end block and costs one credit. Two
        // and a half blocks take three sends.
        do {
          channel.send(bytes.slice(start, start + BLOCK_BYTES))
          stream.credit--
          start += BLOCK_BYTES
        } while (start < bytes.length)
        stream.offset += bytes.length
        stats.reads++
        stats.readMs += readMs
        stats.readMaxMs = Math.max(stats.readMaxMs, readMs)
        stats.sent = stream.offset
        stats.credit = stream.credit
        if (bytes.length === 0) stream = null
      }
      // Keeps the earlier moment if the wait has already begun.
      if (stream && stats) stats.waitingSince ??= Date.now()
    } finally {
      isPumping = false
    }
  }

  channel.onmessage = ({ data }) => {
    try {
      accept(parseControl(data))
      // The pump fails after this handler has returned, so its errors need their own catch.
      pump().catch(violated)
    } catch {
      violated()
    }
  }
  // Hands out the live object, whose numbers go on changing, or null before the first stream.
  return () => stats
}
