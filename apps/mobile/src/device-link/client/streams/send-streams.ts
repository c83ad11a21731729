/*
 * Accepts outgoing envelopes and keeps, for each peer with the numbered stream, a queue in
 * sequence order until entries are acknowledged, dropped or abandoned. A new message is measured,
 * checked against what could hold it back, given room if the queue is full, and then either
 * written at once or left to the retry passes. A number that has been given out is not simply
 * withdrawn when its message becomes pointless: the payload is swapped for a skip placeholder. The
 * byte total on the record has to match the sum of its entries, so additions, removals and swaps
 * all adjust it.
 */
import {
  createRequestId,
  type DeviceLinkEnvelope,
  isBusinessTraffic,
  isCoalesciblePushEnvelope,
  isReliableKind,
  isUnlinkedLegacyEnvelope,
} from 'tamber-shared/envelope'
import {
  isTransportSkipPayload,
  MAX_TRANSPORT_PENDING_BYTES,
  MAX_TRANSPORT_PENDING_MESSAGES,
  MAX_TRANSPORT_REASSEMBLIES,
  makeTransportSkipPayload,
  TRANSPORT_PENDING_PUSH_MAX_AGE_MS,
} from 'tamber-shared/reliable-transport'
import type { ClientParts } from '../client-parts'
import { DeviceLinkError } from '../device-link-error'
import { type BacklogLevel, backlogLabel, isHighBacklog, summarizeBacklog } from '../diagnostics/backlog-warnings'
import { diagnosticRef } from '../diagnostics/stall-diagnostics'
import { type PreparedFrames, SOCKET_LOW_WATER_BYTES } from './frame-writer'
import {
  isInReceiveWindow,
  isSendReady,
  markUnsent,
  oldestPending,
  type PeerTransport,
  type ReliablePendingEntry,
  type SendGate,
  transportBaseSeq,
} from './peer-transport'

const LARGE_ENTRY_BYTES = 262_144
const PUSH_DROP_REPORT_MS = 5_000
/**
 * Length of the placeholder's payload as JSON, the yardstick by which measurePendingReservation
 * spots invokes smaller than their own placeholder.
 */
const SKIP_LENGTH = JSON.stringify(makeTransportSkipPayload()).length

/** The queues of numbered messages, one per peer: what is let in, in which order it leaves, and what is given up. */
export class SendStreams {
  private readonly parts: ClientParts

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  /** True when the message is on the numbered stream, which now owns its delivery; false when it went out plainly. */
  sendPeerEnvelope(envelope: DeviceLinkEnvelope, allowClosed = false): boolean {
    const { clock, negotiation, peers, relay, requests, routes } = this.parts
    const peer = envelope.dst
    if (peer !== undefined) negotiation.noteActivity(peer)
    // Without a destination or a reliable kind there is no queue to join, so the message goes out
    // once and nothing here repeats it.
    if (peer === undefined || !isReliableKind(envelope.kind)) {
      relay.sendBestEffort(envelope)
      return false
    }
    // Routes and requests are looked up by id, so one is added to a copy; the caller's envelope
    // stays as it was.
    const message = envelope.id === undefined ? { ...envelope, id: createRequestId() } : envelope
    const record = peers.getPeerTransport(peer)
    const now = clock.monotonic()
    const mayTravel = isSendReady(record) || allowClosed || isUnlinkedLegacyEnvelope(message)
    // An explicit close refuses traffic only while the link is not ready, and neither allowClosed
    // nor the legacy exception applies.
    if (record.explicitlyClosed && !mayTravel) throw new DeviceLinkError('LINK_NOT_OPEN', 'control link is closed')
    if (record.reliable) this.enqueue(peer, record, message, now)
    else {
      relay.sendRoutedEnvelope(message)
      // With no request waiting on this id, no answer will settle the route later, so it is done
      // here.
      if (!requests.find(message.id as string)) routes.settle(peer, message.id)
    }
    if (isBusinessTraffic(message)) record.lastBusinessSentAt = now
    return record.reliable
  }

  /** The peer is busy: background work can wait. */
  isPressured(peer: string): boolean {
    const record = this.parts.peers.find(peer)
    // The socket buffer is shared, so heavy traffic to one peer makes the others count as
    // pressured too. The pending bytes and the message count are the peer's own.
    return (
      this.parts.relay.bufferedBytes > SOCKET_LOW_WATER_BYTES ||
      (record?.pendingBytes ?? 0) > SOCKET_LOW_WATER_BYTES ||
      (record?.pending.size ?? 0) >= MAX_TRANSPORT_REASSEMBLIES / 2
    )
  }

