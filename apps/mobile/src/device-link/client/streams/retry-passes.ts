/*
 * Drives the repeated writing of each peer's pending queue. A timer per peer, a fresh link or a
 * newly queued message starts a pass, which walks the queue in order and stops at the first entry
 * that is held back, fails to write or has no attempts left. Frames written count against a budget
 * per pass, and against a second one while a recovering link has yet to acknowledge. The
 * mayHaveUnsent flag on the record carries the outcome to the next pass, so that passes for unsent
 * entries only can be skipped cheaply.
 */
import { reliableRetryDelayMs, retransmitBaseMs } from 'tamber-shared/reliable-frames'
import { every } from '@/lib/clock'
import type { ClientParts } from '../client-parts'
import { recoveryPassBudget } from '../relay/reconnect-policy'
import {
  isSendReady,
  oldestPending,
  type PeerTransport,
  type ReliablePendingEntry,
  startSendRound,
} from './peer-transport'

const PRESSED_INTERVAL_MS = 250
/**
 * Serves twice: as the size above which a head holds back repeats of those behind it, and as the
 * unit in which isDue measures an entry.
 */
const SMALL_ENTRY_BYTES = 16_384
const MAX_UNITS = 60

/**
 * With ignoreInterval, entries already sent are written again before their wait is over; with
 * onlyUnsent they are passed over.
 */
export interface RetryPassOptions {
  ignoreInterval?: boolean
  onlyUnsent?: boolean
}

/** Writes again what was not acknowledged in time, a slice per pass, the oldest first. */
export class RetryPasses {
  private readonly parts: ClientParts

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  ensureRetryTimer(peer: string): void {
    const record = this.parts.peers.find(peer)
    // Calling this again is harmless, but a running timer keeps the pace it started with; only
    // rearmTimers changes it.
    if (!record || record.retryTimer) return
    const { clock, health, timing, writer } = this.parts
    const isPressed = health.isCongested || writer.localPressure
    const interval = timing.transportRetryIntervalMs
    record.retryTimer = every(
      isPressed ? Math.min(PRESSED_INTERVAL_MS, interval) : interval,
      () => this.retryPending(peer),
      clock,
    )
  }

  /** The pace changed: running timers follow it. */
  rearmTimers(): void {
    for (const [peer, record] of this.parts.peers.peerTransport) {
      if (!record.retryTimer) continue
      // The old timer has to go first, because ensureRetryTimer does nothing while one is set.
      this.parts.peers.stopRetries(record)
      this.ensureRetryTimer(peer)
    }
  }

  /** While a link recovers, a peer that may not be there gets one pass of frames, then it must answer. */
  isHeldByRecovery(record: PeerTransport, frames: number): boolean {
    // With a budget of 8 and 6 frames already sent, 2 more may go and 3 are held.
    return record.recoveryNeedsAck && record.recoveryFramesSent + frames > recoveryPassBudget(this.parts.timing)
  }

  countRecovery(record: PeerTransport, frames: number): void {
    if (record.recoveryNeedsAck) record.recoveryFramesSent += frames
  }

  retryPending(peer: string, options: RetryPassOptions = {}): void {
    const { connection, direct, peers } = this.parts
    const record = peers.find(peer)
    if (!isSendReady(record) || connection.isStopped) return
    // Being offline does not end the pass while a direct path to the peer is retained.
    if (!connection.isOnline && !direct.hasRetainedDirectPathReadOnly(peer)) return
    const head = oldestPending(record)
    if (!head || (options.onlyUnsent && !record.mayHaveUnsent)) return
    // While it is off, whatever the pass itself marks as unsent turns it on again.
    record.mayHaveUnsent = false
    if (!this.walk(peer, record, head, options)) record.mayHaveUnsent = true
  }

