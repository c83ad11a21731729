/*
 * Takes over when a message has used up its write attempts without an acknowledgement, and chooses
 * between dropping the whole relay connection and resetting the link to one peer. The choice rests
 * on the failure policy, on what the peer supports, and on whether the other peers reached over
 * the relay are silent too. After a single-peer reset the peer is told by a link-close message,
 * which a timer repeats only while sending it throws. The waiting timers are the only state held
 * here; the rest lives in the shared parts.
 */
import { PROTOCOL_VERSION } from 'tamber-shared/protocol'
import type { Timer } from '@/lib/clock'
import type { ClientParts } from '../client-parts'
import { isSendReady, oldestPending, type PeerTransport } from './peer-transport'

const SILENT_PEER_WRITES = 3

/** Decides who is at fault when a message is never acknowledged, one computer or the relay, and starts afresh there. */
export class RetryExhaustion {
  private readonly parts: ClientParts
  /**
   * Holds at most one waiting link-close repeat per peer; the entry goes when the timer fires or
   * is cancelled.
   */
  private readonly notices = new Map<string, Timer>()

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  handleReliableRetryExhausted(peer: string, seq: number): void {
    const { clock, connection, diagnostics, heartbeat, log, notices, options, peers, requests } = this.parts
    if (!connection.isOnline) return
    const record = peers.find(peer)
    const isIsolated = options.peerFailurePolicy === 'isolate-peer'
    const canResetPeer = record?.linkAcceptedInbound === true && record.supportsTransportTimeoutClose
    // Without a record there is nothing to reset: under isolate-peer the call ends quietly,
    // otherwise the relay reconnects. A known peer that cannot be reset also costs a reconnect,
    // unless the policy isolates peers.
    if (!record || (!isIsolated && !canResetPeer)) {
      if (record || !isIsolated) this.forceReconnectForReliableTimeout(peer, seq)
      return
    }
    const description = diagnostics.describeReliableTimeout(peer, seq)
    if (this.isRelayWideReliableStall(peer, record)) {
      const silenceMs = Math.round(clock.monotonic() - heartbeat.lastPeerInboundAt)
      log.warn(
        `reliable transport ACK timeout on multiple silent peers; relay connection looks stalled, forcing reconnect ${description} peerSilenceMs=${silenceMs}`,
      )
      connection.dropRelayConnection('reliable transport stalled on all peers')
      return
    }
    log.warn(`reliable transport ACK timeout; resetting peer link (relay connection kept alive) ${description}`)
    // Read before the link is marked down, so that the notice names the generation in which the
    // timeout happened, whatever the reset changes.
    const { linkGeneration } = record
    peers.markPeerLinkDown(peer, record)
    requests.retryReadRequestsAfterPeerReset(peer, seq)
    peers.stopRetries(record)
    if (canResetPeer) this.notifyTransportTimeoutClose(peer, 1)
    notices.notifyPeerTransportReset(peer, seq, linkGeneration)
  }

  /** The peer's side of the link ends with a reason that it understands: it opens a new one. */
  cancelNotice(peer: string): void {
    this.parts.clock.clearTimeout(this.notices.get(peer))
    this.notices.delete(peer)
  }

  clearNotices(): void {
    for (const peer of [...this.notices.keys()]) this.cancelNotice(peer)
  }

  private forceReconnectForReliableTimeout(peer: string, seq: number): void {
    const { connection, diagnostics, log } = this.parts
    log.warn(`reliable transport ACK timeout; forcing reconnect ${diagnostics.describeReliableTimeout(peer, seq)}`)
    connection.dropRelayConnection('reliable transport retry exhausted')
  }

  /** True when everyone who could answer over the relay is silent: then it is the relay, not one computer. */
  private isRelayWideReliableStall(peer: string, record: PeerTransport): boolean {
    if (!this.isSilent(record)) return false
    // The bar never exceeds the attempts a message can get: with a maximum of 2, two writes
    // suffice instead of three.
    const writes = Math.min(SILENT_PEER_WRITES, this.parts.timing.transportMaxRetryAttempts)
    let silentOthers = 0
    for (const [other, theirs] of this.parts.peers.peerTransport) {
      if (other === peer) continue
      if (!theirs.reliable) {
        // A linked peer without the numbered stream has no pending head to judge by, so the relay
        // is not blamed.
        if (theirs.linkAcceptedInbound) return false
        continue
      }
      if (!isSendReady(theirs)) continue
      if (!this.isSilent(theirs) || (oldestPending(theirs)?.attempts ?? 0) < writes) return false
      silentOthers++
    }
    // One silent peer proves nothing about the relay; at least one other must be stuck as well.
    return silentOthers > 0
  }

  private isSilent(record: PeerTransport): boolean {
    const head = oldestPending(record)
    // A head written over the direct path says nothing about the relay. For a relay head first
    // sent at 5000, last inbound traffic at 4800 counts as silence, at 5200 it does not.
    if (!head?.sent || head.path === 'direct' || head.firstSentAt === undefined) return false
    return this.parts.heartbeat.lastPeerInboundAt <= head.firstSentAt
  }

  private notifyTransportTimeoutClose(peer: string, attempt: number): void {
    const { log, relay, timing } = this.parts
    const payload = { reason: 'transport-timeout' }
    this.cancelNotice(peer)
    try {
      relay.sendBestEffort({ v: PROTOCOL_VERSION, kind: 'link-close', dst: peer, payload })
    } catch (error) {
      log.debug(`transport-timeout link-close notification failed for ${peer.slice(0, 8)} (attempt ${attempt})`, error)
      if (attempt < timing.transportMaxRetryAttempts) this.scheduleTimeoutCloseNotifyRetry(peer, attempt + 1)
    }
  }

  private scheduleTimeoutCloseNotifyRetry(peer: string, attempt: number): void {
    const { clock, connection, peers, timing } = this.parts
    const timer = clock.setTimeout(() => {
      this.notices.delete(peer)
      const record = peers.find(peer)
      // The world may have changed during the wait: once the link is ready again, a late close
      // would tear down the new one.
      if (!connection.isOnline || !record || record.sendPhase === 'ready' || record.explicitlyClosed) return
      if (record.linkAcceptedInbound && record.supportsTransportTimeoutClose)
        this.notifyTransportTimeoutClose(peer, attempt)
    }, timing.transportRetryIntervalMs)
    this.notices.set(peer, timer)
  }
}
