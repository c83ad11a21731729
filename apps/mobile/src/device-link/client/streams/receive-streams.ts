import { type DeviceLinkEnvelope, isBusinessTraffic, isValidPayload } from 'tamber-shared/envelope'
import { decodeTransportJson, type TransportFrame } from 'tamber-shared/reliable-frames'
import { isTransportSkipPayload, MAX_TRANSPORT_REASSEMBLIES } from 'tamber-shared/reliable-transport'
import type { ClientParts } from '../client-parts'
import { diagnosticRef } from '../diagnostics/stall-diagnostics'
import type { PeerTransport } from './peer-transport'
import { type ReadyMessage, ReceiveStream } from './receive-stream'

const ACK_MESSAGES = 2
const ACK_BYTES = 262_144
const SLOW_RECEIVE_MS = 250

/** Puts each peer's numbered messages together and hands them on one after the other, each once. */
export class ReceiveStreams {
  private readonly parts: ClientParts

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  /** Takes in one frame. What finds no room is not acknowledged, so its sender writes it again. */
  take(peer: string, envelope: DeviceLinkEnvelope, frame: TransportFrame, path: 'relay' | 'direct'): void {
    const { clock, notices, peers } = this.parts
    const record = peers.find(peer)
    const { streamId, seq, baseSeq = 1 } = frame.meta
    if (!record?.reliable || record.remoteStreamId !== streamId) {
      // Without a link, or from before the peer started anew: nobody may take it for part of the current stream.
      notices.notifyReliableFrameBeforeLink(peer)
      return
    }
    if (!record.receiveReady) notices.notifyReliableFrameBeforeLink(peer)
    const now = clock.monotonic()
    record.lastInboundPath = path
    if (isBusinessTraffic(envelope)) record.lastBusinessReceivedAt = now
    const stream = this.getReceiveStream(record, streamId, baseSeq)
    if (seq > stream.lastDeliveredSeq && !stream.store(withoutPayload(envelope), frame, now)) return
    void this.drainTransportStream(peer, streamId, stream)
  }

  /** The stream of that id, its base raised to what the peer says now. */
  getReceiveStream(record: PeerTransport, streamId: string, baseSeq = 1): ReceiveStream {
    const known = record.receive.get(streamId)
    if (known) {
      known.raiseBase(baseSeq)
      return known
    }
    if (record.receive.size >= MAX_TRANSPORT_REASSEMBLIES)
      record.receive.delete(record.receive.keys().next().value as string)
    const parked = record.parkedStream?.streamId === streamId ? record.parkedStream.stream : undefined
    const stream = parked ?? new ReceiveStream(baseSeq)
    stream.raiseBase(baseSeq)
    record.receive.set(streamId, stream)
    return stream
  }

  deliveredSeq(record: PeerTransport, streamId: string): number {
    return record.receive.get(streamId)?.lastDeliveredSeq ?? 0
  }

  /** Forgets what is held, but not how far the peer's stream was delivered: should it come back, nothing comes twice. */
  discard(record: PeerTransport): void {
    const streamId = record.remoteStreamId
    const stream = streamId === null ? undefined : record.receive.get(streamId)
    stream?.forgetHeld()
    if (streamId !== null && stream) record.parkedStream = { streamId, stream }
    record.receive.clear()
  }

  /** The link stands: what arrived early is handed on now. */
  markReady(peer: string, record: PeerTransport): void {
    record.receiveReady = true
    this.resumeReceiveStreams(peer, record)
    const streamId = record.remoteStreamId
    if (streamId !== null) this.parts.events.streamAccepted.emit({ deviceId: peer, streamId })
  }

  private resumeReceiveStreams(peer: string, record: PeerTransport): void {
    for (const [streamId, stream] of record.receive) {
      stream.applyReceiveStreamBase()
      if (stream.ready.has(stream.lastDeliveredSeq + 1)) void this.drainTransportStream(peer, streamId, stream)
    }
  }

  /** At most one delivery runs per stream; asking while it runs adds one more pass to it. */
  drainTransportStream(peer: string, streamId: string, stream: ReceiveStream): Promise<void> {
    stream.drainRequested = true
    stream.drain ??= this.runDelivery(peer, streamId, stream)
    return stream.drain
  }

