/*
 * Handles one phone's link: opening and closing it, answering its calls and pushing events to it.
 * Incoming envelopes are sorted into acknowledgements, frames of the reliable stream and plain
 * messages; what the receive stream unpacks comes back as plain messages, so both ways end in the
 * same handler. Outgoing messages go through the send stream when the phone has agreed to reliable
 * transport, and straight to `write` otherwise. After an opening the send stream stays paused
 * until the accept is written and, if the phone offered to confirm, until that confirmation has
 * come.
 */
import { createHash } from 'node:crypto'
import { REMOTE_INVOKE_ALLOWLIST } from 'tamber-shared/channels'
import type { DeviceLinkEnvelope, InvokePayload, LinkOpenPayload } from 'tamber-shared/envelope'
import {
  DEVICE_LINK_CAPABILITY_HISTORY_VIEW_V1,
  DEVICE_LINK_CAPABILITY_RELIABLE_LINK_CONFIRM,
  DEVICE_LINK_CAPABILITY_RELIABLE_TRANSPORT,
  MAX_FRAME_BYTES,
  PROTOCOL_VERSION,
} from 'tamber-shared/protocol'
import {
  makeTransportAck,
  parseTransportAck,
  parseTransportPayload,
  type TransportFrame,
} from 'tamber-shared/reliable-frames'
import type { Clock } from '../clock.ts'
import { ReceiveStream } from './receive-stream.ts'
import { Refusal, refusalOf } from './refusal.ts'
import { SendStream } from './send-stream.ts'

/**
 * Sorted first, so the hash depends on which channels are allowed and not on the order in which
 * they are declared.
 */
const ALLOWLIST_HASH = createHash('sha256')
  .update([...REMOTE_INVOKE_ALLOWLIST].sort().join('\n'))
  .digest('hex')
  .slice(0, 16)
const APP_VERSION = '1.0.0'

export interface PhoneLinkOptions {
  phoneId: string
  clock: Clock
  write: (envelope: DeviceLinkEnvelope) => void
  invoke: (link: PhoneLink, channel: string, args: unknown[]) => unknown
}

/** One phone, from its first link on: what it may use, what it follows, and the two streams between us. */
export class PhoneLink {
  readonly phoneId: string
  /** Topics that this phone follows, and what it can read; both end with the link. */
  readonly topics = new Set<string>()
  capabilities: readonly string[] = []
  isOpen = false
  private readonly options: PhoneLinkOptions
  /**
   * Settled anew by each opening; it decides how `deliver` sends and how `fits` measures.
   */
  private reliable = false
  private send: SendStream
  private receive: ReceiveStream | null = null
  /** The opening that the phone has still to confirm before anything goes out. */
  private unconfirmed: string | null = null

  constructor(options: PhoneLinkOptions) {
    this.options = options
    this.phoneId = options.phoneId
    this.send = new SendStream(options.write, options.clock)
  }

  handle(envelope: DeviceLinkEnvelope): void {
    const ack = parseTransportAck(envelope)
    const frame = parseTransportPayload(envelope.payload)
    if (ack) this.handleAck(ack)
    else if (frame) this.handleFrame(envelope, frame)
    else this.handleMessage(envelope)
  }

  push(channel: string, payload: unknown, ownerStamp?: unknown): void {
    // `interrupt` leaves `isOpen` as it is, so on a reliable link a push made during an
    // interruption still reaches the paused send stream. Before an opening and after a close,
    // pushes are dropped.
    if (!this.isOpen) return
    this.deliver({
      v: PROTOCOL_VERSION,
      kind: 'push',
      dst: this.phoneId,
      payload: { channel, payload, ...(ownerStamp !== undefined && { ownerStamp }) },
    })
  }

  /** The way to the phone is gone; what it did not acknowledge waits for its next link. */
  interrupt(): void {
    this.send.pause()
  }

  private handleFrame(envelope: DeviceLinkEnvelope, frame: TransportFrame): void {
    // Frames from a stream other than the one agreed in the last opening are dropped without an
    // acknowledgement.
    if (!this.receive || this.receive.streamId !== frame.meta.streamId) return
    this.receive.accept(envelope, frame)
    this.options.write(makeTransportAck(this.phoneId, this.receive.streamId, this.receive.ackSeq))
  }

  private handleAck({ streamId, ackSeq, linkRequestId }: { streamId: string; ackSeq: number; linkRequestId?: string }) {
    if (streamId !== this.send.streamId) return
    if (this.unconfirmed !== null) {
      // While an opening is unconfirmed, only an acknowledgement that names this very opening and
      // a plausible position counts. One left over from an earlier opening must not start the
      // stream.
      if (linkRequestId !== this.unconfirmed || !this.send.isPlausibleAck(ackSeq)) return
      this.unconfirmed = null
      // Comes before `resume`, so that what the phone already has is settled before sending starts
      // again.
      this.send.acknowledge(ackSeq)
      return this.send.resume()
    }
    this.send.acknowledge(ackSeq)
  }

