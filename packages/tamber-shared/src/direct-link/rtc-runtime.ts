/*
 * Carries text messages over a data channel of one peer connection. send cuts the UTF-8 bytes into
 * chunks that each begin with a flag byte, and receive joins them until the last one arrives.
 * Chunks carry no number or message id, so the channel must keep order and lose nothing, which
 * bind enforces. While bytes are buffered, drained is reported again and again. A malformed chunk
 * or a lost connection leads to end, which closes everything and reports once.
 */
import { MAX_FRAME_BYTES } from '../protocol.ts'
import { describeWithCandidates } from './describe-with-candidates.ts'
import type { DirectRuntimeConnection, DirectRuntimeEvents } from './types.ts'

const CHANNEL = 'device-link-v1'
const CHUNK_BYTES = 16_384
const MAX_CHUNKS = 256
const MAX_BUFFERED_BYTES = 3 * MAX_FRAME_BYTES
/**
 * Longest pause between two chunks of a message, not the time for the whole.
 */
const ASSEMBLY_MS = 10_000
const REPORT_MS = 100
const MORE = 0
const LAST = 1

export interface DirectRtcRuntime {
  create(connection: string, events: DirectRuntimeEvents): DirectRuntimeConnection
}

/** Peer connections between devices that reach each other without help: no servers, only their own addresses. */
export function createDirectRtcRuntime(createPeer: () => RTCPeerConnection): DirectRtcRuntime {
  return { create: (_connection, events) => new RtcConnection(createPeer(), events) }
}

class RtcConnection implements DirectRuntimeConnection {
  private readonly peer: RTCPeerConnection
  private readonly events: DirectRuntimeEvents
  private channel: RTCDataChannel | null = null
  private isClosed = false
  private pieces: Uint8Array[] = []
  private pieceBytes = 0
  private assemblyTimer: ReturnType<typeof setTimeout> | undefined
  private reportTimer: ReturnType<typeof setTimeout> | undefined

  constructor(peer: RTCPeerConnection, events: DirectRuntimeEvents) {
    this.peer = peer
    this.events = events
    peer.ondatachannel = ({ channel }) => this.bind(channel)
    peer.onconnectionstatechange = () => {
      const { connectionState } = peer
      if (connectionState === 'failed' || connectionState === 'disconnected') this.end('network-failed')
      else if (connectionState === 'closed') this.end()
    }
  }

  get bufferedAmount(): number {
    return this.channel?.bufferedAmount ?? 0
  }

  async offer(): Promise<string> {
    this.bind(this.peer.createDataChannel(CHANNEL, { ordered: true }))
    return this.describe(await this.peer.createOffer())
  }

  async accept(sdp: string): Promise<string> {
    await this.peer.setRemoteDescription({ type: 'offer', sdp })
    return this.describe(await this.peer.createAnswer())
  }

  async answer(sdp: string): Promise<void> {
    await this.peer.setRemoteDescription({ type: 'answer', sdp })
  }

  send(text: string): void {
    const { channel } = this
    if (this.isClosed || channel?.readyState !== 'open') throw new Error('DIRECT_CHANNEL_CLOSED')
    const bytes = new TextEncoder().encode(text)
    // Tested before the first chunk, so a refused text leaves nothing half sent and the connection
    // stays usable. An empty one would yield no chunk at all.
    if (bytes.length === 0 || bytes.length > MAX_FRAME_BYTES || channel.bufferedAmount > MAX_BUFFERED_BYTES)
      throw new Error('DIRECT_CHANNEL_BACKPRESSURE')
    try {
      // A text of 20,000 bytes goes as 16,383 flagged MORE and 3,617 flagged LAST.
      for (let start = 0; start < bytes.length; start += CHUNK_BYTES - 1) {
        const piece = bytes.subarray(start, start + CHUNK_BYTES - 1)
        const chunk = new Uint8Array(piece.length + 1)
        chunk[0] = start + piece.length < bytes.length ? MORE : LAST
        chunk.set(piece, 1)
        channel.send(chunk)
      }
    } catch (error) {
      // The other end may hold the first chunks of a message that will not be completed, so the
      // connection goes.
      this.end()
      throw error
    }
    this.scheduleReport()
  }

