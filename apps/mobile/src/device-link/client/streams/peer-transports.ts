import { isProviderSharePeer } from '@/labels/computers/scoped-peers'
import type { ClientParts } from '../client-parts'
import { createPeerTransport, isSendReady, type PeerTransport } from './peer-transport'

const MAX_UNLINKED_RESPONSES = 128

/** The transport records of all peers, and what is common to taking a peer's link down. */
export class PeerTransports {
  private readonly parts: ClientParts
  readonly peerTransport = new Map<string, PeerTransport>()

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  find(peer: string): PeerTransport | undefined {
    return this.peerTransport.get(peer)
  }

  getPeerTransport(peer: string): PeerTransport {
    const known = this.peerTransport.get(peer)
    if (known) return known
    const record = createPeerTransport(this.parts.connection.epoch)
    this.peerTransport.set(peer, record)
    return record
  }

  /** Peers that may send now, in a stable order: they share what a crowded connection allows. */
  readyPeers(): string[] {
    const ready: string[] = []
    for (const [peer, record] of this.peerTransport)
      if (isSendReady(record) && record.pending.size > 0) ready.push(peer)
    return ready
  }

  /** A request that came without a link may still be answered after the phone closed its own. */
  rememberUnlinkedLegacyResponse(record: PeerTransport, requestId: string): void {
    const ids = record.unlinkedLegacyResponseIds
    ids.delete(requestId)
    ids.add(requestId)
    if (ids.size > MAX_UNLINKED_RESPONSES) ids.delete(ids.values().next().value as string)
  }

  /** Nothing is sent to the peer or delivered from it until a link stands again; what waits keeps waiting. */
  markPeerLinkDown(peer: string, record: PeerTransport): void {
    const { clock, direct } = this.parts
    direct.endForLinkDown(peer)
    record.duplicateOpenRepair = null
    record.confirmedGapRepair = null
    clock.clearTimeout(record.pendingLinkConfirmation?.timer)
    clock.clearTimeout(record.outboundLinkConfirmationAck?.timer)
    record.pendingLinkConfirmation = null
    record.outboundLinkConfirmationAck = null
    record.sendPhase = 'down'
    record.ownLinkOpen = false
    record.receiveReady = false
    record.directBufferWait = undefined
    record.lastInboundPath = 'relay'
  }

  resetForReconnect(mayKeepDirectPaths: boolean): void {
    for (const [peer, record] of this.peerTransport) {
      const mayKeep = mayKeepDirectPaths || isProviderSharePeer(peer)
      if (mayKeep && this.parts.direct.retainDirectPathOnSignalingLoss(peer)) continue
      this.markPeerLinkDown(peer, record)
      record.recoveryNeedsAck = true
      record.recoveryFramesSent = 0
      this.stopRetries(record)
    }
  }

  stopRetries(record: PeerTransport): void {
    record.retryTimer?.()
    record.retryTimer = null
  }

  /** The client stopped: every timer ends and every record goes. */
  clearPeerTransport(): void {
    const { clock, direct, exhaustion, notices, routes } = this.parts
    direct.clear()
    for (const record of this.peerTransport.values()) {
      this.stopRetries(record)
      clock.clearTimeout(record.pendingLinkConfirmation?.timer)
      clock.clearTimeout(record.outboundLinkConfirmationAck?.timer)
    }
    this.peerTransport.clear()
    routes.clear()
    notices.clear()
    exhaustion.clearNotices()
  }
}
