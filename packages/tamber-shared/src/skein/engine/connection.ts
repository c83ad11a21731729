import type { Clock, Timer } from '../../clock.ts'
import { Acknowledgements } from './acknowledgements.ts'
import { ByteWriter } from './bytes.ts'
import type { ConnectionState } from './engine-types.ts'
import { DATA_HEAD_BYTES, type PacketFrame, readFrames, writeClose, writeData, writeToken } from './frames.ts'
import { Notices } from './notices.ts'
import { PACKET_EXTRA_BYTES, type PacketCipher } from './packet-cipher.ts'
import { type Path, Paths } from './paths.ts'
import { type Cargo, Recovery } from './recovery.ts'
import { SignsOfLife } from './signs-of-life.ts'
import { SIGNAL_STREAM, Streams } from './streams.ts'

const PROBES_BEFORE_DOUBT = 3
/** What a packet needs to be worth a piece of a stream. */
const MIN_DATA_BYTES = 64

export interface ConnectionOptions {
  id: number
  /** The other side's transport key, in hexadecimal digits. */
  remoteId: string
  isCaller: boolean
  cipher: PacketCipher
  /** By which the other side knows this connection. */
  peerNumber: number
  firstPath: Path
  clock: Clock
  randomBytes: (length: number) => Uint8Array
  onActivity(): void
  onSignal(bytes: Uint8Array): void
  onClosed(): void
}

/** Several ordered, complete streams between two devices, over whatever ways there are. */
export class Connection {
  readonly id: number
  readonly remoteId: string
  readonly isCaller: boolean
  readonly streams: Streams
  readonly paths: Paths
  isClosed = false
  private readonly options: ConnectionOptions
  private readonly recovery: Recovery
  private readonly acks = new Acknowledgements()
  private readonly notices: Notices
  private nextNumber = 0
  private readonly life: SignsOfLife
  /** The way by which the other side speaks now. */
  private heardOn: Path
  private timer: Timer | null = null
  private timerAt = Number.POSITIVE_INFINITY
  private wasFull = false
  private wasSettled = true

  constructor(options: ConnectionOptions) {
    const { id, remoteId, isCaller, firstPath, clock, randomBytes } = options
    this.options = options
    this.id = id
    this.remoteId = remoteId
    this.isCaller = isCaller
    this.streams = new Streams(isCaller)
    this.notices = new Notices(this.streams)
    this.paths = new Paths(firstPath, randomBytes)
    this.recovery = new Recovery(firstPath.maxBytes)
    this.life = new SignsOfLife(clock)
    this.heardOn = firstPath
    // The side that was called believes in the connection once something comes over it.
    this.notices.mustPing = isCaller
    this.pump()
  }

  // What the engine's owner does

  openStream(isInteractive: boolean): number {
    return this.streams.open(isInteractive)
  }
  write(stream: number, data: Uint8Array): number {
    const accepted = this.streams.write(stream, data)
    this.wasFull ||= accepted < data.length
    this.wasSettled = false
    this.pump()
    return accepted
  }
  finish(stream: number): void {
    this.streams.outgoing.get(stream)?.finish()
    this.wasSettled = false
    this.pump()
  }
  signal(bytes: Uint8Array): void {
    this.write(SIGNAL_STREAM, bytes)
  }
  takeState(): ConnectionState {
    const { events, data } = this.streams.take()
    if (this.notices.grant()) this.pump()
    const { kind, link } = this.paths.current
    return {
      events,
      data,
      path: { kind, ...(link && { link }) },
      rttUs: Math.round(this.recovery.smoothedRtt * 1_000),
      sent: this.nextNumber,
      received: this.acks.count,
      rotations: this.options.cipher.rotations,
      unacked: this.unacked,
      closed: this.isClosed,
    }
  }
  private get unacked(): number {
    const { outgoing } = this.streams
    return this.streams.unacked + [...outgoing.values()].filter(({ isEnding }) => isEnding).length
  }

  addPath(path: Path, isProven?: boolean): void {
    this.paths.add(path, this.options.clock.monotonic(), isProven)
    this.pump()
  }
  removePath(key: string): void {
    if (this.paths.remove(key)) this.onOtherPath()
    this.pump()
  }

  /** Resolves once the other side was heard, or the connection is over: after so long without a word it is. */
  prove(withinMs: number): Promise<void> {
    if (this.isClosed) return Promise.resolve()
    this.notices.mustPing = true
    this.pump()
    return this.life.next(withinMs, () => this.end())
  }

  /** Tells the other side, as far as it can hear. */
  close(): void {
    if (this.isClosed) return
    const packet = this.newPacket(this.paths.current)
    writeClose(packet)
    this.sendPacket(this.paths.current, packet, [])
    this.end()
  }
  end(): void {
    if (this.isClosed) return
    this.isClosed = true
    this.options.clock.clearTimeout(this.timer)
    this.life.settle()
    this.options.onClosed()
    this.options.onActivity()
  }

  // Receiving

  /** False when the datagram is not the other side's, or not new. */
  receive(path: Path, datagram: Uint8Array): boolean {
    const opened = this.isClosed ? null : this.options.cipher.unseal(datagram)
    const now = this.options.clock.monotonic()
    if (!opened || !this.acks.add(opened.number, now)) return false
    this.life.heard(now)
    this.recovery.onHeard()
    this.heardOn = path
    // The relay's ways are known: it could make up any number of them.
    if (path.kind !== 'relay') this.paths.add(path, now)
    try {
      const frames = readFrames(opened.text)
      if (frames.some(({ kind }) => kind !== 'ack')) this.acks.plan(opened.number, now)
      const isNews = frames.map((frame) => this.take(frame, path, now)).some(Boolean)
      if (this.isClosed) return true
      this.pump()
      if (isNews || this.hasEased()) this.options.onActivity()
    } catch {
      // It has the right key and breaks the rules: nothing that it says can be trusted to be whole.
      this.close()
    }
    return true
  }