  private async runDelivery(peer: string, streamId: string, stream: ReceiveStream): Promise<void> {
    // After the current event: frames that arrived together are handed on and acknowledged together.
    await null
    try {
      await this.deliverAll(peer, streamId, stream)
    } catch (error) {
      this.parts.log.error('device-link reliable frame failed', error)
    }
    stream.drain = null
    if (stream.drainRequested) void this.drainTransportStream(peer, streamId, stream)
  }

  private async deliverAll(peer: string, streamId: string, stream: ReceiveStream): Promise<void> {
    const { acks, log } = this.parts
    let messages = 0
    let bytes = 0
    let acknowledged: number | null = null
    const acknowledge = () => {
      const seq = stream.lastDeliveredSeq
      acknowledged = acks.sendTransportAck(peer, streamId, seq) ? seq : null
      messages = 0
      bytes = 0
    }
    while (stream.drainRequested) {
      stream.drainRequested = false
      stream.applyReceiveStreamBase()
      for (;;) {
        const seq = stream.lastDeliveredSeq + 1
        const message = stream.ready.get(seq)
        if (!message || !this.isActive(peer, streamId, stream)) break
        stream.deliveringSeq = seq
        let isDelivered: boolean
        try {
          const delivery = this.deliver(peer, seq, message)
          isDelivered = typeof delivery === 'boolean' ? delivery : await delivery
        } finally {
          stream.deliveringSeq = null
        }
        if (!isDelivered) {
          stream.applyReceiveStreamBase()
          if (stream.lastDeliveredSeq >= seq) continue
          log.warn(`reliable payload handler failed seq=${seq}; waiting for retry`)
          break
        }
        stream.delivered(seq)
        stream.applyReceiveStreamBase()
        messages++
        bytes += message.bytes
        if ((messages >= ACK_MESSAGES || bytes >= ACK_BYTES) && this.isActive(peer, streamId, stream)) acknowledge()
      }
    }
    if (acknowledged !== stream.lastDeliveredSeq && this.isActive(peer, streamId, stream)) acknowledge()
  }

  private deliver(peer: string, seq: number, message: ReadyMessage): boolean | Promise<boolean> {
    const { env } = message
    let payload: unknown
    try {
      payload = decodeTransportJson(message.json)
    } catch {
      // It will never parse, however often it comes: everything behind it would wait for ever.
      this.parts.log.warn(`skipping unparseable reliable payload from ${peer.slice(0, 8)} seq=${seq}`)
      return true
    }
    if (isTransportSkipPayload(payload)) return true
    // Those who ask are told what is wrong with an answer or a question of theirs; nobody waits for the others.
    if ((env.kind === 'push' || env.kind === 'link-open') && !isValidPayload(env.kind, payload)) {
      this.parts.log.warn(`skipping invalid reliable ${env.kind} from ${peer.slice(0, 8)} seq=${seq}`)
      return true
    }
    this.noteSlow(peer, seq, message)
    const envelope = { ...env, payload }
    if (env.kind === 'invoke-result') this.parts.requests.noteAnswerSize(envelope, message.bytes)
    return this.parts.dispatch.deliver(envelope)
  }

  private isActive(peer: string, streamId: string, stream: ReceiveStream): boolean {
    const record = this.parts.peers.find(peer)
    return record?.receiveReady === true && record.receive.get(streamId) === stream
  }

  private noteSlow(peer: string, seq: number, { env, receivedAt, readyAt, bytes }: ReadyMessage): void {
    if (env.kind === 'push') return
    const assemblyMs = Math.round(readyAt - receivedAt)
    const orderedWaitMs = Math.round(this.parts.clock.monotonic() - readyAt)
    if (assemblyMs < SLOW_RECEIVE_MS && orderedWaitMs < SLOW_RECEIVE_MS) return
    const request = diagnosticRef(env.id)
    this.parts.stalls.record('receive', { request, src: diagnosticRef(peer), seq, assemblyMs, orderedWaitMs, bytes })
    this.parts.log.debug(
      `device-link receive timing kind=${env.kind} request=${env.id?.slice(0, 8) ?? 'none'} src=${peer.slice(0, 8)} seq=${seq} assemblyMs=${assemblyMs} orderedWaitMs=${orderedWaitMs}`,
    )
  }
}

function withoutPayload(envelope: DeviceLinkEnvelope): DeviceLinkEnvelope {
  const { payload: _payload, ...rest } = envelope
  return rest
}
