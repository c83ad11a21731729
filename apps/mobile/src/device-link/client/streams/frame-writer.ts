/*
 * Turns a pending message into frames and writes them, trying the direct path first and the relay
 * second. Before a write come checks of the signing identity, the request's deadline and the
 * peer's receive window; the relay adds its own gates for connection, link, congestion and socket
 * fill. A held entry usually has the reason in `lastBlockedBy` and stays pending for a later
 * attempt. Budgets are asked first, taken just before the relay write, and refunded for what did
 * not go out. A successful write updates the entry's attempts and times, which retries and
 * acknowledgements build on.
 */
import type { DirectPath } from 'tamber-shared/direct-link/types'
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { encodeMeasuredFrames, type MeasuredFrame, retransmitBaseMs } from 'tamber-shared/reliable-frames'
import { MAX_TRANSPORT_WEBSOCKET_BUFFERED_BYTES } from 'tamber-shared/reliable-transport'
import type { ClientParts } from '../client-parts'
import { DeviceLinkError } from '../device-link-error'
import { DIRECT_PATH_HIGH_WATER_BYTES } from '../direct/direct-limits'
import { retryIntervalOf } from '../relay/reconnect-policy'
import type { WireText } from '../relay/relay-writer'
import {
  isInReceiveWindow,
  oldestPending,
  type PeerTransport,
  type ReliablePendingEntry,
  type SendGate,
  transportBaseSeq,
} from './peer-transport'
import { CongestionSendBudget } from './send-budgets'

export const SOCKET_LOW_WATER_BYTES = 131_072
const SOCKET_SOFT_LIMIT_BYTES = 524_288
const SOCKET_HEADROOM_BYTES = 65_536
/**
 * Local budget is counted in these units, rounded up: 200,000 bytes take 4.
 */
const BUDGET_UNIT_BYTES = 65_536
const SLOW_SEND_MS = 250

interface PreparedFrame extends WireText {
  frame: DeviceLinkEnvelope
}
/** The frames of one message as they stand at one base. */
export interface PreparedFrames {
  baseSeq: number
  frames: PreparedFrame[]
  bytes: number
}

/** Writes a pending entry's frames over the direct path or the relay, or says what holds them back. */
export class FrameWriter {
  private readonly parts: ClientParts
  /**
   * Counts frames while the relay is congested; the local budget below counts byte units while
   * this socket is under pressure. A write can draw on both.
   */
  private readonly congestionBudget = new CongestionSendBudget()
  private readonly localBudget = new CongestionSendBudget()
  /** The relay socket holds more than it can pass on soon: writes are metered until it is nearly empty. */
  localPressure = false

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  prepare(record: PeerTransport, envelope: DeviceLinkEnvelope, seq: number): PreparedFrames {
    // The base is never above the message's own number, even when the record's base has moved past
    // it.
    const baseSeq = Math.min(seq, transportBaseSeq(record))
    let measured: MeasuredFrame[]
    try {
      measured = encodeMeasuredFrames(envelope, record.streamId, seq, baseSeq)
    } catch (error) {
      throw new DeviceLinkError('PAYLOAD_TOO_LARGE', (error as Error).message)
    }
    const prepared: PreparedFrames = { baseSeq, frames: [], bytes: 0 }
    for (const { frame, extraBytes } of measured) {
      // Size is measured on the wire form, and the text is kept so that the relay writer can be
      // handed it with the frame.
      const text = JSON.stringify(this.parts.relay.toWire(frame))
      // Everything around the data is ids and numbers.
      const bytes = text.length + extraBytes
      prepared.frames.push({ frame, text, bytes })
      prepared.bytes += bytes
    }
    return prepared
  }

  /** Frames written now; 0 leaves the reason in the entry's gate. */
  sendReliableFrames(peer: string, record: PeerTransport, entry: ReliablePendingEntry, known?: PreparedFrames): number {
    const { challenges, direct, requests, sends } = this.parts
    const session = challenges.signingSession
    // An entry queued under another signing session is not sent under the new one: it is skipped
    // and its request, if there is one, is rejected.
    if (entry.relaySigningSession !== session) {
      entry.relaySigningSession = session
      const request = requests.find(entry.envelope.id as string)
      sends.skipEntry(peer, record, entry)
      request?.reject(new DeviceLinkError('NOT_CONNECTED', 'relay signing identity changed'))
      return 0
    }
    if (entry.envelope.kind === 'invoke' && requests.find(entry.envelope.id as string)?.expireIfOverdue()) return 0
    // Applies to first sends only. A message already sent may go again whatever the window says
    // now.
    if (!entry.sent && !isInReceiveWindow(record, entry.seq)) return blocked(entry, 'receive-window')
    // Frames carry the base they were encoded with. If it was 5 and is 8 by now, they are encoded
    // anew.
    const isFresh = known !== undefined && known.baseSeq === Math.min(entry.seq, transportBaseSeq(record))
    const prepare = () => (isFresh ? known : this.prepare(record, entry.envelope, entry.seq))
    const channel = direct.usableChannel(peer)
    if (channel) {
      const written = this.sendReliableFramesDirect(peer, record, entry, prepare(), channel)
      // Compared with null on purpose: 0 means the direct path holds the entry back, and falling
      // through would send it over the relay as well.
      if (written !== null) return written
      // Its entries came back to the relay, which carries them in order.
      const oldest = oldestPending(record)
      // If an older message is still unsent, this one must not overtake it.
      if (oldest && oldest !== entry && !oldest.sent) return 0
    }
    // Before the work of encoding: a crowded socket is asked again with every acknowledgement.
    const gate = this.relayGate(peer, entry)
    return gate ? blocked(entry, gate) : this.writeRelay(peer, record, entry, prepare())
  }

