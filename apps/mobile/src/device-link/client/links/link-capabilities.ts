/*
 * Decides what the phone says about its streams and direct paths when a link opens, and turns what
 * the peer says into settings on that peer's transport record. Outgoing link-opens are completed
 * here before they are sent, and acceptances take their direct-path part from here. The peer's
 * members then come in through one method, which compares them with the record's earlier values
 * before it overwrites them. The order of steps there matters, since later steps act on the new
 * stream id and others need the old one.
 */
import {
  DIRECT_LINK_CAPABILITY,
  type LinkHandshakeMembers,
  PROVIDER_SHARE_DIRECT_CAPABILITY,
} from 'tamber-shared/envelope'
import { isRecord } from 'tamber-shared/is-record'
import {
  DEVICE_LINK_CAPABILITY_GITHUB_READ_V1,
  DEVICE_LINK_CAPABILITY_RELIABLE_LINK_CONFIRM,
  DEVICE_LINK_CAPABILITY_RELIABLE_TRANSPORT,
  DEVICE_LINK_CAPABILITY_TRANSPORT_TIMEOUT_CLOSE,
} from 'tamber-shared/protocol'
import { isProviderSharePeer, isScopedPeer } from '@/labels/computers/scoped-peers'
import type { ClientParts } from '../client-parts'
import { transportBaseSeq } from '../streams/peer-transport'

/**
 * Missing or non-array lists count as empty, and the first occurrence keeps its place: ['a', 'b'],
 * undefined and ['b', 'c'] give ['a', 'b', 'c'].
 */
export const mergeCapabilities = (...lists: (readonly string[] | undefined)[]): string[] => [
  ...new Set(lists.flatMap((list) => (Array.isArray(list) ? list : []))),
]

/** What both ends of a link say about their streams when it opens, and what follows from it. */
export class LinkCapabilities {
  private readonly parts: ClientParts

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  /** Completes the payload of a link-open; anything else passes unchanged. */
  addLocalCapabilities(peer: string, payload: unknown): unknown {
    if (!isRecord(payload) || !('controllerName' in payload || 'protocolVersion' in payload)) return payload
    const record = this.parts.peers.getPeerTransport(peer)
    const own = payload as LinkHandshakeMembers
    // A stream id that the payload already carries is kept, while the base number is taken from
    // the record in either case.
    return {
      ...payload,
      capabilities: mergeCapabilities(
        own.capabilities,
        this.parts.options.transportCapabilities?.(),
        [
          DEVICE_LINK_CAPABILITY_RELIABLE_LINK_CONFIRM,
          DEVICE_LINK_CAPABILITY_RELIABLE_TRANSPORT,
          DEVICE_LINK_CAPABILITY_TRANSPORT_TIMEOUT_CLOSE,
        ],
        this.directOffer(peer),
      ),
      transportStreamId: typeof own.transportStreamId === 'string' ? own.transportStreamId : record.streamId,
      transportBaseSeq: transportBaseSeq(record),
    }
  }

  /** What the phone announces about direct paths when it answers the peer's offer. */
  directAnswer(peer: string, offered: readonly string[]): string[] {
    const isShare = isProviderSharePeer(peer)
    if (!isShare) return this.directOffer(peer)
    // A share peer hears about direct paths only if it offered the share capability itself; other
    // peers get the phone's offer whatever they sent.
    return offered.includes(PROVIDER_SHARE_DIRECT_CAPABILITY) ? this.directOffer(peer) : []
  }

  /** Applies what the peer said in its link-open or in its acceptance of the phone's. */
  setPeerCapabilities(
    peer: string,
    members: LinkHandshakeMembers,
    origin: 'inbound-open' | 'outbound-accept' = 'inbound-open',
  ): void {
    const { direct, negotiation, peers, receives, requests, sends } = this.parts
    const record = peers.getPeerTransport(peer)
    const capabilities = mergeCapabilities(members.capabilities)
    direct.endGrace(peer)
    // Read only from an acceptance; a link-open from the peer leaves the earlier value standing.
    // The timeout-close flag below works the other way round.
    if (origin === 'outbound-accept')
      record.supportsGithubRead = capabilities.includes(DEVICE_LINK_CAPABILITY_GITHUB_READ_V1)
    direct.updateSupport(peer, capabilities)
    const reliable = capabilities.includes(DEVICE_LINK_CAPABILITY_RELIABLE_TRANSPORT)
    if (origin === 'inbound-open')
      record.supportsTransportTimeoutClose = capabilities.includes(DEVICE_LINK_CAPABILITY_TRANSPORT_TIMEOUT_CLOSE)

    const { transportStreamId, transportBaseSeq: base } = members
    const streamId = reliable && typeof transportStreamId === 'string' && transportStreamId ? transportStreamId : null
    // Anything but a safe integer above zero falls back to 1: 7 stays 7, while 0, 2.5 or '7'
    // become 1.
    const baseSeq = reliable && Number.isSafeInteger(base) && (base as number) > 0 ? (base as number) : 1
    // Needs the old remoteStreamId, so it is worked out before the record changes. A first
    // contact, from null to an id, is not another run.
    const isAnotherRun = streamId !== null && record.remoteStreamId !== null && streamId !== record.remoteStreamId
    // With the same id the received state survives a reconnect. A change to or from null resets it
    // too.
    if (streamId !== record.remoteStreamId) {
      direct.detachDirectPath(peer, 'link-closed')
      negotiation.forget(peer)
      receives.discard(record)
      record.duplicateOpenRepair = null
      record.confirmedGapRepair = null
    }
    // Compares with the earlier setting, so it must run before record.reliable is overwritten.
    if (record.reliable && !reliable) sends.abandonReliablePending(peer, 'peer no longer supports reliable transport')
    // Receiving stays shut until Links calls markReady after this method.
    if (reliable) record.receiveReady = false
    else peers.markPeerLinkDown(peer, record)
    record.reliable = reliable
    record.explicitlyClosed = false
    record.remoteStreamId = streamId
    record.remoteBaseSeq = baseSeq
    if (streamId !== null) receives.getReceiveStream(record, streamId, baseSeq)
    // Comes last because it may send reads again at once, and these must meet the record of the
    // new run.
    if (isAnotherRun) requests.endForgotten(peer)
  }

  private directOffer(peer: string): string[] {
    if (!this.parts.direct.isEnabled) return []
    if (isProviderSharePeer(peer)) return [DIRECT_LINK_CAPABILITY, PROVIDER_SHARE_DIRECT_CAPABILITY]
    return isScopedPeer(peer) ? [] : [DIRECT_LINK_CAPABILITY]
  }
}
