/*
 * Carries an ordered byte stream to one device over the streams of an engine, within a byte budget
 * that the owner keeps for all channels. Sending only queues a copy and wakes the owner, which
 * polls the engine, hands the state to receive and then calls flush to write the queue in slices.
 * The first byte of an incoming stream tells data from address lines. initialize has to finish
 * before the first flush, because it opens the data stream. Closing either drains through flush
 * and finish or goes straight to dispose, which gives back what is still reserved.
 */
import { type Clock, systemClock } from '../clock.ts'
import { ChannelEvents } from './channel-events.ts'
import { concatBytes, utf8 } from './encodings.ts'
import type { ConnectionState, PeerAddress, SkeinEngine } from './engine/engine-types.ts'
import { PeerCandidates } from './peer-candidates.ts'
import { SkeinError } from './skein-error.ts'

/** How much a socket keeps for all its peers together. */
export const MAX_CHANNEL_PENDING_BYTES = 8_388_608
const DATA_TAG = 'D'.charCodeAt(0)
const CONTROL_TAG = 'C'.charCodeAt(0)
const SLICE_BYTES = 65_536
/**
 * Together with the slice size this caps one flush at 512 KiB.
 */
const SLICES_AT_ONCE = 8
const MAX_STREAMS = 128
const DRAIN_MS = 2_000

export interface ChannelOwner {
  call: SkeinEngine['command']
  /** Throws when all channels together hold too much. */
  reserve(bytes: number): void
  release(bytes: number): void
  /** There is something to flush. */
  wake(id: number): void
  detach(id: number): void
}

/** An ordered stream of bytes to one device, and beside it one on which the two tell each other their addresses. */
export class NativeChannel {
  readonly id: number
  /** The other device's transport key, in hexadecimal digits. */
  readonly remoteId: string
  private readonly owner: ChannelOwner
  private readonly clock: Clock
  private readonly local: PeerAddress[]
  private readonly events = new ChannelEvents()
  private readonly candidates = new PeerCandidates()
  private dataStream = 0
  /** What the other side opened, with the tag that its first byte gave it. */
  private readonly streams = new Map<number, number | null>()
  private queue: { bytes: Uint8Array; offset: number }[] = []
  private queuedBytes = 0
  private state: ConnectionState | null = null
  /**
   * Zero until a draining close begins; flush reads anything above zero as leave to finish the
   * stream.
   */
  private closeDeadline = 0
  /**
   * The state that was current when the stream was finished; later states are told from it by
   * identity.
   */
  private finishedAt: ConnectionState | null = null
  private disposed = false

  constructor(owner: ChannelOwner, id: number, remoteId: string, local: PeerAddress[], clock: Clock = systemClock) {
    this.owner = owner
    this.id = id
    this.remoteId = remoteId
    this.local = local
    this.clock = clock
  }

  onData(handler: (bytes: Uint8Array) => void): void {
    this.events.onData(handler)
  }
  onClose(handler: () => void): void {
    this.events.onClose(handler)
  }
  get bufferedAmount(): number {
    return this.queuedBytes
  }
  path(): 'relay' | 'direct' | null {
    if (this.events.closed || !this.state?.path) return null
    return this.state.path.link ? 'relay' : 'direct'
  }
  stats() {
    if (this.events.closed || !this.state) return null
    const { rttUs, sent, received, rotations } = this.state
    return { srttUs: rttUs, sent, received, rotations }
  }

  send(bytes: Uint8Array): void {
    if (this.events.closed) throw new SkeinError('NATIVE_CONNECTION_CLOSED')
    // Comes before the queue is touched, so a refused send leaves nothing behind to undo.
    this.owner.reserve(bytes.length)
    // The copy lets the caller reuse its buffer while the bytes wait here.
    this.queue.push({ bytes: bytes.slice(), offset: 0 })
    this.queuedBytes += bytes.length
    this.owner.wake(this.id)
  }
  /**
   * Handlers and further sends end at once either way. With drain the queue still goes out, for at
   * most DRAIN_MS; a repeated draining close doesn't extend that time, but one without drain still
   * cuts it short.
   */
  close({ drain = true }: { drain?: boolean } = {}): void {
    if (this.disposed) return
    this.events.close()
    if (!drain) this.dispose()
    else if (this.closeDeadline === 0) {
      this.closeDeadline = this.clock.monotonic() + DRAIN_MS
      this.clock.setTimeout(() => this.dispose(), DRAIN_MS)
      this.owner.wake(this.id)
    }
  }

  check(): void {
    this.owner.call({ op: 'check', id: this.id }).catch(() => undefined)
  }

  // What the transport does with it

  async initialize(): Promise<void> {
    const { id, owner } = this
    this.dataStream = await owner.call({ op: 'openStream', id })
    // The tag has to be the first byte of the stream, before anything from the queue, since the
    // receiving side sorts streams by it.
    await owner.call({ op: 'write', id, stream: this.dataStream, data: new Uint8Array([DATA_TAG]) })
    const stream = await owner.call({ op: 'openStream', id, priority: 'interactive' })
    const line = utf8(`${JSON.stringify({ candidates: this.local })}\n`)
    await owner.call({ op: 'write', id, stream, data: concatBytes([new Uint8Array([CONTROL_TAG]), line]) })
  }