  /** Whether the relay would take this many frames of the peer now. */
  hasRelayBudget(peer: string, frames: number): boolean {
    const { clock, health, peers } = this.parts
    // Only asks; the budget is taken in `writeRelay`. Without congestion there is no limit.
    if (!health.isCongested) return true
    return this.congestionBudget.canTake(peer, frames, peers.readyPeers(), clock.monotonic())
  }

  /** Keeps the socket's own queue short, so that what is urgent never waits behind megabytes. */
  canWriteReliableBytes(bytes: number): boolean {
    const buffered = this.parts.relay.bufferedBytes
    // Pressure starts and ends at different fills, so it does not flicker. With 300,000 bytes
    // buffered, another 300,000 pass the soft limit and switch it on. It stays on at 200,000
    // buffered and ends at 131,072 or less.
    const pressure =
      buffered > SOCKET_LOW_WATER_BYTES && (this.localPressure || buffered + bytes > SOCKET_SOFT_LIMIT_BYTES)
    if (pressure !== this.localPressure) {
      this.localPressure = pressure
      if (!pressure) this.localBudget.reset()
      // Runs after the flag is set, so timers are armed for the new state.
      this.parts.retries.rearmTimers()
    }
    if (buffered + bytes <= SOCKET_SOFT_LIMIT_BYTES) return true
    const most = MAX_TRANSPORT_WEBSOCKET_BUFFERED_BYTES - SOCKET_HEADROOM_BYTES
    // A message larger than the soft limit could otherwise never go. It may pass while the socket
    // is nearly empty, as long as the headroom below the hard limit stays free.
    return buffered <= SOCKET_LOW_WATER_BYTES && buffered + bytes <= most
  }

  /** A new socket starts empty. */
  resetLocalPressure(): void {
    this.localPressure = false
    this.localBudget.reset()
  }

  resetBudgets(): void {
    this.resetLocalPressure()
    this.congestionBudget.reset()
  }

  /** What keeps the relay from taking the entry now; throws when its socket is full. */
  private relayGate(peer: string, entry: ReliablePendingEntry): SendGate | undefined {
    const { challenges, clock, connection, peers, relay } = this.parts
    if (!connection.isOnline) return 'socket'
    if (!challenges.isReadyFor(peer)) return 'link'
    if (!this.hasRelayBudget(peer, entry.frames)) return 'relay-budget'
    relay.assertWebSocketCapacity(entry.bytes)
    // Has to come before `localPressure` is read, because this call brings the flag up to date.
    if (!this.canWriteReliableBytes(entry.bytes)) return 'socket'
    if (!this.localPressure) return undefined
    const units = Math.ceil(entry.bytes / BUDGET_UNIT_BYTES)
    return this.localBudget.canTake(peer, units, peers.readyPeers(), clock.monotonic()) ? undefined : 'socket-budget'
  }

  private writeRelay(
    peer: string,
    record: PeerTransport,
    entry: ReliablePendingEntry,
    { frames, bytes }: PreparedFrames,
  ): number {
    const { clock, health, log, peers, relay } = this.parts
    const { congestionBudget, localBudget } = this
    const count = frames.length
    // Read once: the refund below must match what was taken, even if the congestion state changes
    // during the write.
    const isCongested = health.isCongested
    const units = this.localPressure ? Math.ceil(bytes / BUDGET_UNIT_BYTES) : 0
    if (isCongested) congestionBudget.take(peer, count, peers.readyPeers(), clock.monotonic())
    if (units > 0) localBudget.take(peer, units, peers.readyPeers(), clock.monotonic())

    let written = 0
    let writtenBytes = 0
    try {
      for (const prepared of frames) {
        relay.sendRoutedEnvelope(prepared.frame, record.linkGeneration, true, prepared)
        // Set per frame, so an entry interrupted midway already counts as sent.
        entry.sent = true
        written++
        writtenBytes += prepared.bytes
      }
    } catch (error) {
      // With nothing written the caller gets the error; after a partial write it gets the number
      // of frames that went out. The refund below runs in both cases.
      if (written === 0) throw error
      log.debug(`reliable transport send interrupted after ${written} frame(s) for seq=${entry.seq}`, error)
    } finally {
      if (isCongested && written < count) congestionBudget.refund(peer, count - written)
      const used = Math.ceil(writtenBytes / BUDGET_UNIT_BYTES)
      // For 200,000 bytes 4 units were taken. If the write stops after 70,000, 2 are used and 2 go
      // back.
      if (units > used) localBudget.refund(peer, units - used)
      this.noteReliableWrite(peer, record, entry, written, 'relay')
    }
    return written
  }

