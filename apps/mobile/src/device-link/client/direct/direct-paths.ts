/*
 * Keeps at most one direct channel per peer and decides when frames may take it and what goes out
 * again when the road changes. attachDirectPath and detachDirectPath mark the affected
 * unacknowledged entries unsent and let a microtask retry them. When the relay is lost,
 * retainDirectPathOnSignalingLoss may start a grace, during which the channel alone keeps the link
 * up. endGrace lifts that grace, while its expiry closes the path and, if nothing else reaches the
 * peer, takes the link down.
 */
import type { DirectPath, DirectPathHandle } from 'tamber-shared/direct-link/types'
import { DIRECT_LINK_CAPABILITY, PROVIDER_SHARE_DIRECT_CAPABILITY } from 'tamber-shared/envelope'
import { isProviderSharePeer, isScopedPeer } from '@/labels/computers/scoped-peers'
import type { ClientParts } from '../client-parts'
import { DeviceLinkError } from '../device-link-error'
import { diagnosticRef } from '../diagnostics/stall-diagnostics'
import { isSendReady, markUnsent, type PeerTransport, type ReliablePendingEntry } from '../streams/peer-transport'
import { type DeviceDeadline, isAhead, startDeadline } from './device-deadline'
import { DIRECT_PATH_SIGNALING_GRACE_MS } from './direct-limits'

/**
 * The flag remembers that the relay reported the peer gone, so the path can be the only way even
 * while the relay connection is online.
 */
type Grace = DeviceDeadline & { peerOffline: boolean }
/**
 * Reasons that count as a failure of the path: they go to the stall log and are logged as a
 * warning.
 */
const FAILURES = ['ack-timeout', 'buffer-timeout', 'send-failed']
/**
 * Reasons after which the negotiator forgets the peer, whether or not a channel was open.
 */
const ENDS_NEGOTIATION = ['link-closed', 'peer-offline', 'stopped']

/**
 * A second road to a peer, past the relay, for the same numbered streams: whatever was not acknowledged on one of them
 * goes out again on the other.
 */
export class DirectPaths {
  private readonly parts: ClientParts
  private readonly paths = new Map<string, DirectPath>()
  private readonly supported = new Set<string>()
  private readonly graces = new Map<string, Grace>()

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  get isEnabled(): boolean {
    return this.parts.negotiation.exists && this.parts.options.directRuntimeEnabled?.() !== false
  }
  isSupported(peer: string): boolean {
    return this.supported.has(peer)
  }
  channelOf(peer: string): DirectPath | undefined {
    return this.paths.get(peer)
  }

  /** The channel that frames to the peer may take now. */
  usableChannel(peer: string): DirectPath | undefined {
    const channel = this.paths.get(peer)
    if (!channel || !this.isEligible(peer) || !isSendReady(this.parts.peers.find(peer))) return undefined
    // With the relay down, an open channel is not enough: a running grace or, for a provider
    // share, a lease must cover it.
    return this.parts.connection.isOnline || this.hasRetainedDirectPathReadOnly(peer) ? channel : undefined
  }

  /** Whether the peer can be reached although the relay connection is down. Changes nothing. */
  hasRetainedDirectPathReadOnly(peer: string): boolean {
    const { clock, connection, peers, shares } = this.parts
    if (connection.isStopped || !this.paths.has(peer) || !isLinkUp(peers.find(peer))) return false
    return isProviderSharePeer(peer) ? shares.hasLeaseReadOnly(peer) : isAhead(this.graces.get(peer), clock)
  }

  attachDirectPath(peer: string, channel: DirectPath): DirectPathHandle {
    // Compares the channel itself, not just the peer. If B has replaced A, a late close or frame
    // from A does nothing and cannot take down B.
    const isActive = () => this.paths.get(peer) === channel
    const handle: DirectPathHandle = {
      isActive,
      receive: (text) => {
        if (isActive()) this.parts.directFrames.handleDirectFrame(peer, text)
      },
      drained: () => {
        if (isActive()) this.parts.retries.retryPending(peer, { onlyUnsent: true })
      },
      closed: () => {
        if (isActive()) this.detachDirectPath(peer, 'channel-closed')
      },
    }
    if (!this.isEligible(peer)) {
      channel.close('not-eligible')
      return handle
    }
    // Must come before the new channel is stored, because detaching closes whatever the map holds
    // for this peer.
    this.detachDirectPath(peer, 'replaced')
    this.paths.set(peer, channel)
    const moved = this.moveRelayPendingToDirect(peer)
    const resent = moved > 0 ? ` resendViaDirect=${moved}` : ''
    this.parts.log.info(`device-link direct path attached dst=${peer.slice(0, 8)}${resent}`)
    this.parts.events.path.emit({ deviceId: peer, path: 'direct' })
    return handle
  }

