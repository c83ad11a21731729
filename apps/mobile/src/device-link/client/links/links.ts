/*
 * Runs the life of a link in both directions: the phone opens one and waits for the acceptance, or
 * it answers an offer remembered from the peer. Both ways then store the peer's capabilities, plan
 * the resume, mark the receive side ready and commit, in that order, because the plan compares the
 * stream id stored first. The phone's own link and the peer's are tracked by separate flags on one
 * transport record, since both share its streams. Ending the peer's link therefore leaves the
 * streams up while the phone's own is open, whereas ending the phone's own takes everything down.
 */
import {
  createRequestId,
  type DeviceLinkEnvelope,
  type LinkAcceptPayload,
  type LinkHandshakeMembers,
} from 'tamber-shared/envelope'
import { isRecord } from 'tamber-shared/is-record'
import {
  DEVICE_LINK_CAPABILITY_RELIABLE_LINK_CONFIRM,
  DEVICE_LINK_CAPABILITY_RELIABLE_TRANSPORT,
  PROTOCOL_VERSION,
} from 'tamber-shared/protocol'
import { isProviderSharePeer } from '@/labels/computers/scoped-peers'
import { LruCache } from '@/lib/lru-cache'
import type { ClientParts } from '../client-parts'
import { DeviceLinkError } from '../device-link-error'
import { isSendReady, transportBaseSeq } from '../streams/peer-transport'
import { mergeCapabilities } from './link-capabilities'

/**
 * One offer is kept per peer. If more peers than this have offers waiting, some drop out, and
 * accepting such a peer falls back to an answer without reliable transport.
 */
const MAX_OFFERS = 64

export interface InboundLinkOffer extends LinkHandshakeMembers {
  requestId: string
}

/** Opens, accepts and closes the links over which one computer and the phone talk. */
export class Links {
  private readonly parts: ClientParts
  private readonly offers = new LruCache<string, InboundLinkOffer>({ maxEntries: MAX_OFFERS })

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  /**
   * Resolves with the peer's acceptance but does not apply it; completeOutbound does that.
   */
  async open(peer: string, payload: object, timeoutMs: number): Promise<LinkAcceptPayload> {
    const { capabilities, connection, peers, requests } = this.parts
    const record = peers.find(peer)
    // Cleared before the online check, so even an attempt that fails at once lifts the earlier
    // explicit close.
    if (record) record.outboundExplicitlyClosed = false
    if (!connection.isOnline) throw new DeviceLinkError('NOT_CONNECTED', 'not connected to relay')
    const id = createRequestId()
    // The attestation depends on the request id, so the id is created first and the completed
    // payload is attested last.
    const offer = this.attest(peer, id, capabilities.addLocalCapabilities(peer, payload))
    const envelope = { v: PROTOCOL_VERSION, kind: 'link-open' as const, id, dst: peer, payload: offer }
    const answer = await requests.send(envelope, 'link-accept', timeoutMs)
    return answer.payload as LinkAcceptPayload
  }

  /** The computer accepted the phone's link: both streams start, or go on where they stopped. */
  completeOutbound(peer: string, requestId: string, payload: LinkAcceptPayload): void {
    const { capabilities, confirmations, peers, receives } = this.parts
    const record = peers.getPeerTransport(peer)
    // Requests registered from here on carry the new number.
    record.linkGeneration++
    capabilities.setPeerCapabilities(peer, payload, 'outbound-accept')
    record.ownLinkOpen = true
    // Without reliable transport there is no stream to resume and nothing to confirm.
    if (!record.reliable) return
    const plan = confirmations.planReliableSendResume(record)
    receives.markReady(peer, record)
    confirmations.commitReliableSendResume(peer, record, plan)
    if (mergeCapabilities(payload.capabilities).includes(DEVICE_LINK_CAPABILITY_RELIABLE_LINK_CONFIRM))
      confirmations.sendReliableLinkConfirmation(peer, requestId, record)
  }