  /** Null when the direct path was dropped before anything went out on it. */
  private sendReliableFramesDirect(
    peer: string,
    record: PeerTransport,
    entry: ReliablePendingEntry,
    { frames, bytes }: PreparedFrames,
    channel: DirectPath,
  ): number | null {
    const { clock, direct, log, relay, requests, timing } = this.parts
    relay.assertTransportAllowed()
    const buffered = channel.bufferedAmount
    // An empty channel takes a message of whatever size; otherwise one above the high-water mark
    // would wait forever.
    if (buffered > 0 && buffered + bytes > DIRECT_PATH_HIGH_WATER_BYTES) {
      const now = clock.monotonic()
      const wait = record.directBufferWait
      // A new channel or a shrinking buffer is progress and starts the wait afresh.
      if (wait?.channel !== channel || buffered < wait.bytes) {
        record.directBufferWait = { channel, bytes: buffered, since: now }
        return blocked(entry, 'direct-buffer')
      }
      // The buffer may have grown since. Raising the mark lets a later fall from this level count
      // as progress.
      wait.bytes = buffered
      // No drain for one retransmit interval means the path is stuck; it is dropped and null sends
      // the entry to the relay.
      if (now - wait.since < retransmitBaseMs(record.rtt, retryIntervalOf(timing)))
        return blocked(entry, 'direct-buffer')
      direct.detachDirectPath(peer, 'buffer-timeout')
      return null
    }
    record.directBufferWait = undefined
    let written = 0
    try {
      for (const { frame } of frames) {
        relay.assertTransportAllowed()
        channel.send(JSON.stringify(frame))
        written++
      }
    } catch (error) {
      log.debug(`device-link direct send failed dst=${peer.slice(0, 8)} seq=${entry.seq} frames=${written}`, error)
    }
    if (written === 0) {
      direct.detachDirectPath(peer, 'send-failed')
      return null
    }
    requests.find(entry.envelope.id as string)?.noteFirstWrite()
    this.noteReliableWrite(peer, record, entry, written, 'direct')
    if (written === frames.length) return written
    direct.detachDirectPath(peer, 'send-failed')
    // Some frames are out, so the attempt was noted above and the entry is marked sent. Returning
    // 0 rather than null keeps the relay from repeating the message right away.
    return 0
  }

  private noteReliableWrite(
    peer: string,
    record: PeerTransport,
    entry: ReliablePendingEntry,
    frames: number,
    path: 'relay' | 'direct',
  ): void {
    if (frames < 1) return
    const { clock, diagnostics, health, log, relay } = this.parts
    const now = clock.monotonic()
    const { kind, id } = entry.envelope
    const isAnswer = kind === 'invoke-result'
    // `attempts` is not yet raised here, so a value above 0 means this write is a resend.
    if ((kind === 'invoke' || isAnswer) && (entry.attempts > 0 || now - entry.enqueuedAt >= SLOW_SEND_MS)) {
      const age = `${entry.attempts > 0 ? 'ageMs' : 'queueMs'}=${Math.round(now - entry.enqueuedAt)}`
      log.debug(
        `device-link send timing kind=${kind} request=${id?.slice(0, 8) ?? 'none'} dst=${peer.slice(0, 8)} seq=${entry.seq} path=${path} ${age} attempt=${entry.attempts + 1} frames=${frames} bytes=${entry.bytes} pending=${record.pending.size} congestion=${health.congestionCloseStreak} lastBlockedBy=${entry.lastBlockedBy ?? 'none'} socketBufferedBytes=${relay.bufferedBytes}`,
      )
    }
    entry.lastBlockedBy = undefined
    entry.sent = true
    entry.path = path
    // Keeps the time of the first write across resends; it is monotonic, unlike `lastSentAt`, so
    // the two must not be subtracted from each other.
    entry.firstSentAt ??= now
    entry.attempts++
    entry.lastSentAt = clock.now()
    if (!record.recoveryTrace) return
    const detail = ` seq=${entry.seq} frames=${frames}`
    diagnostics.logRecoveryStage(peer, 'first-reliable-write', detail)
    if (isAnswer) diagnostics.logRecoveryStage(peer, 'first-response-write', detail)
  }
}

function blocked(entry: ReliablePendingEntry, gate: SendGate): 0 {
  entry.lastBlockedBy = gate
  return 0
}