  /** Whether the walk reached the end of the queue and left nothing unsent behind. */
  private walk(peer: string, record: PeerTransport, head: ReliablePendingEntry, options: RetryPassOptions): boolean {
    const { direct, exhaustion, log, timing, writer } = this.parts
    const budget = recoveryPassBudget(timing)
    const maxAttempts = timing.transportMaxRetryAttempts
    let written = 0
    let isAnyUnsent = false
    for (const entry of record.pending.values()) {
      if (options.onlyUnsent && entry.sent) continue
      if (this.isOverdue(entry)) {
        // An overdue invoke is not written, but if it never went out the flag must stay on for the
        // next pass.
        if (!entry.sent) isAnyUnsent = true
        continue
      }
      if (!options.ignoreInterval && entry.sent) {
        const isHeadAlone = head.bytes > SMALL_ENTRY_BYTES && entry !== head
        // Behind a large head, entries get two writes at most until it is acknowledged, which
        // leaves the line to the head.
        if (isHeadAlone && entry.attempts >= Math.min(2, maxAttempts)) continue
        if (!this.isDue(record, entry)) continue
        if (entry.path === 'direct') {
          // A missing acknowledgement on the direct path gives up that path, not the message, and
          // the pass ends there.
          direct.detachDirectPath(peer, 'ack-timeout')
          return false
        }
      }
      if (entry.attempts >= maxAttempts) {
        exhaustion.handleReliableRetryExhausted(peer, entry.seq)
        // The handler may have reset the peer or dropped the connection, so the walk must not go
        // on with this queue.
        return false
      }
      const { frames } = entry
      // Only first writes behind the head are held. The head and repeats still pass, since an
      // acknowledgement for them is what ends the wait.
      if (!entry.sent && entry !== head && this.isHeldByRecovery(record, frames)) {
        entry.lastBlockedBy = 'recovery-ack'
        return false
      }
      // The first entry goes out whatever its size, or one larger than the budget would never
      // leave. With a budget of 8 and 5 frames written, an entry of 4 waits for the next pass.
      if (written > 0 && written + frames > budget) {
        entry.lastBlockedBy = 'pass-budget'
        return false
      }
      // Copied before the write, because the log line and the recovery count below need the state
      // from before it.
      const { sent: wasSent, attempts, lastSentAt } = entry
      let now = 0
      try {
        now = writer.sendReliableFrames(peer, record, entry)
      } catch (error) {
        log.debug(`reliable transport retry failed for ${peer.slice(0, 8)}`, error)
        return false
      }
      if (now === 0) return false
      if (entry === head && wasSent && entry.bytes > SMALL_ENTRY_BYTES)
        log.debug(
          `reliable head retry dst=${peer.slice(0, 8)} seq=${entry.seq} request=${entry.envelope.id?.slice(0, 8) ?? 'none'} bytes=${entry.bytes} attempts=${attempts} sinceSendMs=${this.parts.clock.now() - lastSentAt} frames=${now} pending=${record.pending.size} ack=${record.highestAckSeq}`,
        )
      written += now
      // First writes and forced replays use up the recovery budget; ordinary timed repeats do not.
      if (!wasSent || options.ignoreInterval) this.countRecovery(record, now)
      if (written >= budget) return false
    }
    return !isAnyUnsent
  }

  /** A link stands (again): what still waits goes out from the oldest on. */
  replayPending(peer: string, isNewRound: boolean): void {
    const { connection, diagnostics, peers, sends } = this.parts
    const record = peers.find(peer)
    if (!isSendReady(record) || record.pending.size === 0) return
    sends.dropDiscardablePendingPrefix(peer, record, false, 'before link re-establishment replay')
    if (record.pending.size === 0) return
    // Entries start a new send round once per connection epoch, unless the caller asks for one; a
    // second replay in the same epoch keeps their attempts running.
    if (isNewRound || record.lastReplayEpoch !== connection.epoch) {
      record.lastReplayEpoch = connection.epoch
      for (const entry of record.pending.values()) startSendRound(entry)
    }
    if (record.recoveryTrace) record.recoveryTrace.replayThroughSeq = record.nextSeq - 1
    this.retryPending(peer, { ignoreInterval: true })
    diagnostics.logRecoveryStage(peer, 'first-replay-pass', ` frames=${record.recoveryFramesSent}`)
    if (record.pending.size > 0) this.ensureRetryTimer(peer)
    diagnostics.logRecoverySend(peer, record, 'link-replay', false)
  }

  private isOverdue(entry: ReliablePendingEntry): boolean {
    const { id, kind } = entry.envelope
    // Once the request is no longer known, the entry does not count as overdue and is written like
    // the rest.
    return kind === 'invoke' && id !== undefined && this.parts.requests.find(id)?.expireIfOverdue() === true
  }

  private isDue(record: PeerTransport, entry: ReliablePendingEntry): boolean {
    const interval = this.parts.timing.transportRetryIntervalMs
    const waitMs =
      entry.path === 'direct'
        ? retransmitBaseMs(record.rtt, interval)
        : reliableRetryDelayMs(
            record.rtt,
            interval,
            Math.min(MAX_UNITS, Math.ceil(entry.bytes / SMALL_ENTRY_BYTES)),
            entry.attempts,
            entry.bytes,
          )
    const elapsed = this.parts.clock.now() - entry.lastSentAt
    // A wall clock set back must not hold the stream up until it has caught up again.
    return elapsed < 0 || elapsed >= waitMs
  }
}