  /**
   * Answers a link-open. The reply goes out before the peer's capabilities are applied, and only
   * then are the streams resumed, either at once or after the peer's confirmation.
   */
  accept(peer: string, requestId: string, payload: object): void {
    const { capabilities, confirmations, diagnostics, notices, peers, receives, relay, routes, sends, shares } =
      this.parts
    const known = this.offers.peek(peer)
    // An offer from another request does not count. The answer then goes out without stream
    // members, and the record keeps what the peer said earlier.
    const offer = known?.requestId === requestId ? known : undefined
    const offered = mergeCapabilities(offer?.capabilities)
    const reliable = offered.includes(DEVICE_LINK_CAPABILITY_RELIABLE_TRANSPORT)
    const confirm = reliable && offered.includes(DEVICE_LINK_CAPABILITY_RELIABLE_LINK_CONFIRM)
    const record = peers.getPeerTransport(peer)
    // Runs before the answer below reads transportBaseSeq, so the announced base is the one after
    // the drop.
    if (reliable) sends.dropDiscardablePendingPrefix(peer, record, false, 'before link re-establishment replay')
    diagnostics.startRecovery(record, requestId)
    // Only stored once the send has returned. If sending throws, the old generation, the
    // remembered offer and the inbound flag all stay as they were.
    const generation = record.linkGeneration + 1
    const answer = this.attest(peer, requestId, payload) as LinkHandshakeMembers
    const accepted = !reliable
      ? answer
      : {
          ...answer,
          capabilities: mergeCapabilities(
            answer.capabilities,
            this.parts.options.transportCapabilities?.(),
            [DEVICE_LINK_CAPABILITY_RELIABLE_TRANSPORT],
            capabilities.directAnswer(peer, offered),
            confirm ? [DEVICE_LINK_CAPABILITY_RELIABLE_LINK_CONFIRM] : [],
          ),
          transportStreamId: record.streamId,
          transportBaseSeq: transportBaseSeq(record),
        }
    const envelope: DeviceLinkEnvelope = {
      v: PROTOCOL_VERSION,
      kind: 'link-accept',
      id: requestId,
      dst: peer,
      payload: accepted,
    }
    relay.sendRoutedEnvelope(envelope, generation)
    record.linkGeneration = generation
    notices.routeOnline(peer, generation)
    diagnostics.logRecoveryStage(peer, 'link-accept-sent')
    // With a confirmation due, the route stays open beyond this point.
    if (!confirm) routes.settle(peer, requestId)
    if (offer) {
      this.offers.delete(peer)
      capabilities.setPeerCapabilities(peer, offer)
      if (reliable) shares.issueProviderShareDirectLease(peer)
    }
    record.linkAcceptedInbound = true
    record.duplicateOpenRepair = null
    if (!reliable) return
    const plan = confirmations.planReliableSendResume(record)
    receives.markReady(peer, record)
    // With confirmation the queue is held until the peer is known to have the acceptance; a peer
    // that did not offer it gets the queue right away.
    if (confirm) confirmations.beginReliableLinkConfirmation(peer, record, requestId, plan)
    else confirmations.commitReliableSendResume(peer, record, plan)
  }

  /**
   * 'outbound' tears down the whole record, 'inbound' only the link that the peer had opened.
   * Local state ends first, so the link is closed here even if the notice to the peer fails or the
   * phone is offline.
   */
  close(peer: string, reason: string, direction: 'outbound' | 'inbound' = 'outbound'): void {
    const { connection, direct, log, relay } = this.parts
    if (direction === 'inbound') this.endInbound(peer)
    else this.endOutbound(peer, reason)
    direct.detachDirectPath(peer, 'link-closed')
    if (!connection.isOnline) return
    try {
      relay.sendBestEffort({ v: PROTOCOL_VERSION, kind: 'link-close', dst: peer, payload: { reason } })
    } catch (error) {
      log.debug(`link-close notification failed for ${peer.slice(0, 8)}`, error)
    }
  }

