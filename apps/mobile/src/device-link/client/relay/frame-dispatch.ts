/*
 * Sorts envelopes by kind. Invokes, pushes and link frames from other devices go to the frame
 * listeners, after the client has recorded what it needs from them; answers and relay frames
 * change the client's state directly. No state is kept here: requests, routes, links and peers
 * belong to the other parts. Errors on the control path are logged and stop here, while those on
 * the other paths reach whoever called deliver.
 */
import { decodeModelSpeedPayload } from 'tamber-shared/answers/model-speed'
import {
  type DeviceLinkEnvelope,
  DIRECT_LINK_SIGNAL,
  type HelloAckPayload,
  isValidInboundEnvelope,
  type LinkAcceptPayload,
  type LinkClosePayload,
  type LinkOpenPayload,
  type PresenceChangedPayload,
  type PushPayload,
  type RelayErrorPayload,
} from 'tamber-shared/envelope'
import { isRecord } from 'tamber-shared/is-record'
import { isScopedPeer } from '@/labels/computers/scoped-peers'
import type { ClientParts } from '../client-parts'
import { DeviceLinkError } from '../device-link-error'

/** Brings each checked frame to the one who waits for it. The answer is whether it counts as delivered. */
export class FrameDispatch {
  private readonly parts: ClientParts

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  /**
   * For an emitted frame the answer comes from emitFrame and may be a promise; a frame dealt with
   * here gives true. Callers have to handle both forms, and an exception as well.
   */
  deliver(envelope: DeviceLinkEnvelope): boolean | Promise<boolean> {
    switch (envelope.kind) {
      case 'invoke':
      case 'push':
        return this.deliverBusiness(envelope)
      case 'link-open':
        // The offer is recorded before the listeners hear of it, so one that reacts at once
        // already finds it.
        this.noteLinkOpen(envelope)
        return this.emit(envelope)
      case 'link-close':
        return this.deliverLinkClose(envelope)
      default:
        this.deliverControl(envelope)
        // This holds even when the handling failed, since deliverControl has swallowed the error
        // by then.
        return true
    }
  }

  /** Answers and the relay's own words: they change the client's state at once. */
  deliverControl(envelope: DeviceLinkEnvelope): void {
    try {
      this.control(envelope)
    } catch (error) {
      this.parts.log.error('device-link control frame failed', error)
    }
  }

  private control(envelope: DeviceLinkEnvelope): void {
    const { connection, direct, events, heartbeat } = this.parts
    switch (envelope.kind) {
      case 'hello-ack':
        connection.handleHelloAck(envelope.payload as HelloAckPayload)
        return
      case 'pong':
        heartbeat.notePong()
        return
      case 'presence-changed': {
        const presence = envelope.payload as PresenceChangedPayload
        // The direct path learns of the change before the event goes out, so presence listeners
        // meet the new state and not the old one.
        if (presence.online) direct.endGrace(presence.deviceId)
        else direct.notePeerOffline(presence.deviceId)
        events.presence.emit(presence)
        return
      }
      case 'relay-error':
        this.relayError(envelope)
        return
      case 'invoke-result':
      case 'link-accept':
        this.answer(envelope)
        return
      default:
        // What only a client says to a relay means nothing here.
        return
    }
  }

  private answer(envelope: DeviceLinkEnvelope): void {
    const { links, requests, routes, shares } = this.parts
    const { src, dst, kind } = envelope
    const request = requests.answered(envelope)
    // An answer that matches no request, or names no sender, ends here: no route is settled and no
    // link completed.
    if (!request || src === undefined) return
    routes.settle(src, request.id)
    if (kind === 'link-accept') {
      shares.noteLocalAddress(src, dst)
      links.completeOutbound(src, request.id, envelope.payload as LinkAcceptPayload)
    }
    // This comes last: whoever awaits a link-accept continues only after the link has been
    // completed with its payload.
    request.resolve(envelope)
  }