  /** Nobody waits for the request's message any more: its number goes out empty, so that those behind it pass. */
  dropReliablePendingForRequest(peer: string, requestId: string): void {
    const record = this.parts.peers.find(peer)
    if (!record) return
    for (const entry of record.pending.values()) {
      // An entry that is a placeholder already is passed over, so a second call for the same
      // request does not write it again.
      if (entry.envelope.id !== requestId || isTransportSkipPayload(entry.envelope.payload)) continue
      this.skipEntry(peer, record, entry)
      return
    }
  }

  skipEntry(peer: string, record: PeerTransport, entry: ReliablePendingEntry): void {
    // The sequence number and id stay, and only the payload changes; a missing number would leave
    // a gap in the stream.
    entry.envelope = { ...entry.envelope, payload: makeTransportSkipPayload() }
    const { bytes, frames } = this.parts.writer.prepare(record, entry.envelope, entry.seq)
    // Only the difference is booked: an entry shrinking from 5,000 to 200 bytes lowers the total
    // by 4,800.
    record.pendingBytes += bytes - entry.bytes
    entry.bytes = bytes
    entry.frames = frames.length
    markUnsent(record, entry)
    this.sendSkipPlaceholderNow(peer, record, entry)
  }

  private sendSkipPlaceholderNow(peer: string, record: PeerTransport, entry: ReliablePendingEntry): void {
    const { connection, direct, log, writer } = this.parts
    if (!isSendReady(record) || connection.isStopped) return
    if (!connection.isOnline && !direct.hasRetainedDirectPathReadOnly(peer)) return
    try {
      writer.sendReliableFrames(peer, record, entry)
    } catch (error) {
      // A failure is only logged, since the entry is still pending and a retry pass can write it
      // later.
      log.debug(`reliable transport skip placeholder send failed for ${peer.slice(0, 8)}`, error)
    }
  }

  removePendingEntry(peer: string, record: PeerTransport, entry: ReliablePendingEntry): void {
    this.parts.routes.settle(peer, entry.envelope.id)
    // An entry that has already left the queue must not be subtracted from the byte total twice.
    if (!record.pending.delete(entry.seq)) return
    record.pendingBytes -= entry.bytes
    if (record.pending.size === 0) this.parts.peers.stopRetries(record)
  }

  /** Drops what nobody waits for from the head of the queue, up to the first message that somebody does wait for. */
  dropDiscardablePendingPrefix(peer: string, record: PeerTransport, onlyExpired: boolean, reason: string): number {
    const now = this.parts.clock.monotonic()
    let dropped = 0
    for (const entry of [...record.pending.values()]) {
      // Stops instead of skipping ahead, so that a message somebody waits for keeps all its
      // successors in place.
      if (!isDiscardable(entry)) break
      const isSkip = isTransportSkipPayload(entry.envelope.payload)
      // Placeholders go at any age, whereas with onlyExpired a push must first reach its maximum
      // age.
      if (onlyExpired && !isSkip && now - entry.enqueuedAt < TRANSPORT_PENDING_PUSH_MAX_AGE_MS) break
      this.removePendingEntry(peer, record, entry)
      dropped++
    }
    if (dropped > 0)
      this.parts.log.warn(
        `dropped ${dropped} discardable pending frame(s) (best-effort push / transport-skip) for peer ${peer.slice(0, 8)} ${reason}`,
      )
    return dropped
  }

  /** Gives the whole queue up; whoever waits for an answer hears of it. */
  abandonReliablePending(peer: string, reason: string): void {
    const { peers, requests, routes, scheduler } = this.parts
    const error = new DeviceLinkError('NOT_CONNECTED', reason)
    scheduler.cancel(peer, error)
    const record = peers.find(peer)
    if (record) {
      peers.stopRetries(record)
      // The routes are settled while the entries still exist, as their ids are gone after the
      // clear. The next sequence number is left alone, so numbering continues after an abandoned
      // queue.
      for (const entry of record.pending.values()) routes.settle(peer, entry.envelope.id)
      record.pending.clear()
      record.pendingBytes = 0
    }
    // Comes last, so that whoever reacts to the failure finds the queue already empty.
    requests.failReliable(peer, error)
  }

