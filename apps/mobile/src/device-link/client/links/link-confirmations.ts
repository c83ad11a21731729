/*
 * Decides when the send side of a reliable link may go on after a link was opened or accepted. A
 * plan is first read off the transport record, then it is either committed at once or kept while
 * the record sits in 'awaiting-confirm'. That wait ends by a commit, a cancel or a timer that
 * treats the link as failed. For links the phone opened, it repeats an acknowledgement that tells
 * the peer its acceptance arrived. The state lives on the record, and a plan must be made before
 * the commit, which overwrites the fields it compares.
 */
import { retransmitBaseMs } from 'tamber-shared/reliable-frames'
import type { Clock } from '@/lib/clock'
import type { ClientParts } from '../client-parts'
import { maxAttemptsOf, retryIntervalOf } from '../relay/reconnect-policy'
import {
  isSendReady,
  oldestPending,
  type PeerTransport,
  type SendResumePlan,
  transportBaseSeq,
} from '../streams/peer-transport'

/**
 * Who accepts a link holds its own stream until the other side says that the acceptance arrived; who opened it keeps
 * saying so. After that the send side goes on where it stopped.
 */
export class LinkConfirmations {
  private readonly parts: ClientParts

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  /**
   * Only reads the record, and must run after the peer's new stream id was stored there. Same
   * stream, phase 'ready' but a new connection epoch gives duplicateOpen false and resumedLink
   * false; the commit then still replays because the epoch changed.
   */
  planReliableSendResume(record: PeerTransport): SendResumePlan {
    const isSameStream = record.remoteStreamId === record.lastReplayRemoteStreamId
    const isReady = record.sendPhase === 'ready'
    const resumedLink = !isReady || !isSameStream
    const hasReplayed = record.lastReplayRemoteStreamId !== null
    return {
      duplicateOpen: isReady && isSameStream && record.lastReplayEpoch === this.parts.connection.epoch,
      resumedLink,
      enterRecovery: resumedLink && (hasReplayed || record.pending.size > 0 || record.recoveryNeedsAck),
    }
  }

  /** The phone accepted the peer's link and waits to hear that the peer knows. */
  beginReliableLinkConfirmation(peer: string, record: PeerTransport, requestId: string, plan: SendResumePlan): void {
    const { clock, connection, diagnostics, exhaustion, gaps, log, peers, retries, routes, timing } = this.parts
    // A repeated open on a running link does not hold the stream again: the phase stays 'ready'
    // and no confirmation is awaited.
    if (plan.duplicateOpen) {
      gaps.prepare(record, requestId)
      routes.settle(peer, requestId)
      if (record.pending.size > 0) retries.ensureRetryTimer(peer)
      diagnostics.logRecoverySend(peer, record, 'link-replay', true)
      return
    }
    const earlier = record.pendingLinkConfirmation
    clock.clearTimeout(earlier?.timer)
    // When a second open arrives during the wait, the phase from before the first one is carried
    // over. Read from the record, 'awaiting-confirm' would turn into 'down' and a later cancel
    // could not bring 'ready' back.
    const previousSendPhase = earlier?.previousSendPhase ?? (record.sendPhase === 'ready' ? 'ready' : 'down')
    // The smallest number to acknowledge lies just before the stream's base: a base of 8 gives 7.
    const confirmation = {
      requestId,
      minimumAckSeq: transportBaseSeq(record) - 1,
      resume: plan,
      previousSendPhase,
      timer: null as ReturnType<Clock['setTimeout']> | null,
    }
    record.sendPhase = 'awaiting-confirm'
    record.pendingLinkConfirmation = confirmation
    peers.stopRetries(record)
    diagnostics.recoveryInfo(peer, record, 'await-link-confirm', requestId)
    // The longer of two waits counts. With a handshake timeout of 10 s and a retransmit base of 3
    // s over 8 attempts, that is the larger of 20 s and 24 s, so 24 s.
    const patienceMs = Math.max(
      2 * timing.handshakeTimeoutMs,
      retransmitBaseMs(record.rtt, retryIntervalOf(timing)) * maxAttemptsOf(timing),
    )
    confirmation.timer = clock.setTimeout(() => {
      // The identity check stops the timer of a confirmation that was replaced or settled. While
      // offline the wait is not counted as a failure of the peer.
      if (record.pendingLinkConfirmation !== confirmation || !connection.isOnline) return
      log.warn(
        `device-link link confirmation timeout for ${peer.slice(0, 8)} request=${requestId.slice(0, 8)}; resetting peer link`,
      )
      exhaustion.handleReliableRetryExhausted(peer, confirmation.minimumAckSeq)
    }, patienceMs)
  }