  detachDirectPath(peer: string, reason: string): void {
    const { clock, connection, diagnostics, events, log, negotiation, notices, peers, scheduler, stalls } = this.parts
    // Stands before the early return, so a negotiation that has not yet produced a channel ends
    // too.
    if (ENDS_NEGOTIATION.includes(reason)) negotiation.forget(peer)
    const channel = this.paths.get(peer)
    if (!channel) return
    const isFailure = FAILURES.includes(reason)
    // Taken while the path is still in the map and its entries are not yet marked unsent, so the
    // record shows the channel as it failed.
    if (isFailure)
      stalls.record('path', { dst: diagnosticRef(peer), reason, transport: diagnostics.transportDiagnostic(peer) })
    // Removed before close is called: if closing reports back through the handle, that handle is
    // no longer active and the detach does not run twice.
    this.paths.delete(peer)
    const grace = this.graces.get(peer)
    // Worked out before the grace is deleted. With the relay online and the peer reported offline
    // this is true; without a grace it is false, and the link stays up on the relay.
    const wasOnlyWay = grace !== undefined && (!connection.isOnline || grace.peerOffline)
    clock.clearTimeout(grace?.timer)
    this.graces.delete(peer)
    channel.close(reason)

    const record = peers.find(peer)
    let moved = 0
    if (record) {
      record.directBufferWait = undefined
      record.lastInboundPath = 'relay'
      // Entries that went out by the relay are left alone. The moved ones ask for a new
      // acknowledgement and start the count of recovery frames again from 0.
      moved = this.unsend(record, (entry) => entry.path === 'direct')
      if (moved > 0) {
        record.recoveryNeedsAck = true
        record.recoveryFramesSent = 0
      }
    }
    const line = `device-link direct path closed dst=${peer.slice(0, 8)} reason=${reason} resendViaRelay=${moved}`
    if (isFailure) log.warn(line)
    else log.info(line)
    events.path.emit({ deviceId: peer, path: 'relay', reason, ...(moved > 0 ? { resent: moved } : {}) })
    // Nothing reaches the peer any more: waiting work is cancelled with an error, the link is
    // marked down, and the notice carries the link generation, or 0 without a record.
    if (wasOnlyWay) {
      scheduler.cancel(peer, new DeviceLinkError('NOT_CONNECTED', 'direct path lost during signaling outage'))
      if (record) peers.markPeerLinkDown(peer, record)
      notices.notifyPeerRouteOffline(peer, record?.linkGeneration ?? 0)
    }
    if (moved > 0) this.resendSoon(peer)
  }

  /** Works out anew, for each link, whether the peer may have a direct path. */
  updateSupport(peer: string, capabilities: readonly string[]): void {
    // One's own computers need one capability, a provider share needs two, and other scoped peers
    // get no direct path whatever they announce.
    const isAllowed = !isScopedPeer(peer) || isProviderSharePeer(peer)
    const needed = isProviderSharePeer(peer)
      ? [DIRECT_LINK_CAPABILITY, PROVIDER_SHARE_DIRECT_CAPABILITY]
      : [DIRECT_LINK_CAPABILITY]
    if (this.isEnabled && isAllowed && needed.every((name) => capabilities.includes(name))) {
      this.supported.add(peer)
      return
    }
    // Support can be withdrawn by a later link, so the negotiation, the lease and an open path end
    // with it.
    this.supported.delete(peer)
    this.parts.negotiation.forget(peer)
    this.parts.shares.endLease(peer)
    this.detachDirectPath(peer, 'not-eligible')
  }

  /** The relay can no longer carry signals: whether the peer keeps its path for a while. */
  retainDirectPathOnSignalingLoss(peer: string, peerOffline = false): boolean {
    const { clock, options } = this.parts
    // A running grace is not prolonged by a second loss. It can merely learn that the peer is
    // offline, and that mark is not taken back here.
    if (this.hasRetainedDirectPathReadOnly(peer)) {
      const grace = this.graces.get(peer)
      if (grace && peerOffline) grace.peerOffline = true
      return true
    }
    // A grace is for one's own computers. A provider share is kept by its lease, which the check
    // above has already asked.
    if (!options.retainDirectPathsOnRelayLoss || isScopedPeer(peer)) return false
    if (!this.usableChannelDuringLoss(peer)) return false
    const deadline = startDeadline(clock, DIRECT_PATH_SIGNALING_GRACE_MS, () => this.expireSameAccountDirectGrace(peer))
    this.graces.set(peer, { ...deadline, peerOffline })
    return true
  }

  /** Ends a grace whose time is up, even when its timer has not fired: the device may have slept. */
  hasExpiredGrace(peer: string): boolean {
    const grace = this.graces.get(peer)
    if (!grace || isAhead(grace, this.parts.clock)) return false
    this.expireSameAccountDirectGrace(peer)
    return true
  }

