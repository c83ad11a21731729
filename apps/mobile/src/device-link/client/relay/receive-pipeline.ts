/*
 * Takes each text from the relay through parsing, signature, routing scope and validation, and
 * then hands it to one receiver. Challenges come first, then acknowledgements and numbered frames,
 * then the legacy queue for business frames and the dispatcher for the rest. The order matters:
 * the signature is checked on the envelope as it arrived, and only a valid frame counts as a sign
 * of life for heartbeat and probe.
 */
import {
  type DeviceLinkEnvelope,
  isKnownInboundEnvelope,
  isLegacyBusinessFrame,
  isReliableKind,
  isValidInboundEnvelope,
  ROUTED_KINDS,
} from 'tamber-shared/envelope'
import { PROTOCOL_VERSION } from 'tamber-shared/protocol'
import { parseTransportAck, parseTransportPayload } from 'tamber-shared/reliable-frames'
import { isScopedPeer } from '@/labels/computers/scoped-peers'
import type { ClientParts } from '../client-parts'
import type { FrameAuth } from '../client-types'
import { decodeScopedEnvelope } from './scoped-envelopes'

/** The one way in for what the relay socket brings: checked here, then handed to whoever it is for. */
export class ReceivePipeline {
  private readonly parts: ClientParts

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  handleMessage(text: string): void {
    const { challenges, dispatch, legacy, log, options, relay } = this.parts
    // Only an explicit false stops the frame; a missing option or an undefined result lets it
    // pass.
    if (options.transportAllowed?.() === false) return
    const received = this.parse(text)
    if (!received) return
    const isRouted = ROUTED_KINDS.has(received.kind)
    // Kinds that are not routed, and connections without frameAuth, go on without a signature
    // check.
    const auth = isRouted ? options.frameAuth?.() : null
    // This must come before the scopes are decoded, because verify needs the envelope in the form
    // in which it was received.
    if (auth && !this.isAuthentic(received, auth)) return
    const envelope = decodeScopedEnvelope(received, relay.scopeSupport)
    if (!envelope) {
      log.warn('dropping invalid device-link routing scope')
      return
    }
    const { kind, src } = envelope
    if (options.scopedPeersOnly && isRouted && !(src && isScopedPeer(src))) {
      // Only a link-open gets an answer, so its sender learns of the refusal; other frames from
      // such peers are dropped silently.
      if (kind === 'link-open' && src) this.refuseLink(src)
      return
    }
    // An invalid invoke or link-close goes on without counting as activity: the dispatcher refuses
    // the first and still closes the link for the second.
    if (isValidInboundEnvelope(envelope)) this.noteActivity(isRouted && src !== undefined)
    else if (kind !== 'invoke' && kind !== 'link-close') {
      log.warn(`dropping invalid device-link frame kind=${kind}`)
      return
    }
    if (auth && src && challenges.receive(src, envelope, auth)) return
    // A frame of a reliable kind that carries neither an acknowledgement nor a numbered payload
    // falls through to the handling below. One that does carry either but names no sender is
    // dropped.
    if (isReliableKind(kind)) {
      const ack = parseTransportAck(envelope)
      if (ack) {
        if (src) this.parts.acks.handleTransportAck(src, ack)
        return
      }
      const frame = parseTransportPayload(envelope.payload)
      if (frame) {
        if (src) this.parts.receives.take(src, envelope, frame, 'relay')
        return
      }
    }
    if (kind === 'invoke-result') this.parts.requests.noteAnswerSize(envelope, text.length)
    if (isLegacyBusinessFrame(kind)) legacy.enqueueLegacyEnvelope(envelope, text)
    else dispatch.deliverControl(envelope)
  }

  private parse(text: string): DeviceLinkEnvelope | null {
    let value: unknown
    try {
      value = JSON.parse(text)
    } catch {
      this.parts.log.warn('dropping unparseable frame')
      return null
    }
    if (isKnownInboundEnvelope(value)) return value
    this.parts.log.warn('dropping invalid device-link frame')
    return null
  }

  /**
   * On a relay that is not ours every word from a device must be signed. One without a sender cannot be, whatever the
   * relay says it is.
   */
  private isAuthentic(envelope: DeviceLinkEnvelope, auth: FrameAuth): boolean {
    const { kind, src } = envelope
    if (typeof src === 'string' && auth.verify(envelope)) return true
    const peer = typeof src === 'string' ? src : ''
    this.parts.challenges.noteRejectedSignature(peer, kind)
    // A challenge is started only for a peer id of 1 to 256 characters that is not ready yet. The
    // frame that led to it stays rejected either way.
    if (peer.length >= 1 && peer.length <= 256 && auth.peerChallenge && auth.peerChallenge.state(peer) !== 'ready')
      this.parts.challenges.start(peer, auth)
    return false
  }

  private noteActivity(isFromPeer: boolean): void {
    this.parts.heartbeat.noteInbound(isFromPeer)
    this.parts.probe.noteInbound()
  }

  private refuseLink(peer: string): void {
    try {
      const payload = { reason: 'toggle-off' }
      // The refusal is sent once; if that fails it is only logged, and handling of the socket's
      // messages goes on.
      this.parts.relay.sendBestEffort({ v: PROTOCOL_VERSION, kind: 'link-close', dst: peer, payload })
    } catch (error) {
      this.parts.log.debug('link-close for a same-account peer failed', error)
    }
  }
}
