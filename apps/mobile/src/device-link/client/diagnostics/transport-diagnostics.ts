/*
 * Turns the live state of peer links into log lines and plain snapshots, reading peer records, the
 * clock, the relay connection and direct channels at the moment of the call. startRecovery puts a
 * trace on the peer's record, and logRecoveryStage looks for it there, so a stage reported without
 * a trace is not logged. describeReliableTimeout gives the detailed picture from
 * transportDiagnostic to the stall log and returns a one-line summary to its caller. The trace,
 * with its stages and its line count, is the one piece of state written here.
 */
import { channelOf } from 'tamber-shared/envelope'
import type { ClientParts } from '../client-parts'
import type { PeerLinkSnapshot } from '../client-types'
import { recoveryPassBudget } from '../relay/reconnect-policy'
import { oldestPending, type PeerTransport } from '../streams/peer-transport'
import { isBacklogChannel } from './backlog-warnings'
import { diagnosticRef } from './stall-diagnostics'

/**
 * A stage reported later than this after its trace began ends the trace instead of being logged.
 */
const TRACE_MS = 30_000
/**
 * One allowance per trace for repeatable stages together, not one for each stage name.
 */
const MAX_PROGRESS_LINES = 8
const MAX_HEAD = 3
const MAX_RECEIVE = 2
const MAX_PEERS = 3

type Fields = Record<string, string | number | boolean | null | undefined>
/**
 * Unlike diagnosticRef this does not check the form of the id: it cuts to 8 characters whatever it
 * is given.
 */
const short = (id: string | null | undefined) => id?.slice(0, 8) ?? 'none'
const line = (fields: Fields) =>
  Object.entries(fields)
    .map(([key, value]) => `${key}=${value}`)
    .join(' ')
/**
 * Entries before bytes: three pending entries of 1500 bytes each read as "3/4500".
 */
const queue = (record: PeerTransport) => `${record.pending.size}/${record.pendingBytes}`

/** Tells the log how a link recovers and where its traffic stands, in short ids and known channel names only. */
export class TransportDiagnostics {
  private readonly parts: ClientParts

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  /** How each computer is reached now, for a person who asks why it is slow. */
  snapshots(): PeerLinkSnapshot[] {
    const { clock, direct, peers } = this.parts
    const now = clock.monotonic()
    // A time of 0 counts as unset, like null. With now at 5000 and a time of 3200 the result is
    // 1800.
    const ago = (at: number | null | undefined) => (at ? Math.round(now - at) : null)
    return [...peers.peerTransport]
      .filter(([, record]) => record.reliable)
      .map(([deviceId, record]) => ({
        deviceId,
        path: direct.channelOf(deviceId) ? 'direct' : 'relay',
        rttMs: record.rtt.srttMs === null ? null : Math.round(record.rtt.srttMs),
        open: record.sendPhase === 'ready' && record.receiveReady,
        sentAgoMs: ago(record.lastBusinessSentAt),
        receivedAgoMs: ago(record.lastBusinessReceivedAt),
      }))
  }

  /**
   * Replaces a trace that is still there, so stages already logged for the earlier request can be
   * logged again. The epoch ties the trace to the present relay connection.
   */
  startRecovery(record: PeerTransport, requestId: string): void {
    record.recoveryTrace = {
      requestId,
      startedAt: this.parts.clock.monotonic(),
      connectionEpoch: this.parts.connection.epoch,
      stages: new Set(),
      ackProgressLogs: 0,
      replayThroughSeq: null,
    }
  }

  /**
   * With once, a stage name is logged a single time per trace; without it, the line counts against
   * the shared allowance. The detail is appended as it stands, so a caller must bring its own
   * leading space.
   */
  logRecoveryStage(peer: string, stage: string, detail = '', once = true): void {
    const record = this.parts.peers.find(peer)
    const trace = record?.recoveryTrace
    if (!record || !trace) return
    const elapsedMs = this.parts.clock.monotonic() - trace.startedAt
    // No timer ends a trace: it is dropped here, by the first report that comes too late or under
    // another connection epoch. A report at exactly 30000 ms is still logged.
    if (elapsedMs > TRACE_MS || trace.connectionEpoch !== this.parts.connection.epoch) {
      record.recoveryTrace = null
      return
    }
    if (once ? trace.stages.has(stage) : trace.ackProgressLogs >= MAX_PROGRESS_LINES) return
    if (once) trace.stages.add(stage)
    else trace.ackProgressLogs++
    const fields = line({
      dst: short(peer),
      stage,
      elapsedMs: elapsedMs.toFixed(1),
      request: short(trace.requestId),
      conn: trace.connectionEpoch,
      link: record.linkGeneration,
      pending: queue(record),
    })
    this.parts.log.debug(`device-link recovery-stage ${fields}${detail}`)
  }

  logRecoverySend(peer: string, record: PeerTransport, trigger: string, duplicateOpen: boolean): void {
    const fields = line({
      dst: short(peer),
      trigger,
      pending: queue(record),
      recoveryFrames: `${record.recoveryFramesSent}/${recoveryPassBudget(this.parts.timing)}`,
      needsAck: record.recoveryNeedsAck,
      duplicateOpen,
      stream: short(record.streamId),
      conn: this.parts.connection.epoch,
    })
    this.parts.log.info(`device-link recovery ${fields}`)
  }