  close(): void {
    this.end()
  }

  private async describe(description: RTCSessionDescriptionInit): Promise<string> {
    const sdp = await describeWithCandidates(this.peer, description, () => this.isClosed)
    if (this.isClosed || !sdp) throw new Error('DIRECT_CHANNEL_CLOSED')
    return sdp
  }

  private bind(channel: RTCDataChannel): void {
    const { label, ordered, maxRetransmits, maxPacketLifeTime } = channel
    const isReliable = ordered && (maxRetransmits ?? null) === null && (maxPacketLifeTime ?? null) === null
    if (this.isClosed || this.channel || label !== CHANNEL || !isReliable) {
      channel.close()
      return
    }
    this.channel = channel
    channel.binaryType = 'arraybuffer'
    // The low event then comes when the buffer is empty; until then the timer reports progress.
    channel.bufferedAmountLowThreshold = 0
    channel.onopen = () => {
      if (!this.isClosed) this.events.open()
    }
    channel.onclose = () => this.end()
    channel.onerror = () => this.end('network-failed')
    channel.onbufferedamountlow = () => {
      clearTimeout(this.reportTimer)
      this.reportTimer = undefined
      this.reportDrain()
    }
    channel.onmessage = ({ data }) => this.receive(data)
  }

  private reportDrain(): void {
    if (this.isClosed) return
    this.events.drained()
    this.scheduleReport()
  }

  private scheduleReport(): void {
    // One timer at most, and none for an empty buffer, so the reports stop by themselves.
    if (this.isClosed || this.reportTimer !== undefined || this.bufferedAmount === 0) return
    this.reportTimer = setTimeout(() => {
      this.reportTimer = undefined
      this.reportDrain()
    }, REPORT_MS)
  }

  private receive(data: unknown): void {
    const chunk = !this.isClosed && data instanceof ArrayBuffer ? new Uint8Array(data) : null
    const flag = chunk?.[0]
    // Two bytes at least: the flag and one of content. A malformed chunk ends the connection,
    // since its message cannot be put together.
    if (!chunk || chunk.length < 2 || chunk.length > CHUNK_BYTES || (flag !== MORE && flag !== LAST)) {
      this.end()
      return
    }
    this.pieceBytes += chunk.length - 1
    // Counted before the piece is stored, so neither bytes nor pieces grow past their limits.
    if (this.pieceBytes > MAX_FRAME_BYTES || this.pieces.length >= MAX_CHUNKS) {
      this.end()
      return
    }
    this.pieces.push(chunk.subarray(1))
    clearTimeout(this.assemblyTimer)
    if (flag === MORE) {
      this.assemblyTimer = setTimeout(() => this.end(), ASSEMBLY_MS)
      return
    }
    // Joined before decoding, because a character of several bytes can be split between chunks.
    const bytes = new Uint8Array(this.pieceBytes)
    let at = 0
    for (const piece of this.pieces) {
      bytes.set(piece, at)
      at += piece.length
    }
    this.pieces = []
    this.pieceBytes = 0
    try {
      // Bytes that are not UTF-8 throw, and so may the handler; both end the connection. A leading
      // byte order mark stays in the text.
      this.events.message(new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes))
    } catch {
      this.end()
    }
  }

  private end(reason = 'channel-closed'): void {
    if (this.isClosed) return
    // Set before anything is closed: close events that follow return at the guard above.
    this.isClosed = true
    clearTimeout(this.assemblyTimer)
    clearTimeout(this.reportTimer)
    this.pieces = []
    this.channel?.close()
    this.peer.close()
    this.events.closed(reason)
  }
}