  private enqueue(peer: string, record: PeerTransport, envelope: DeviceLinkEnvelope, now: number): void {
    const { challenges, inboundChannels, log, peers, retries, stalls, timing, writer } = this.parts
    const oldest = oldestPending(record)
    const staleMs = timing.stalledLinkPendingMaxAgeMs
    const isStalled = oldest !== undefined && now - oldest.enqueuedAt > staleMs
    // Age alone is not enough: on a ready link the retry passes deal with an old head, and only a
    // link that is down as well loses its queue.
    if (isStalled && record.sendPhase !== 'ready') {
      log.warn(
        `abandoning ${record.pending.size} stalled reliable frame(s) for peer ${peer.slice(0, 8)} (link down > ${staleMs}ms)`,
      )
      this.abandonReliablePending(peer, 'reliable link stalled; pending abandoned')
    }
    // The number is only borrowed until nextSeq moves on below. If preparing, the gate or the room
    // check throws, the next message gets the same one.
    const seq = record.nextSeq
    const baseBefore = transportBaseSeq(record)
    const prepared = writer.prepare(record, envelope, seq)
    const bytes = this.measurePendingReservation(record, envelope, seq, prepared)
    // Has to run before makeRoom: a full socket throws here, and older messages would otherwise
    // have been dropped for one that is refused anyway.
    const gate = this.gateFor(peer, record, seq, bytes, prepared)
    if (!this.hasRoom(record, bytes) && !this.makeRoom(peer, record, envelope, bytes)) {
      this.warnSendBacklog(peer, record, 'full', now)
      throw new DeviceLinkError('BACKPRESSURE', `reliable transport buffer is full for peer ${peer.slice(0, 8)}`)
    }
    const answered = envelope.kind === 'invoke-result' ? inboundChannels.get(peer, envelope.id as string) : undefined
    const entry: ReliablePendingEntry = {
      seq,
      envelope,
      bytes,
      frames: prepared.frames.length,
      attempts: 0,
      lastSentAt: 0,
      firstSentAt: undefined,
      sent: false,
      enqueuedAt: now,
      relaySigningSession: challenges.signingSession,
      lastBlockedBy: gate,
      diagChannel: backlogLabel(envelope, answered),
      path: undefined,
    }
    record.pending.set(seq, entry)
    record.pendingBytes += bytes
    record.nextSeq = seq + 1
    this.warnSendBacklog(peer, record, 'high', now)
    if (bytes >= LARGE_ENTRY_BYTES)
      stalls.record('send', {
        outcome: 'queued',
        request: diagnosticRef(envelope.id),
        dst: diagnosticRef(peer),
        channel: entry.diagChannel,
        seq,
        bytes,
        transport: this.parts.diagnostics.transportDiagnostic(peer),
      })
    if (gate === undefined) this.firstWrite(peer, record, entry, prepared)
    // Tells the later passes for unsent entries that there is something to find; without it they
    // would return at once.
    if (!entry.sent) record.mayHaveUnsent = true
    if (!isSendReady(record)) return
    // Making room can drop entries from the head and move the base, which may let waiting messages
    // through. An unsent predecessor is reason enough for a pass too, as it has to leave before
    // this one.
    const isBaseMoved = transportBaseSeq(record) !== baseBefore && baseBefore < seq
    if (isBaseMoved || record.pending.get(seq - 1)?.sent === false) retries.retryPending(peer, { onlyUnsent: true })
    if (record.pending.size > 0) retries.ensureRetryTimer(peer)
    else peers.stopRetries(record)
  }

  private firstWrite(peer: string, record: PeerTransport, entry: ReliablePendingEntry, prepared: PreparedFrames): void {
    const { log, retries, writer } = this.parts
    try {
      retries.countRecovery(record, writer.sendReliableFrames(peer, record, entry, prepared))
    } catch (error) {
      // Part of the message may be on its way, so its number is taken. The entry stays queued for
      // the retries and the caller sees no error.
      if (entry.sent) {
        log.debug(`reliable transport initial send interrupted for ${peer.slice(0, 8)}`, error)
        return
      }
      this.removePendingEntry(peer, record, entry)
      // The number is free again unless a later message already follows it.
      if (record.nextSeq === entry.seq + 1) record.nextSeq = entry.seq
      throw error
    }
  }

  /** What keeps a new message from being written at once; throws when the socket is full, before anything is queued. */
  private gateFor(
    peer: string,
    record: PeerTransport,
    seq: number,
    bytes: number,
    prepared: PreparedFrames,
  ): SendGate | undefined {
    // The checks run from the link inwards and the first that applies is recorded as the reason
    // for waiting. Undefined means that enqueue writes the message immediately.
    const { direct, relay, retries, writer } = this.parts
    const frames = prepared.frames.length
    if (!isSendReady(record)) return 'link'
    // With a full queue the window is not reported, so the checks below still run and the socket
    // test can refuse the message before anything is dropped for it.
    if (!isInReceiveWindow(record, seq) && this.hasRoom(record, bytes)) return 'receive-window'
    if (retries.isHeldByRecovery(record, frames)) return 'recovery-ack'
    // Ahead of an older one that still waits, it would only wait at the other end.
    const before = record.pending.get(seq - 1)
    // The reason is inherited, so a whole run of waiting messages shows what holds up its first
    // one.
    if (before && !before.sent) return before.lastBlockedBy ?? 'socket'
    // A usable direct channel bypasses both the relay budget and the socket's capacity.
    if (direct.usableChannel(peer)) return undefined
    if (!writer.hasRelayBudget(peer, frames)) return 'relay-budget'
    if (this.parts.connection.isOnline) relay.assertWebSocketCapacity(prepared.bytes)
    return undefined
  }