  expireSameAccountDirectGrace(peer: string): void {
    const { clock, connection, notices, peers, scheduler } = this.parts
    const grace = this.graces.get(peer)
    if (!grace) return
    // Detaching clears the timer, deletes the grace and sends the notices itself, so the steps
    // below are for a grace whose path is already gone.
    if (this.paths.has(peer)) {
      this.detachDirectPath(peer, 'link-closed')
      return
    }
    clock.clearTimeout(grace.timer)
    this.graces.delete(peer)
    // The relay still reaches the peer, so the end of the grace costs nothing and nobody is told.
    if (connection.isOnline && !grace.peerOffline) return
    scheduler.cancel(peer, new DeviceLinkError('NOT_CONNECTED', 'direct signaling grace expired'))
    const record = peers.find(peer)
    if (record) peers.markPeerLinkDown(peer, record)
    notices.notifyPeerRouteOffline(peer, record?.linkGeneration ?? 0)
  }

  /** The relay reaches the peer again, or a new link stands: the path needs no grace any more, and stays. */
  endGrace(peer: string): void {
    this.parts.clock.clearTimeout(this.graces.get(peer)?.timer)
    this.graces.delete(peer)
  }

  endForLinkDown(peer: string): void {
    // Acts when there is a grace; the detach after it closes a path that had none.
    this.expireSameAccountDirectGrace(peer)
    this.detachDirectPath(peer, 'link-closed')
    this.parts.shares.forget(peer)
  }

  /** The relay says that the peer is gone: its link ends, unless a direct path still reaches it. */
  notePeerOffline(peer: string): void {
    const { notices, peers } = this.parts
    // A path that is kept leaves the link up, and the peer is not reported as offline.
    if (this.retainDirectPathOnSignalingLoss(peer, true)) return
    this.detachDirectPath(peer, 'peer-offline')
    const record = peers.find(peer)
    if (!record) return
    // A link that is already down is not marked down again, but the offline notice below goes out
    // either way.
    if (record.sendPhase !== 'down' || record.ownLinkOpen) {
      peers.markPeerLinkDown(peer, record)
      record.recoveryNeedsAck = true
      record.recoveryFramesSent = 0
      peers.stopRetries(record)
    }
    notices.notifyPeerRouteOffline(peer, record.linkGeneration)
  }

  /** The client stops: every channel closes, and nobody is told to try again. */
  stop(): void {
    const channels = [...this.paths]
    // Emptied before the channels close, so their handles are inactive by then and a close sets
    // off no detach, event or resend.
    this.paths.clear()
    for (const [, channel] of channels) channel.close('stopped')
  }

  /**
   * Does not touch the open channels, which stop closes. The grace timers must be cleared before
   * their entries are dropped, or they would still fire.
   */
  clear(): void {
    for (const grace of this.graces.values()) this.parts.clock.clearTimeout(grace.timer)
    this.graces.clear()
    this.supported.clear()
    this.parts.negotiation.clear()
    this.parts.shares.clear()
  }

  private isEligible(peer: string): boolean {
    const { connection, shares } = this.parts
    if (connection.isStopped || !peer || peer === connection.selfDeviceId) return false
    // A device other than this one needs no lease; a scoped peer must be a provider share with a
    // lease in force.
    return !isScopedPeer(peer) || (isProviderSharePeer(peer) && shares.hasProviderShareDirectLease(peer))
  }

  private usableChannelDuringLoss(peer: string): boolean {
    return this.paths.has(peer) && this.isEligible(peer) && isLinkUp(this.parts.peers.find(peer))
  }

  /** What the relay carries unacknowledged goes out again on the new path; the peer drops what it has already. */
  private moveRelayPendingToDirect(peer: string): number {
    const record = this.parts.peers.find(peer)
    if (!isSendReady(record)) return 0
    // Entries not yet sent need no marking. Of five pending, with three sent by relay, one unsent
    // and one direct, three are moved.
    const moved = this.unsend(record, (entry) => entry.sent && entry.path !== 'direct')
    if (moved === 0) return 0
    const { diagnostics, stalls } = this.parts
    const dst = diagnosticRef(peer)
    stalls.record('send', { outcome: 'moved-to-direct', dst, moved, transport: diagnostics.transportDiagnostic(peer) })
    this.resendSoon(peer)
    return moved
  }

  private unsend(record: PeerTransport, isAffected: (entry: ReliablePendingEntry) => boolean): number {
    const affected = [...record.pending.values()].filter(isAffected)
    for (const entry of affected) markUnsent(record, entry)
    return affected.length
  }

  private resendSoon(peer: string): void {
    // Waits until the caller has finished, so the log line and path event come before the resend.
    // The record is looked up again because the link may have changed meanwhile.
    queueMicrotask(() => {
      const { peers, retries } = this.parts
      retries.retryPending(peer, { onlyUnsent: true })
      const record = peers.find(peer)
      // What the retry could not get acknowledged at once still needs a timer to be tried again.
      if (isSendReady(record) && record.pending.size > 0) retries.ensureRetryTimer(peer)
    })
  }
}

const isLinkUp = (record: PeerTransport | undefined) => isSendReady(record) && record.receiveReady
