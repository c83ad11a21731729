import { createRequestId, type DeviceLinkEnvelope, ROUTED_KINDS } from 'tamber-shared/envelope'
import { MAX_FRAME_BYTES, PROVIDER_SHARE_RELAY_CAPABILITY, SHARED_TASK_RELAY_CAPABILITY } from 'tamber-shared/protocol'
import { byteLength } from 'tamber-shared/reliable-frames'
import { MAX_TRANSPORT_WEBSOCKET_BUFFERED_BYTES } from 'tamber-shared/reliable-transport'
import type { ClientParts } from '../client-parts'
import { DeviceLinkError } from '../device-link-error'
import { isRelayAuthHandshake } from '../self-hosted/relay-challenges'
import { encodeScopedEnvelope } from './scoped-envelopes'

/** A frame's text and size, measured once by whoever needed them first. */
export interface WireText {
  text: string
  bytes: number
}

const MAX_PLAIN_PEERS = 1_024

/** The only place that writes to the relay socket. */
export class RelayWriter {
  private readonly parts: ClientParts
  /** Destinations known to need no routing scope: every frame to them stays as it is. */
  private readonly plainPeers = new Set<string>()

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  get scopeSupport() {
    const { connection } = this.parts
    return {
      sharedTask: connection.hasServerCapability(SHARED_TASK_RELAY_CAPABILITY),
      providerShare: connection.hasServerCapability(PROVIDER_SHARE_RELAY_CAPABILITY),
    }
  }

  get bufferedBytes(): number {
    return this.parts.connection.socket?.bufferedAmount ?? 0
  }

  assertTransportAllowed(): void {
    if (this.parts.options.transportAllowed?.() === false)
      throw new DeviceLinkError('NOT_CONNECTED', 'transport disabled by host policy')
  }

  assertWebSocketCapacity(bytes: number): void {
    const { socket } = this.parts.connection
    if (!socket) throw new DeviceLinkError('NOT_CONNECTED', 'no active connection')
    const buffered = socket.bufferedAmount
    if (typeof buffered === 'number' && buffered + bytes > MAX_TRANSPORT_WEBSOCKET_BUFFERED_BYTES)
      throw new DeviceLinkError('BACKPRESSURE', 'websocket send buffer is full')
  }

  /** The frame as the relay gets it, without a signature. */
  toWire(envelope: DeviceLinkEnvelope): DeviceLinkEnvelope {
    const { dst } = envelope
    const hasScope = envelope.sharedTask !== undefined || envelope.providerShare !== undefined
    if (dst !== undefined && !hasScope && this.plainPeers.has(dst)) return envelope
    const wire = encodeScopedEnvelope(envelope, this.scopeSupport)
    if (dst !== undefined && wire === envelope && this.plainPeers.size < MAX_PLAIN_PEERS) this.plainPeers.add(dst)
    return wire
  }

  /** False when the frame waits for, or needs, a handshake with its receiver first. */
  sendEnvelope(envelope: DeviceLinkEnvelope, waitForAuth = true, known?: WireText): boolean {
    const { connection, options, challenges } = this.parts
    this.assertTransportAllowed()
    const { socket } = connection
    if (!socket) throw new DeviceLinkError('NOT_CONNECTED', 'no active connection')
    const auth = options.frameAuth?.()
    let text = auth ? undefined : known?.text
    if (text === undefined) {
      let wire = this.toWire(envelope)
      if (auth && envelope.dst !== undefined && ROUTED_KINDS.has(envelope.kind)) {
        const isReady = !auth.peerChallenge || auth.peerChallenge.state(envelope.dst) === 'ready'
        if (!isReady && !isRelayAuthHandshake(envelope)) {
          challenges.hold(envelope, wire, auth, waitForAuth)
          return false
        }
        const signature = auth.sign(wire)
        if (signature) wire = { ...wire, auth: signature }
      }
      text = JSON.stringify(wire)
    }
    const bytes = auth || !known ? byteLength(text) : known.bytes
    if (bytes > MAX_FRAME_BYTES)
      throw new DeviceLinkError('PAYLOAD_TOO_LARGE', `frame exceeds ${MAX_FRAME_BYTES} bytes`)
    this.assertWebSocketCapacity(bytes)
    this.assertTransportAllowed()
    try {
      socket.send(text)
    } catch {
      throw new DeviceLinkError('NOT_CONNECTED', 'socket write failed')
    }
    return true
  }

  /** Sends to a peer and remembers under which link. Returns the request id that the frame carries. */
  sendRoutedEnvelope(
    envelope: DeviceLinkEnvelope,
    linkGeneration?: number,
    requireWrite = false,
    known?: WireText,
  ): string | undefined {
    const { dst } = envelope
    if (dst === undefined) {
      this.sendEnvelope(envelope)
      return envelope.id
    }
    const { peers, requests, routes } = this.parts
    const id = envelope.id ?? createRequestId()
    const routed = envelope.id === undefined ? { ...envelope, id } : envelope
    const generation = linkGeneration ?? peers.find(dst)?.linkGeneration ?? 0
    routes.remember(id, dst, generation)
    try {
      const written = this.sendEnvelope(routed, !requireWrite, known)
      if (written) requests.find(id)?.noteFirstWrite()
      else if (requireWrite) throw new DeviceLinkError('BACKPRESSURE', 'awaiting relay authentication')
    } catch (error) {
      routes.rollBack(id, dst, generation)
      throw error
    }
    return id
  }

  /**
   * One attempt for a notice that nobody waits for: never held for a handshake, since by then it would be stale.
   * Whether it was written; what it throws is the caller's to swallow.
   */
  sendBestEffort(envelope: DeviceLinkEnvelope): boolean {
    return this.sendEnvelope(envelope, false)
  }
}
