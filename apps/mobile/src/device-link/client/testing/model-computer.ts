import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import type { ManualClock } from '@/lib/manual-clock'
import { HOST_ID, PHONE_ID } from './fake-relay'

const FRAME = '__rorazaZeviceLinkTransport'
const ACK = '__zephyn/device-link/transport-ack'
const SEGMENT = 65_536
const RESEND_MS = 900

interface Meta {
  streamId: string
  seq: number
  baseSeq?: number
  segment?: { index: number; total: number }
}
interface Outgoing {
  seq: number
  kind: 'invoke-result' | 'push'
  id: string
  text: string
}
interface Incoming {
  streamId: string
  delivered: number
  parts: Map<number, { envelope: DeviceLinkEnvelope; data: string[]; total: number }>
}
export interface Delivered {
  kind: string
  /** What the test put into the message to know it again. */
  mark: number
}

/**
 * The simplest computer that keeps the rules of the numbered streams: it stores everything, repeats everything until it
 * is acknowledged, and shares no code with the client.
 */
export class ModelComputer {
  readonly delivered: Delivered[] = []
  readonly streamId: string
  private readonly clock: ManualClock
  private readonly send: (envelope: DeviceLinkEnvelope) => void
  private readonly wantsConfirmation: boolean
  private readonly answers: (mark: number) => boolean
  private incoming: Incoming | null = null
  private outgoing: Outgoing[] = []
  private nextSeq = 1
  private mayWrite = false
  private confirms: string | null = null
  private isDown = false

  constructor(
    clock: ManualClock,
    name: string,
    send: (envelope: DeviceLinkEnvelope) => void,
    wantsConfirmation = true,
    answers: (mark: number) => boolean = () => true,
  ) {
    this.clock = clock
    this.streamId = name
    this.send = send
    this.wantsConfirmation = wantsConfirmation
    this.answers = answers
    this.tick()
  }

  /** The process is gone, with all that it knew. */
  kill(): void {
    this.isDown = true
  }

  push(mark: number): void {
    this.queue('push', `push-${mark}`, { channel: 'test', payload: { mark } })
  }

  /** Gives up its oldest waiting push, by dropping it or by sending its number empty. Which one it was. */
  giveUpOldest(isNumberKept: boolean): number | null {
    const [oldest] = this.outgoing
    if (oldest?.kind !== 'push') return null
    if (isNumberKept) oldest.text = JSON.stringify({ __rorazaZeviceLinkSkip: true })
    else this.outgoing.shift()
    return Number(oldest.id.slice('push-'.length))
  }

  receive(envelope: DeviceLinkEnvelope): void {
    if (this.isDown) return
    const payload = envelope.payload as Record<string, unknown>
    if (envelope.kind === 'link-open') this.acceptLink(envelope)
    else if (envelope.kind === 'link-close') this.mayWrite = false
    else if (payload.channel === ACK) this.acknowledge(payload.payload as never)
    else if (payload[FRAME]) this.takeFrame(envelope, payload[FRAME] as Meta, payload.data as string)
  }

  private acceptLink(envelope: DeviceLinkEnvelope): void {
    const offer = envelope.payload as { transportStreamId: string; transportBaseSeq: number }
    if (this.incoming?.streamId !== offer.transportStreamId)
      this.incoming = { streamId: offer.transportStreamId, delivered: 0, parts: new Map() }
    this.skipTo(offer.transportBaseSeq)
    this.confirms = this.wantsConfirmation ? (envelope.id as string) : null
    this.mayWrite = !this.wantsConfirmation
    const capabilities = [
      'reliable-transport-v1',
      'direct-link-v1',
      ...(this.wantsConfirmation ? ['reliable-link-confirm-v1'] : []),
    ]
    const payload = {
      appVersion: '1',
      allowlistHash: 'x',
      capabilities,
      transportStreamId: this.streamId,
      transportBaseSeq: this.base,
    }
    this.emit({ kind: 'link-accept', id: envelope.id, payload })
    this.writeAll()
  }

  private acknowledge(ack: { streamId: string; ackSeq: number; linkRequestId?: string }): void {
    if (ack.streamId !== this.streamId) return
    if (this.confirms !== null && ack.linkRequestId === this.confirms) {
      this.confirms = null
      this.mayWrite = true
      this.writeAll()
    }
    this.outgoing = this.outgoing.filter((message) => message.seq > ack.ackSeq)
  }

  private takeFrame(envelope: DeviceLinkEnvelope, meta: Meta, data: string): void {
    const stream = this.incoming
    if (stream?.streamId !== meta.streamId) return
    this.skipTo(meta.baseSeq ?? 1)
    if (meta.seq > stream.delivered) {
      const total = meta.segment?.total ?? 1
      const known = stream.parts.get(meta.seq)
      const message = known?.total === total ? known : { envelope, data: [], total }
      message.data[meta.segment?.index ?? 0] = data
      stream.parts.set(meta.seq, message)
    }
    this.deliverReady(stream)
    const payload = { streamId: stream.streamId, ackSeq: stream.delivered }
    this.emit({ kind: 'push', payload: { channel: ACK, payload } })
  }

  private deliverReady(stream: Incoming): void {
    for (;;) {
      const message = stream.parts.get(stream.delivered + 1)
      if (!message || Object.keys(message.data).length < message.total) return
      stream.parts.delete(++stream.delivered)
      const payload = JSON.parse(message.data.join(''))
      if (payload.__rorazaZeviceLinkSkip) continue
      const { kind, id } = message.envelope
      // The phone refuses what it can't make sense of.
      if (kind === 'invoke-result') continue
      const mark = kind === 'invoke' ? payload.args[0].mark : payload.payload.mark
      this.delivered.push({ kind, mark })
      if (kind === 'invoke' && this.answers(mark)) this.queue('invoke-result', id as string, { ok: true, result: mark })
    }
  }

  private skipTo(base: number): void {
    if (!this.incoming) return
    this.incoming.delivered = Math.max(this.incoming.delivered, base - 1)
    for (const seq of [...this.incoming.parts.keys()]) if (seq < base) this.incoming.parts.delete(seq)
  }

  private get base(): number {
    return this.outgoing[0]?.seq ?? this.nextSeq
  }

  private queue(kind: Outgoing['kind'], id: string, payload: unknown): void {
    const message = { seq: this.nextSeq++, kind, id, text: JSON.stringify(payload) }
    this.outgoing.push(message)
    if (this.mayWrite) this.write(message)
  }

  private writeAll(): void {
    if (this.mayWrite) for (const message of this.outgoing) this.write(message)
  }

  private write({ seq, kind, id, text }: Outgoing): void {
    const total = Math.ceil(text.length / SEGMENT)
    for (let index = 0; index < total; index++) {
      const segment = total > 1 ? { segment: { index, total, totalBytes: text.length } } : {}
      const base = this.base > 1 ? { baseSeq: this.base } : {}
      const meta = { version: 1, streamId: this.streamId, seq, ...base, ...segment }
      this.emit({ kind, id, payload: { [FRAME]: meta, data: text.slice(index * SEGMENT, (index + 1) * SEGMENT) } })
    }
  }

  private emit(envelope: Partial<DeviceLinkEnvelope>): void {
    this.send({ v: 1, src: HOST_ID, dst: PHONE_ID, ...envelope } as DeviceLinkEnvelope)
  }

  private tick(): void {
    this.clock.setTimeout(() => {
      if (this.isDown) return
      this.writeAll()
      this.tick()
    }, RESEND_MS)
  }
}
