/*
 * Repairs a suspected gap in three steps that share the peer's record. `prepare` notes the range
 * of written messages when the link is opened again, the confirming acknowledgement shows whether
 * the oldest is still missing, and later acknowledgements move the repair along until the range is
 * done. A failed or held send ends the chain, and the messages stay pending.
 */
import type { ClientParts } from '../client-parts'
import { recoveryPassBudget, retryIntervalOf } from '../relay/reconnect-policy'
import { oldestPending, type PeerTransport } from './peer-transport'

/**
 * A peer that opens its link again while the phone's side never lost it may have lost frames with its old connection.
 * They go out one per acknowledgement, without waiting for their time-outs.
 */
export class GapRepair {
  private readonly parts: ClientParts

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  /** Notes which written messages the peer may lack; its confirmation will tell. */
  prepare(record: PeerTransport, requestId: string): void {
    const head = oldestPending(record)
    if (!head?.sent) return
    let throughSeq = head.seq
    // Stops at the first unsent entry: with 5 and 6 written and 7 not, the range is 5 to 6.
    for (const entry of record.pending.values()) {
      if (!entry.sent) break
      throughSeq = entry.seq
    }
    record.duplicateOpenRepair = { requestId, headSeq: head.seq, throughSeq }
  }

  repairConfirmedReceiveGap(
    peer: string,
    record: PeerTransport,
    ackSeq: number,
    linkRequestId: string | undefined,
  ): void {
    const repair = record.duplicateOpenRepair
    if (!repair || repair.requestId !== linkRequestId) return
    // Used up by the first matching acknowledgement, whether or not a repair follows.
    record.duplicateOpenRepair = null
    if (record.confirmedGapRepair) return
    const head = oldestPending(record)
    const sinceLastMs = this.parts.clock.monotonic() - record.lastDuplicateOpenRepairAt
    // With 5 as the oldest pending message, an acknowledgement of 4 says that 5 has not arrived.
    const isStillMissing = head?.sent && head.seq === repair.headSeq && ackSeq === head.seq - 1
    if (!isStillMissing || ackSeq < record.highestAckSeq || sinceLastMs < retryIntervalOf(this.parts.timing)) return
    this.sendConfirmedGapHead(peer, record, repair.throughSeq)
  }

  /** The last message sent again has arrived: on to the next. */
  continue(peer: string, record: PeerTransport, ackSeq: number): void {
    const running = record.confirmedGapRepair
    if (running && ackSeq >= running.awaitingSeq) this.sendConfirmedGapHead(peer, record, running.throughSeq)
  }

  private sendConfirmedGapHead(peer: string, record: PeerTransport, throughSeq: number): void {
    const { clock, log, retries, timing, writer } = this.parts
    // Cleared first, so each early return below ends the chain; only a successful write sets it
    // again.
    record.confirmedGapRepair = null
    const head = oldestPending(record)
    // A number already repaired is not sent again this way, even if the peer opens its link
    // repeatedly.
    if (!head?.sent || head.seq > throughSeq || head.seq <= record.lastDuplicateOpenRepairSeq) return
    const { frames } = head
    if (head.attempts >= timing.transportMaxRetryAttempts || frames > recoveryPassBudget(timing)) return
    if (retries.isHeldByRecovery(record, frames)) return
    try {
      const written = writer.sendReliableFrames(peer, record, head)
      if (written === 0) return
      record.lastDuplicateOpenRepairSeq = head.seq
      record.lastDuplicateOpenRepairAt = clock.monotonic()
      // The last message of the range leaves nothing to wait for.
      if (head.seq < throughSeq) record.confirmedGapRepair = { awaitingSeq: head.seq, throughSeq }
      retries.countRecovery(record, written)
      log.debug(`device-link confirmed gap repair dst=${peer.slice(0, 8)} seq=${head.seq} frames=${written}`)
    } catch (error) {
      log.debug(`device-link confirmed gap repair deferred dst=${peer.slice(0, 8)}`, error)
    }
  }
}