  /** An invoke can always turn into an empty placeholder without outgrowing its place. */
  private measurePendingReservation(
    record: PeerTransport,
    envelope: DeviceLinkEnvelope,
    seq: number,
    prepared: PreparedFrames,
  ): number {
    const { data = '' } = (prepared.frames[0]?.frame.payload ?? {}) as { data?: string }
    // Only a short invoke needs the second measurement. If it takes 90 bytes and its placeholder
    // 130, then 130 are reserved, and skipEntry later cannot push the queue over its limit.
    if (envelope.kind !== 'invoke' || data.length > SKIP_LENGTH) return prepared.bytes
    const skip = { ...envelope, payload: makeTransportSkipPayload() }
    return Math.max(prepared.bytes, this.parts.writer.prepare(record, skip, seq).bytes)
  }

  private hasRoom(record: PeerTransport, bytes: number): boolean {
    // The new message is not counted yet, so the count must be below its limit, while the bytes
    // may reach theirs exactly.
    return (
      record.pending.size < MAX_TRANSPORT_PENDING_MESSAGES && record.pendingBytes + bytes <= MAX_TRANSPORT_PENDING_BYTES
    )
  }

  private makeRoom(peer: string, record: PeerTransport, envelope: DeviceLinkEnvelope, bytes: number): boolean {
    // How much may be sacrificed depends on the newcomer: a result clears the whole discardable
    // head, a coalescible push only as much as it needs, and anything else just placeholders and
    // expired pushes.
    if (envelope.kind === 'invoke-result')
      this.dropDiscardablePendingPrefix(peer, record, false, 'to make room for invoke-result')
    else if (isCoalesciblePushEnvelope(envelope)) this.dropOldestDiscardableForPushAdmission(peer, record, bytes)
    else this.dropDiscardablePendingPrefix(peer, record, true, 'after pending push TTL expiry')
    return this.hasRoom(record, bytes)
  }

  /** The newest state wins over older ones that still wait. */
  private dropOldestDiscardableForPushAdmission(peer: string, record: PeerTransport, bytes: number): void {
    for (const entry of [...record.pending.values()]) {
      if (this.hasRoom(record, bytes)) break
      const { envelope } = entry
      // The first entry that is neither a placeholder nor coalescible ends the search, even if
      // there is still no room; makeRoom then reports failure and the new push is refused.
      if (!isTransportSkipPayload(envelope.payload) && !isCoalesciblePushEnvelope(envelope)) break
      this.removePendingEntry(peer, record, entry)
      record.pushAdmissionDropCount++
    }
    const now = this.parts.clock.monotonic()
    // Zero means nothing was reported yet, so the first drop is logged at once. Later ones add up
    // until 5 seconds have passed: after a report at 1,000, the next can come at 6,000.
    const isDue = record.pushAdmissionDropLogAt === 0 || now - record.pushAdmissionDropLogAt >= PUSH_DROP_REPORT_MS
    if (record.pushAdmissionDropCount === 0 || !isDue) return
    this.parts.log.warn(
      `dropped ${record.pushAdmissionDropCount} oldest discardable pending frame(s) for peer ${peer.slice(0, 8)} latest-wins push admission (aggregated since last report)`,
    )
    record.pushAdmissionDropCount = 0
    record.pushAdmissionDropLogAt = now
  }

  private warnSendBacklog(peer: string, record: PeerTransport, level: BacklogLevel, now: number): void {
    // A full queue is worth a warning by itself; only the high level has to be confirmed first.
    if (level === 'high' && !isHighBacklog(record)) return
    const { backlog, log, peers } = this.parts
    if (backlog[level].shouldWarn(peer, now)) log.warn(summarizeBacklog(peer, peers.peerTransport, level))
  }
}

/**
 * Wider than the test for push admission: here a push of any sort may go, there only a coalescible
 * one.
 */
const isDiscardable = ({ envelope }: ReliablePendingEntry): boolean =>
  envelope.kind === 'push' || isTransportSkipPayload(envelope.payload)
