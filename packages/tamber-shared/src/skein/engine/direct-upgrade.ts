/*
 * Arranges a direct WebRTC path by sending an offer and an answer as lines of JSON over the
 * existing connection. The caller offers, the other side accepts and answers, and once the channel
 * opens it is added to the connection as a path. One peer is current at a time; whatever a
 * replaced one still delivers late is checked against `this.peer`. When the current peer fails, it
 * is dropped, and the caller plans another attempt.
 */
import type { Clock } from '../../clock.ts'
import { isRecord } from '../../is-record.ts'
import { decodeUtf8, utf8 } from '../encodings.ts'
import { RetryDelays } from '../retry-delays.ts'
import type { Connection } from './connection.ts'
import type { DatagramPeer, DatagramPeerEvents } from './engine-types.ts'
import type { Path } from './paths.ts'

/**
 * The newline byte. JSON.stringify escapes newlines inside strings, and UTF-8 uses this byte for
 * nothing else, so it can only end a message.
 */
const LINE_END = 10
const MAX_SIGNAL_BYTES = 65_536
/** Small enough that one lost fragment does not cost much. */
const DATAGRAM_BYTES = 8_000
const FIRST_RETRY_MS = 30_000
const MAX_RETRY_MS = 600_000

interface Options {
  connection: Connection
  createDatagramPeer: (events: DatagramPeerEvents) => DatagramPeer
  clock: Clock
  receive: (path: Path, datagram: Uint8Array) => void
}

/** Finds a way without the relay: the two devices arrange it over the connection that they have. */
export class DirectUpgrade {
  private readonly options: Options
  private peer: DatagramPeer | null = null
  private attempts = 0
  private readonly retry: RetryDelays
  private signals: number[] = []
  private isClosed = false

  constructor(options: Options) {
    this.options = options
    this.retry = new RetryDelays(options.clock, FIRST_RETRY_MS, MAX_RETRY_MS)
  }

  /** The side that called makes the offers. */
  async offer(): Promise<void> {
    let peer: DatagramPeer | null = null
    try {
      peer = this.open()
      const offer = await peer.offer()
      // Another attempt may have taken over during the wait; its peer could not use this offer.
      if (this.peer === peer) this.say({ offer })
    } catch {
      // Without a peer, opening itself failed, and `drop` would do nothing for null.
      if (peer) this.drop(peer)
      else this.tryLater()
    }
  }

  /**
   * Pieces may end in the middle of a line, so the rest is kept for the next call.
   */
  receive(bytes: Uint8Array): void {
    for (const byte of bytes) {
      if (byte !== LINE_END) this.signals.push(byte)
      else {
        const line = new Uint8Array(this.signals)
        this.signals = []
        this.take(line).catch(() => this.drop(this.peer))
      }
    }
    // Limits the unfinished line that is left over, not the lines completed above.
    if (this.signals.length > MAX_SIGNAL_BYTES) this.options.connection.close()
  }

  private async take(line: Uint8Array): Promise<void> {
    const signal: unknown = JSON.parse(decodeUtf8(line))
    if (!isRecord(signal)) return
    if (typeof signal.answer === 'string') await this.peer?.answer(signal.answer)
    // The caller ignores offers, so the two sides never negotiate in opposite directions.
    if (typeof signal.offer !== 'string' || this.options.connection.isCaller) return
    // A new offer replaces the peer of the one before.
    const peer = this.open()
    const answer = await peer.accept(signal.offer)
    if (this.peer === peer) this.say({ answer })
  }
  private say(signal: { offer: string } | { answer: string }): void {
    this.options.connection.signal(utf8(`${JSON.stringify(signal)}\n`))
  }

  private open(): DatagramPeer {
    const { connection, createDatagramPeer, receive } = this.options
    this.peer?.close()
    // A key of its own for each attempt: the late end of an old peer cannot remove the path of a
    // newer one.
    const key = `rtc ${++this.attempts}`
    const send = (datagram: Uint8Array) => {
      try {
        peer.send(datagram)
      } catch {
        // As if it had been lost on the way.
      }
    }
    const path: Path = { kind: 'rtc', key, maxBytes: DATAGRAM_BYTES, send }
    const peer = createDatagramPeer({
      open: () => {
        if (this.peer !== peer) return
        this.retry.reset()
        connection.addPath(path)
      },
      datagram: (bytes) => receive(path, bytes),
      closed: () => {
        connection.removePath(key)
        this.drop(peer)
      },
    })
    this.peer = peer
    return peer
  }

  private drop(peer: DatagramPeer | null): void {
    if (!peer || this.peer !== peer) return
    // Cleared before closing, so that a `closed` event caused by it stops at the check above and
    // plans no second retry.
    this.peer = null
    peer.close()
    this.tryLater()
  }
  private tryLater(): void {
    if (!this.isClosed && this.options.connection.isCaller) this.retry.plan(() => void this.offer())
  }

  close(): void {
    this.isClosed = true
    this.retry.cancel()
    const { peer } = this
    // Cleared first here too: `drop` then finds no current peer and plans nothing.
    this.peer = null
    peer?.close()
  }
}