  private relayError(envelope: DeviceLinkEnvelope): void {
    const { direct, peers, requests, routes, sends } = this.parts
    const { code, message, dst } = envelope.payload as RelayErrorPayload
    const { id } = envelope
    const request = id === undefined ? undefined : requests.find(id)
    // The generation is taken before settle touches the route of the same request. The destination
    // of the request itself goes before the one that the relay names.
    const generation = id === undefined ? undefined : routes.consume(id, request?.dst ?? dst)
    if (request) {
      routes.settle(request.dst, request.id)
      sends.dropReliablePendingForRequest(request.dst, request.id)
      request.reject(new DeviceLinkError(code, message))
    }
    // An error that matches no request can still name a peer. With neither, there is nothing more
    // to update.
    const peer = request?.dst ?? dst
    if (peer === undefined) return
    // The relay will never pass this one on: it must not hold up those behind it.
    if (!request && id !== undefined && code === 'PAYLOAD_TOO_LARGE') sends.dropReliablePendingForRequest(peer, id)
    // A refusal of a frame that an earlier link sent says nothing about the link that stands now.
    const isCurrent = generation !== undefined && generation === peers.find(peer)?.linkGeneration
    // Suppose the refused frame went out under link generation 3 and the peer is now at 4:
    // DEVICE_OFFLINE then leaves the direct path alone. The same holds when no generation was
    // found for the id.
    if (code === 'DEVICE_OFFLINE' && isCurrent) direct.notePeerOffline(peer)
  }

  private noteLinkOpen(envelope: DeviceLinkEnvelope): void {
    const { src, dst, id, payload } = envelope
    // Without a sender and an id there is no offer to remember, yet deliver still emits the frame.
    if (!src || !id) return
    const { capabilities, transportStreamId, transportBaseSeq } = payload as LinkOpenPayload
    this.parts.shares.noteLocalAddress(src, dst)
    this.parts.links.rememberInboundLinkOffer(src, { requestId: id, capabilities, transportStreamId, transportBaseSeq })
  }

  private deliverLinkClose(envelope: DeviceLinkEnvelope): boolean | Promise<boolean> {
    const { src, payload } = envelope
    // The receive pipeline also lets a link-close through that failed validation, so the payload
    // can have any shape here. A missing or non-text reason becomes 'closed', and the link is
    // closed all the same.
    const reason = isRecord(payload) ? (payload as Partial<LinkClosePayload>).reason : undefined
    if (src) this.parts.links.handlePeerClose(src, typeof reason === 'string' ? reason : 'closed')
    return this.emit(envelope)
  }

  private deliverBusiness(envelope: DeviceLinkEnvelope): boolean | Promise<boolean> {
    const { bodies, inboundChannels, negotiation, peers, transfers } = this.parts
    const { src, id, kind, payload } = envelope
    // Signals for the direct link share the push kind but are the client's own business. They go
    // to the negotiation and are not emitted to listeners, with or without a sender.
    if (kind === 'push' && isRecord(payload) && payload.channel === DIRECT_LINK_SIGNAL) {
      if (src) negotiation.receiveSignal(src, payload.payload)
      return true
    }
    if (!src) return this.emit(envelope)
    if (kind === 'invoke') {
      // Invalid invokes are let through as far as this point so that the sender gets an
      // INVALID_REQUEST answer instead of waiting for nothing.
      if (!isValidInboundEnvelope(envelope)) return this.refuseInvoke(src, id)
      inboundChannels.rememberInboundInvokeChannel(envelope)
      if (!isScopedPeer(src)) transfers.noteOffer(envelope)
      const record = peers.find(src)
      // This has to happen before the emit, because a listener may answer the invoke while it is
      // still being delivered.
      if (id && record && !record.receiveReady) peers.rememberUnlinkedLegacyResponse(record, id)
      return this.emit(envelope)
    }
    const push = payload as PushPayload
    bodies.receive(src, push.channel, push.payload)
    const decoded = decodeModelSpeedPayload(push.channel, push.payload)
    // The decoder handing back the same object means that nothing was changed, and the envelope
    // goes on as it is. Otherwise listeners get a copy with the decoded payload, while the
    // received envelope keeps the raw one that bodies was given.
    return this.emit(decoded === push.payload ? envelope : { ...envelope, payload: { ...push, payload: decoded } })
  }

  private refuseInvoke(src: string, id: string | undefined): boolean {
    const error = { code: 'INVALID_REQUEST', message: '[INVALID_REQUEST] invalid invoke' }
    // A result needs the id of its invoke. Without one the frame is dropped in silence, but it
    // still counts as delivered.
    if (id) this.parts.invokes.sendResult(src, id, { ok: false, error })
    return true
  }

  private emit(envelope: DeviceLinkEnvelope): boolean | Promise<boolean> {
    if (envelope.src) this.parts.negotiation.noteActivity(envelope.src)
    return this.parts.events.emitFrame(envelope)
  }
}