  /** Hands the engine as much as it takes now. */
  async flush(): Promise<void> {
    const { id, owner, dataStream: stream } = this
    for (let written = 0; written < SLICES_AT_ONCE && !this.disposed; written++) {
      const [head] = this.queue
      if (!head) break
      // A view and not a copy: 200,000 queued bytes go out as three slices of 65,536 and one of
      // 3,392 if the engine takes them whole.
      const data = head.bytes.subarray(head.offset, head.offset + SLICE_BYTES)
      const accepted = await owner.call({ op: 'write', id, stream, data })
      // The count moves the offset and the shared reservation, so a wrong one would skip bytes or
      // upset the budget of all channels.
      if (!Number.isInteger(accepted) || accepted < 0 || accepted > data.length)
        throw new SkeinError('INVALID_NATIVE_WRITE')
      // Zero means that the engine takes no more for now. If the channel was disposed during the
      // write, its whole remainder has been released already, and going on would release these
      // bytes twice.
      if (accepted === 0 || this.disposed) return
      head.offset += accepted
      this.queuedBytes -= accepted
      owner.release(accepted)
      if (head.offset === head.bytes.length) this.queue.shift()
    }
    if (this.closeDeadline > 0 && this.queue.length === 0 && !this.disposed) await this.finish()
  }
  /** The channel goes once the other side has everything. */
  private async finish(): Promise<void> {
    const { state, finishedAt } = this
    if (!finishedAt) {
      // A state from before the finish may show nothing unacknowledged although the end of the
      // stream isn't confirmed. So the channel waits for a newer state object without unacked
      // bytes, or for the timer set in close.
      this.finishedAt = state
      await this.owner.call({ op: 'finish', id: this.id, stream: this.dataStream })
    } else if (state !== finishedAt && !state?.unacked) this.dispose()
  }

  receive(state: ConnectionState): void {
    // Kept even after closing, because finish needs fresh states to see that everything arrived.
    // Data that comes along with a closed state is still delivered before the channel is disposed.
    this.state = state
    if (!this.events.closed) this.takeAll(state)
    if (state.closed) this.dispose()
  }
  private takeAll(state: ConnectionState): void {
    // Opened streams are admitted before any data is read, since one poll may bring both and take
    // refuses data on a stream it doesn't know.
    if (!state.events.every((event) => event.kind !== 'open' || this.admit(event.stream))) return
    for (const { stream, data } of state.data) {
      if (this.events.closed) return
      this.take(stream, data)
    }
    for (const { kind, stream } of state.events) {
      if (kind !== 'finish') continue
      // Comes after the data of the same state, so the last bytes are delivered first. The end of
      // a data stream closes the channel with draining; another stream merely frees its place in
      // the count.
      if (this.streams.get(stream) === DATA_TAG) this.close()
      else this.streams.delete(stream)
    }
    for (const address of this.events.closed ? [] : this.candidates.takeDue(this.clock.monotonic()))
      this.owner.call({ op: 'probe', id: this.id, address }).catch(() => undefined)
  }
  private admit(stream: number): boolean {
    // Null marks a stream that has sent no byte yet. With 128 streams known, one more open drops
    // the whole channel.
    if (this.streams.size < MAX_STREAMS) {
      this.streams.set(stream, null)
      return true
    }
    this.close({ drain: false })
    return false
  }
  private take(stream: number, data: Uint8Array): void {
    const known = this.streams.get(stream)
    // On a fresh stream the bytes 68, 1, 2 store the tag D and deliver 1, 2; a later piece is
    // delivered whole. An empty piece before the tag changes nothing.
    const tag = known ?? data[0]
    if (known !== undefined && tag === undefined) return
    if (known === null && tag !== undefined) this.streams.set(stream, tag)
    const bytes = known === null ? data.subarray(1) : data
    // An unknown stream, an unknown tag or unreadable addresses all end the channel without
    // draining.
    const isFine = known !== undefined && (tag === DATA_TAG || (tag === CONTROL_TAG && this.readCandidates(bytes)))
    if (!isFine) this.close({ drain: false })
    else if (tag === DATA_TAG && bytes.length > 0) this.events.data(bytes)
  }
  private readCandidates(bytes: Uint8Array): boolean {
    try {
      // Badly encoded text throws and an overlong line gives false; both come out as false here.
      return this.candidates.read(bytes)
    } catch {
      return false
    }
  }

  dispose(): void {
    if (this.disposed) return
    // Set before anything else, so that a close handler calling back into the channel finds it
    // disposed already.
    this.disposed = true
    // flush has released what the engine accepted, so with this remainder each reserved byte is
    // given back once.
    this.owner.release(this.queuedBytes)
    this.queue = []
    this.queuedBytes = 0
    this.streams.clear()
    this.events.close()
    this.owner.detach(this.id)
  }
}