  private handleMessage(envelope: DeviceLinkEnvelope): void {
    if (envelope.kind === 'link-open') this.accept(envelope.id as string, envelope.payload as LinkOpenPayload)
    else if (envelope.kind === 'link-close') this.end()
    else if (envelope.kind === 'invoke') void this.answer(envelope.id as string, envelope.payload as InvokePayload)
  }

  private accept(requestId: string, offer: LinkOpenPayload): void {
    const { phoneId, write } = this.options
    const offered = new Set(offer.capabilities)
    // History view is announced whatever the phone offers; the two transport capabilities are
    // added only when it offered them.
    const capabilities = [DEVICE_LINK_CAPABILITY_HISTORY_VIEW_V1]
    this.reliable =
      offered.has(DEVICE_LINK_CAPABILITY_RELIABLE_TRANSPORT) && typeof offer.transportStreamId === 'string'
    const confirm = this.reliable && offered.has(DEVICE_LINK_CAPABILITY_RELIABLE_LINK_CONFIRM)
    if (this.reliable) capabilities.push(DEVICE_LINK_CAPABILITY_RELIABLE_TRANSPORT)
    if (confirm) capabilities.push(DEVICE_LINK_CAPABILITY_RELIABLE_LINK_CONFIRM)
    const streamId = offer.transportStreamId
    if (this.reliable && streamId) {
      // A phone that comes back with the same stream id keeps its receive stream and only moves to
      // the given base, so its position is not lost. A new id starts a new stream, from 1 if no
      // base is given.
      if (this.receive?.streamId !== streamId)
        this.receive = new ReceiveStream(streamId, offer.transportBaseSeq ?? 1, (message) =>
          this.handleMessage(message),
        )
      else this.receive.skipTo(offer.transportBaseSeq ?? 1)
    }
    this.isOpen = true
    // Paused before the accept is written: the phone learns the stream id and the base from it, so
    // no frame may go ahead of it. For the same reason the accept is written directly and not
    // through `deliver`.
    this.send.pause()
    write({
      v: PROTOCOL_VERSION,
      kind: 'link-accept',
      id: requestId,
      dst: phoneId,
      payload: {
        appVersion: APP_VERSION,
        allowlistHash: ALLOWLIST_HASH,
        capabilities,
        ...(this.reliable && { transportStreamId: this.send.streamId, transportBaseSeq: this.send.baseSeq }),
      },
    })
    // Replaces the id of any earlier opening, so only the latest can be confirmed. With
    // confirmation `handleAck` resumes the stream later; without it the next line does so at once.
    this.unconfirmed = confirm ? requestId : null
    if (this.reliable && !confirm) this.send.resume()
  }

  private end(): void {
    this.isOpen = false
    this.topics.clear()
    this.send.pause()
    // A fresh stream, so what was unacknowledged is dropped here, unlike after `interrupt`, where
    // it waits.
    this.send = new SendStream(this.options.write, this.options.clock)
    this.receive = null
  }

  private async answer(id: string, { channel, args }: InvokePayload): Promise<void> {
    let payload: object
    try {
      // `undefined` becomes `null`, because JSON leaves out keys whose value is `undefined` and
      // the answer would arrive without a `result`.
      payload = { ok: true, result: (await this.options.invoke(this, channel, args)) ?? null }
    } catch (error) {
      payload = { ok: false, error: refusalOf(error) }
    }
    const answer: DeviceLinkEnvelope = { v: PROTOCOL_VERSION, kind: 'invoke-result', id, dst: this.phoneId, payload }
    // An answer that is too large is replaced by a short refusal with the same id, so the phone's
    // call still gets a reply.
    if (this.fits(answer)) return this.deliver(answer)
    const error = refusalOf(new Refusal('PAYLOAD_TOO_LARGE', `The answer of ${channel} does not fit`))
    this.deliver({ ...answer, payload: { ok: false, error } })
  }

  private fits(envelope: DeviceLinkEnvelope): boolean {
    // Counts bytes and not characters: `é` has length 1 but takes 2 bytes in UTF-8.
    return this.reliable ? this.send.fits(envelope) : Buffer.byteLength(JSON.stringify(envelope)) <= MAX_FRAME_BYTES
  }

  private deliver(envelope: DeviceLinkEnvelope): void {
    if (this.reliable) this.send.send(envelope)
    else this.options.write(envelope)
  }
}
