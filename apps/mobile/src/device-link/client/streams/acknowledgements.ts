/*
 * Handles acknowledgements in both directions of a peer's reliable stream. Outgoing ones take the
 * direct path if the peer was last heard there, otherwise the relay. Incoming ones may first
 * confirm a reopened link; then they raise `highestAckSeq`, release the pending messages up to
 * that number, feed the round-trip and delivery estimates, and let the retry and gap-repair parts
 * send what is left. The peer's record is the state shared with those parts, so it is brought up
 * to date before they are called.
 */
import {
  makeTransportAck,
  type TransportAck,
  updateDeliveryEstimate,
  updateRetransmitEstimate,
} from 'tamber-shared/reliable-frames'
import type { ClientParts } from '../client-parts'
import { diagnosticRef } from '../diagnostics/stall-diagnostics'
import { isSendReady, type PeerTransport, type ReliablePendingEntry } from './peer-transport'

const RTT_SAMPLE_MAX_BYTES = 16_384
const LARGE_ENTRY_BYTES = 262_144
const SLOW_ACK_MS = 1_000

/** Says how far a peer's stream was delivered, and lets go of what the peer says it has. */
export class Acknowledgements {
  private readonly parts: ClientParts

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  /** Whether an acknowledgement was written. */
  sendTransportAck(peer: string, streamId: string, ackSeq: number, linkRequestId?: string): boolean {
    const { connection, diagnostics, direct, log, options, peers, relay } = this.parts
    if (options.transportAllowed?.() === false) return false
    const record = peers.find(peer)
    const detail = () => ` receiveStream=${streamId.slice(0, 8)} ack=${ackSeq}`
    // An acknowledgement that answers a link request goes over the relay even if the peer was last
    // heard on the direct path.
    const isDirect = linkRequestId === undefined && record?.lastInboundPath === 'direct'
    const channel = isDirect ? direct.usableChannel(peer) : undefined
    if (channel) {
      try {
        channel.send(JSON.stringify(makeTransportAck(peer, streamId, ackSeq)))
        if (record?.recoveryTrace) diagnostics.logRecoveryStage(peer, 'ack-sent', detail(), false)
        return true
      } catch (error) {
        log.debug(`reliable transport direct ACK send failed dst=${peer.slice(0, 8)}`, error)
        // The broken path is dropped and the same acknowledgement goes on to the relay below.
        direct.detachDirectPath(peer, 'send-failed')
      }
    }
    const confirmation = record?.outboundLinkConfirmationAck
    // A request id from the caller wins; a remembered one is used only for the stream it was noted
    // for.
    const confirmed = linkRequestId ?? (confirmation?.streamId === streamId ? confirmation.requestId : undefined)
    try {
      if (!relay.sendBestEffort(makeTransportAck(peer, streamId, ackSeq, confirmed))) return false
      if (record?.recoveryTrace) diagnostics.logRecoveryStage(peer, 'ack-sent', detail(), false)
      return true
    } catch (error) {
      log.debug(
        `reliable transport ACK send failed dst=${peer.slice(0, 8)} stream=${streamId.slice(0, 8)} ack=${ackSeq} conn=${connection.epoch}`,
        error,
      )
      return false
    }
  }