  /**
   * The peer closed a link: the one it had opened, if there is one, else the phone's. What waits to be sent stays for the
   * next link, since the peer may only have lost its place.
   */
  handlePeerClose(peer: string, reason: string): void {
    const { direct, log, peers } = this.parts
    const record = peers.find(peer)
    log.debug(`link closed by ${peer.slice(0, 8)} (${reason})`)
    // Must be read before endInbound, which clears the flag. With both links open, the first close
    // ends the peer's link and a second one the phone's own.
    const isOwnLink = record?.linkAcceptedInbound !== true
    this.endInbound(peer)
    direct.detachDirectPath(peer, 'link-closed')
    if (!record || !isOwnLink) return
    peers.markPeerLinkDown(peer, record)
    peers.stopRetries(record)
  }

  /** Whether the phone's own link to the peer carries traffic now. */
  isReady(peer: string): boolean {
    const record = this.parts.peers.find(peer)
    if (!record?.ownLinkOpen) return false
    // A plain link needs only its open flag; a reliable one must be ready in both directions, so
    // it does not count while a confirmation is awaited.
    return !record.reliable || (isSendReady(record) && record.receiveReady)
  }

  /**
   * Has to happen before accept, which matches the offer by its request id. A newer offer from the
   * same peer replaces the older one.
   */
  rememberInboundLinkOffer(peer: string, offer: InboundLinkOffer): void {
    this.offers.set(peer, offer)
  }

  forgetOffers(): void {
    this.offers.clear()
  }

  private endInbound(peer: string): void {
    const { confirmations, direct, exhaustion, peers, shares } = this.parts
    exhaustion.cancelNotice(peer)
    this.offers.delete(peer)
    if (isProviderSharePeer(peer)) {
      shares.endLease(peer)
      direct.detachDirectPath(peer, 'link-closed')
    }
    const record = peers.find(peer)
    if (!record) return
    // Restores the phase from before the acceptance, so that a stream the phone's own link carries
    // can go on sending.
    confirmations.cancelPendingLinkConfirmation(peer, record, true)
    const wasAccepted = record.linkAcceptedInbound
    record.linkAcceptedInbound = false
    // Without a link of the phone's own nothing is left that could carry the streams.
    if (wasAccepted && !record.ownLinkOpen) {
      peers.markPeerLinkDown(peer, record)
      peers.stopRetries(record)
    }
  }

  /**
   * Unlike a close by the peer, this keeps nothing for the next link: received state, the remote
   * stream id and the reliable queue are all given up.
   */
  private endOutbound(peer: string, reason: string): void {
    const { challenges, exhaustion, peers, receives, requests, sends } = this.parts
    const text = `control link closed locally (${reason})`
    exhaustion.cancelNotice(peer)
    this.offers.delete(peer)
    challenges.cancelRelayQueuedControl(peer)
    // Placed before the record lookup, so waiting opens fail even for a peer without a transport
    // record.
    requests.failLinkOpen(peer, new DeviceLinkError('LINK_NOT_OPEN', text))
    const record = peers.find(peer)
    if (!record) return
    peers.markPeerLinkDown(peer, record)
    record.explicitlyClosed = true
    record.outboundExplicitlyClosed = true
    record.unlinkedLegacyResponseIds.clear()
    record.linkAcceptedInbound = false
    receives.discard(record)
    record.reliable = false
    record.remoteStreamId = null
    record.remoteBaseSeq = 1
    sends.abandonReliablePending(peer, text)
  }

  private attest(peer: string, requestId: string, payload: unknown): object {
    const attestation = this.parts.options.transportAttestation?.(peer, requestId)
    // Without an attestation the payload goes out as it is, with no empty member added.
    if (attestation === undefined || attestation === null || !isRecord(payload)) return payload as object
    return { ...payload, transportAttestation: attestation }
  }
}