  /**
   * With an acknowledgement number the line shows that number in place of the queue. The test is
   * for undefined, so an ack of 0 is shown too.
   */
  recoveryInfo(peer: string, record: PeerTransport, trigger: string, requestId: string, ack?: number): void {
    const fields = line({
      dst: short(peer),
      trigger,
      ...(ack === undefined ? { pending: queue(record) } : {}),
      stream: short(record.streamId),
      request: short(requestId),
      ...(ack === undefined ? {} : { ack }),
      conn: this.parts.connection.epoch,
    })
    this.parts.log.info(`device-link recovery ${fields}`)
  }

  describeReliableTimeout(peer: string, seq: number): string {
    // Recorded before the peer is looked up, so a timeout for a peer without a record still
    // reaches the stall log.
    this.parts.stalls.record('ack', { dst: diagnosticRef(peer), seq, transport: this.transportDiagnostic(peer) })
    const conn = this.parts.connection.epoch
    const record = this.parts.peers.find(peer)
    if (!record) return line({ dst: short(peer), seq, peer: 'missing', conn })
    // The entry may have left the queue by now. The oldest pending one then stands in, so kind,
    // request, attempts and age can belong to another number than the seq in the same line.
    const entry = record.pending.get(seq) ?? oldestPending(record)
    const channel = entry && channelOf(entry.envelope)
    // When nothing is pending, attempts and ageMs are -1, which keeps them apart from a real 0.
    return line({
      dst: short(peer),
      seq,
      kind: entry?.envelope.kind ?? 'missing',
      channel: isBacklogChannel(channel) ? channel : 'unknown',
      request: short(entry?.envelope.id),
      attempts: entry?.attempts ?? -1,
      sent: entry?.sent ?? false,
      ageMs: entry ? Math.round(this.parts.clock.monotonic() - entry.enqueuedAt) : -1,
      pending: queue(record),
      ack: record.highestAckSeq,
      next: record.nextSeq,
      send: record.sendPhase,
      receive: record.receiveReady,
      stream: short(record.streamId),
      remoteStream: short(record.remoteStreamId),
      recovery: `${record.recoveryNeedsAck}/${record.recoveryFramesSent}`,
      conn,
    })
  }

  /**
   * Works without a record as well: the phase is then 'absent', the numbers ack and next are null,
   * and the lists are empty.
   */
  transportDiagnostic(peer: string): Record<string, unknown> {
    const { clock, connection, direct, peers, relay } = this.parts
    const record = peers.find(peer)
    const now = clock.monotonic()
    // Other peers with pending bytes are listed because they share the relay socket. Those with
    // the most relay bytes come first, total bytes break a tie, and the ones past MAX_PEERS are
    // merely counted.
    const others = [...peers.peerTransport]
      .filter(([id, other]) => id !== peer && other.pendingBytes > 0)
      .map(([id, other]) => {
        let relayBytes = 0
        // Entries without a path yet count as relay load: 500 bytes on the direct path and 800
        // unsent give 800 relay bytes.
        for (const entry of other.pending.values()) if (entry.path !== 'direct') relayBytes += entry.bytes
        return { peer: diagnosticRef(id), pending: other.pending.size, bytes: other.pendingBytes, relayBytes }
      })
      .sort((a, b) => b.relayBytes - a.relayBytes || b.bytes - a.bytes)
    return {
      stream: diagnosticRef(record?.streamId),
      relay: connection.status,
      socketBytes: relay.bufferedBytes,
      directBytes: direct.channelOf(peer)?.bufferedAmount ?? null,
      sendPhase: record?.sendPhase ?? 'absent',
      ack: record?.highestAckSeq ?? null,
      next: record?.nextSeq ?? null,
      pending: record?.pending.size ?? 0,
      bytes: record?.pendingBytes ?? 0,
      head: [...(record?.pending.values() ?? [])].slice(0, MAX_HEAD).map((entry) => ({
        seq: entry.seq,
        request: diagnosticRef(entry.envelope.id),
        channel: entry.diagChannel ?? 'unknown',
        bytes: entry.bytes,
        path: entry.path ?? 'unsent',
        sent: entry.sent,
        ageMs: Math.round(now - entry.enqueuedAt),
        attempts: entry.attempts,
        gate: entry.lastBlockedBy ?? 'none',
      })),
      receive: [...(record?.receive ?? [])].slice(0, MAX_RECEIVE).map(([id, stream]) => ({
        stream: diagnosticRef(id),
        delivered: stream.lastDeliveredSeq,
        delivering: stream.deliveringSeq,
        firstReady: lowest(stream.ready.keys()),
        firstAssembly: lowest(stream.assemblies.keys()),
        ready: stream.ready.size,
        assembling: stream.assemblies.size,
        bytes: stream.bufferedBytes,
      })),
      otherPeers: others.slice(0, MAX_PEERS),
      omittedPeers: Math.max(0, others.length - MAX_PEERS),
    }
  }
}

/**
 * Map keys come in order of insertion, not of size, so the whole sequence is scanned: 7, 5, 9
 * gives 5. An empty one gives null.
 */
function lowest(numbers: Iterable<number>): number | null {
  let least: number | null = null
  for (const number of numbers) if (least === null || number < least) least = number
  return least
}