  handleTransportAck(peer: string, { streamId, ackSeq, linkRequestId }: TransportAck): void {
    const { confirmations, diagnostics, gaps, peers, retries, routes } = this.parts
    const record = peers.find(peer)
    // Numbers count within one stream, so an acknowledgement of another stream must not release
    // anything here.
    if (!record?.reliable || record.streamId !== streamId) return
    // With `nextSeq` 8 the highest number given out is 7; an acknowledgement of 8 is not believed.
    const isSent = ackSeq < record.nextSeq
    const awaited = record.pendingLinkConfirmation
    if (
      record.sendPhase === 'awaiting-confirm' &&
      awaited &&
      awaited.requestId === linkRequestId &&
      ackSeq >= awaited.minimumAckSeq &&
      isSent
    ) {
      diagnostics.recoveryInfo(peer, record, 'link-confirm-ack', awaited.requestId, ackSeq)
      diagnostics.logRecoveryStage(peer, 'link-confirm-received')
      routes.discardBefore(peer, record.linkGeneration)
      routes.forget(peer, awaited.requestId)
      confirmations.commitReliableSendResume(peer, record, awaited.resume)
    }
    // Asked after the confirmation above, so the acknowledgement that confirms the link can also
    // release messages, if the record is ready by now.
    if (!isSendReady(record)) return
    // Must run before the next check. A peer that still lacks message 5 repeats acknowledgement 4,
    // which the next line drops as no progress.
    gaps.repairConfirmedReceiveGap(peer, record, ackSeq, linkRequestId)
    if (ackSeq <= record.highestAckSeq || !isSent) return
    record.highestAckSeq = ackSeq
    if (record.recoveryTrace) diagnostics.logRecoveryStage(peer, 'ack-received', ` ack=${ackSeq}`, false)
    this.release(peer, record, ackSeq)

    // The first progress after a recovery frees the whole backlog for retry. Otherwise only unsent
    // messages follow, and written ones keep their own retry timing.
    if (record.recoveryNeedsAck) {
      record.recoveryNeedsAck = false
      record.recoveryFramesSent = 0
      record.confirmedGapRepair = null
      diagnostics.logRecoveryStage(peer, 'recovery-probe-acked')
      retries.retryPending(peer)
    } else {
      gaps.continue(peer, record, ackSeq)
      retries.retryPending(peer, { onlyUnsent: true })
    }
    const replayEnd = record.recoveryTrace?.replayThroughSeq
    if (typeof replayEnd === 'number' && ackSeq >= replayEnd) diagnostics.logRecoveryStage(peer, 'replay-backlog-acked')
    if (record.pending.size === 0) peers.stopRetries(record)
  }

  /** Lets go of every message up to the number, and learns from them how fast the road is. */
  private release(peer: string, record: PeerTransport, ackSeq: number): void {
    const { clock, routes } = this.parts
    const now = clock.monotonic()
    let rttMs: number | null = null
    let bytes = 0
    let firstSentAt = now
    let wasEachWrittenOnce = true
    for (const entry of record.pending.values()) {
      // Relies on the map holding entries in rising order: the first one beyond the number ends
      // the loop.
      if (entry.seq > ackSeq) break
      routes.forget(peer, entry.envelope.id)
      // Large entries would mix transfer time into the round trip. The last entry that qualifies
      // supplies the sample.
      if (entry.firstSentAt !== undefined && entry.sent && entry.bytes <= RTT_SAMPLE_MAX_BYTES)
        rttMs = now - entry.firstSentAt
      // With a second write it is unclear which copy was acknowledged, so the whole batch is left
      // out of the delivery estimate.
      if (entry.attempts !== 1) wasEachWrittenOnce = false
      if (entry.bytes >= LARGE_ENTRY_BYTES || now - entry.enqueuedAt >= SLOW_ACK_MS) this.noteSlow(peer, entry, now)
      bytes += entry.bytes
      firstSentAt = Math.min(firstSentAt, entry.firstSentAt ?? now)
      record.pending.delete(entry.seq)
      record.pendingBytes -= entry.bytes
    }
    // Two messages of 60,000 bytes, first written 400 and 300 ms ago, count as 120,000 bytes in
    // 400 ms.
    if (bytes > 0 && wasEachWrittenOnce) updateDeliveryEstimate(record.rtt, bytes, now - firstSentAt)
    if (rttMs !== null) updateRetransmitEstimate(record.rtt, rttMs)
  }

  private noteSlow(peer: string, entry: ReliablePendingEntry, now: number): void {
    this.parts.stalls.record('send', {
      outcome: 'acked',
      request: diagnosticRef(entry.envelope.id),
      dst: diagnosticRef(peer),
      channel: entry.diagChannel,
      seq: entry.seq,
      bytes: entry.bytes,
      path: entry.path ?? 'unsent',
      attempts: entry.attempts,
      queueToAckMs: Math.round(now - entry.enqueuedAt),
      currentAttemptToAckMs: entry.firstSentAt === undefined ? null : Math.round(now - entry.firstSentAt),
    })
  }
}