  /** The link stands for both sides: the queue goes out. */
  commitReliableSendResume(peer: string, record: PeerTransport, plan: SendResumePlan): void {
    const { clock, connection, diagnostics, exhaustion, negotiation, retries } = this.parts
    clock.clearTimeout(record.pendingLinkConfirmation?.timer)
    record.pendingLinkConfirmation = null
    record.sendPhase = 'ready'
    negotiation.noteReady(peer)
    diagnostics.logRecoveryStage(peer, 'send-ready')
    exhaustion.cancelNotice(peer)
    if (plan.duplicateOpen) {
      if (record.pending.size > 0) retries.ensureRetryTimer(peer)
      diagnostics.logRecoverySend(peer, record, 'link-replay', true)
      return
    }
    // Must be compared before the next line makes both epochs equal.
    const isNewEpoch = record.lastReplayEpoch !== connection.epoch
    record.lastReplayEpoch = connection.epoch
    record.lastReplayRemoteStreamId = record.remoteStreamId
    record.confirmedGapRepair = null
    if (plan.enterRecovery) {
      // This flag also feeds later plans: while it is set, a resumed link enters recovery even
      // with an empty queue.
      record.recoveryNeedsAck = true
      record.recoveryFramesSent = 0
    }
    retries.replayPending(peer, plan.resumedLink || isNewEpoch)
  }

  /** The peer closed the link whose confirmation was awaited. */
  cancelPendingLinkConfirmation(peer: string, record: PeerTransport, restorePhase: boolean): void {
    const confirmation = record.pendingLinkConfirmation
    if (!confirmation) return
    this.parts.clock.clearTimeout(confirmation.timer)
    record.pendingLinkConfirmation = null
    // The confirmation is gone either way; the phase goes back only if nobody has moved it on
    // since.
    if (!restorePhase || record.sendPhase !== 'awaiting-confirm') return
    record.sendPhase = confirmation.previousSendPhase
    // Retries were stopped when the wait began, so a restored 'ready' with waiting frames has to
    // start them again. A restored 'down' leaves them stopped.
    if (isSendReady(record) && oldestPending(record)) this.parts.retries.ensureRetryTimer(peer)
  }

  /** The peer accepted the phone's link and holds its stream until it hears that the phone knows. */
  sendReliableLinkConfirmation(peer: string, requestId: string, record: PeerTransport): void {
    const streamId = record.remoteStreamId
    // Links calls markReady first; a record not ready to receive gets no confirmation.
    if (!record.receiveReady || streamId === null) return
    this.parts.receives.getReceiveStream(record, streamId, record.remoteBaseSeq)
    this.parts.clock.clearTimeout(record.outboundLinkConfirmationAck?.timer)
    record.outboundLinkConfirmationAck = { requestId, streamId, attempts: 0, timer: null }
    this.retryReliableLinkConfirmation(peer, record)
  }

  /**
   * Sends at once, then once per interval until the attempts are used up: with a maximum of 3,
   * that is at 0, 1 and 2 intervals. The delivered number is read anew for each send, so a repeat
   * carries the current position. Going offline, a changed remote stream or another confirmation
   * on the record ends the series.
   */
  private retryReliableLinkConfirmation(peer: string, record: PeerTransport): void {
    const { acks, clock, connection, receives, timing } = this.parts
    const confirmation = record.outboundLinkConfirmationAck
    if (!confirmation || !connection.isOnline || !record.receiveReady) return
    const { requestId, streamId } = confirmation
    if (streamId !== record.remoteStreamId) return
    confirmation.attempts++
    acks.sendTransportAck(peer, streamId, receives.deliveredSeq(record, streamId), requestId)
    if (confirmation.attempts >= maxAttemptsOf(timing)) return
    confirmation.timer = clock.setTimeout(() => {
      if (record.outboundLinkConfirmationAck === confirmation) this.retryReliableLinkConfirmation(peer, record)
    }, retryIntervalOf(timing))
  }
}