  /** True when there is something for the engine's owner. */
  private take(frame: PacketFrame, path: Path, now: number): boolean {
    switch (frame.kind) {
      case 'ack':
        if (frame.ranges.some(({ first, last }) => first > last || last >= this.nextNumber)) throw new Error('bad ack')
        this.recovery.onAck(frame.ranges, frame.delayMs, now)
        this.streams.forgetFinished()
        return false
      case 'data':
        if (!this.streams.receive(frame.stream, frame.offset, frame.data, frame.isLast)) throw new Error('bad data')
        if (frame.stream !== SIGNAL_STREAM) return true
        for (const bytes of this.streams.takeSignals()) this.options.onSignal(bytes)
        this.notices.grant()
        return false
      case 'stream-limit': {
        const stream = this.streams.outgoing.get(frame.stream)
        if (stream) stream.limit = Math.max(stream.limit, frame.limit)
        return false
      }
      case 'total-limit':
        this.streams.totalLimit = Math.max(this.streams.totalLimit, frame.limit)
        return false
      case 'challenge': {
        const packet = this.newPacket(path)
        writeToken(packet, 'response', frame.token)
        this.sendPacket(path, packet, [])
        return false
      }
      case 'response':
        if (!this.paths.prove(frame.token)) return false
        this.onOtherPath()
        return true
      case 'close':
        this.end()
        return false
      case 'ping':
        return false
    }
  }
  private onOtherPath(): void {
    this.recovery.startAnew(this.paths.current.maxBytes)
  }
  /** Whoever writes or waits for the end has to know. */
  private hasEased(): boolean {
    const isSettled = this.unacked === 0
    const hasEased = this.wasFull || (isSettled && !this.wasSettled)
    this.wasFull = false
    this.wasSettled = isSettled
    return hasEased
  }

  // Sending

  /** Sends whatever may leave now. */
  private pump(): void {
    if (this.isClosed) return
    const now = this.options.clock.monotonic()
    for (const { path, token } of this.paths.takeQuestions(now)) {
      const packet = this.newPacket(path)
      writeToken(packet, 'challenge', token)
      this.sendPacket(path, packet, [])
    }
    while (this.recovery.hasRoom && this.sendNext(now));
    if (this.acks.dueAt <= now) {
      // Nobody confirms a confirmation: that this side's own way is dead would never be noticed.
      const packet = this.newPacket(this.heardOn)
      this.acks.write(packet, now)
      this.sendPacket(this.heardOn, packet, [])
    }
    this.arm(now)
  }

  private get hasNews(): boolean {
    return this.notices.any || this.streams.hasSegment
  }
  /** One packet with all that fits; false when there is nothing to say. */
  private sendNext(now: number): boolean {
    if (!this.hasNews) return false
    const path = this.paths.current
    const packet = this.newPacket(path)
    if (this.acks.dueAt < Number.POSITIVE_INFINITY) this.acks.write(packet, now)
    const cargo = this.notices.write(packet)
    while (packet.room >= DATA_HEAD_BYTES + MIN_DATA_BYTES) {
      const segment = this.streams.takeSegment(packet.room - DATA_HEAD_BYTES)
      if (!segment) break
      writeData(packet, segment)
      cargo.push(segment)
    }
    if (packet.at > 0) this.sendPacket(path, packet, cargo)
    return cargo.length > 0
  }

  private newPacket(path: Path): ByteWriter {
    return new ByteWriter(path.maxBytes - PACKET_EXTRA_BYTES)
  }
  private sendPacket(path: Path, packet: ByteWriter, cargo: Cargo[]): void {
    const number = this.nextNumber++
    const datagram = this.options.cipher.seal(this.options.peerNumber, number, packet.written())
    if (cargo.length > 0) this.recovery.onSent(number, datagram.length, cargo, this.options.clock.monotonic())
    path.send(datagram)
  }

  // Time

  private arm(now: number): void {
    const { clock } = this.options
    const deadline = Math.min(this.recovery.deadline, this.acks.dueAt, this.paths.deadline, this.life.askAt)
    if (this.timerAt <= deadline) return
    clock.clearTimeout(this.timer)
    this.timerAt = Math.max(deadline, now)
    this.timer = clock.setTimeout(() => this.onTimer(), Math.max(0, deadline - now))
  }
  private onTimer(): void {
    this.timer = null
    this.timerAt = Number.POSITIVE_INFINITY
    const now = this.options.clock.monotonic()
    if (this.life.isLost(now)) {
      this.end()
      return
    }
    if (this.life.takeQuestion(now)) this.notices.mustPing = true
    if (this.recovery.onDeadline(now)) {
      if (this.recovery.probes >= PROBES_BEFORE_DOUBT && this.paths.doubt(now)) {
        this.onOtherPath()
        this.options.onActivity()
      }
      // Two, since one may be lost as well.
      for (let packets = 0; packets < 2; packets++) {
        this.notices.mustPing ||= !this.hasNews
        this.sendNext(now)
      }
    }
    this.pump()
  }
}
