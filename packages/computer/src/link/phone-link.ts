import { encodeModelSpeedPayload } from 'tamber-shared/answers/model-speed'
import { REMOTE_INVOKE_ALLOWLIST } from 'tamber-shared/channels'
import type { Clock, Timer } from 'tamber-shared/clock'
import { digestOf } from 'tamber-shared/digest'
import type { DirectPath } from 'tamber-shared/direct-link/types'
import {
  type DeviceLinkEnvelope,
  DIRECT_LINK_CAPABILITY,
  type InvokePayload,
  type InvokeResultPayload,
  isValidInboundEnvelope,
  type LinkOpenPayload,
} from 'tamber-shared/envelope'
import { parseSessionTopic, SESSION_SYNC_CHANNEL } from 'tamber-shared/event-topics'
import {
  CONTROLLER_CAPABILITY_TAMBER_EVENT_BATCH_V1,
  DEVICE_LINK_CAPABILITY_BACKGROUND_LINK_V1,
  DEVICE_LINK_CAPABILITY_HISTORY_VIEW_V1,
  DEVICE_LINK_CAPABILITY_RELIABLE_LINK_CONFIRM,
  DEVICE_LINK_CAPABILITY_RELIABLE_TRANSPORT,
  DEVICE_LINK_CAPABILITY_TRANSPORT_TIMEOUT_CLOSE,
  MAX_FRAME_BYTES,
  PROTOCOL_VERSION,
} from 'tamber-shared/protocol'
import {
  byteLength,
  makeTransportAck,
  parseTransportAck,
  parseTransportPayload,
  type TransportAck,
  type TransportFrame,
} from 'tamber-shared/reliable-frames'
import { sharedTaskGuestPeer } from 'tamber-shared/sharing/scoped-peers'
import type { Packing } from '../packing.ts'
import { Refusal, refusalOf } from '../refusal.ts'
import { EventBatches, type Push } from './event-batches.ts'
import { ReceiveStream } from './receive-stream.ts'
import { packResult } from './result-transfer.ts'
import { SendStream } from './send-stream.ts'

const ALLOWLIST_HASH = digestOf([...REMOTE_INVOKE_ALLOWLIST].sort().join('\n')).slice(0, 16)
export const APP_VERSION = '1.0.0'
const BACKGROUND_MS = 60_000
const CONFIRMATION_MS = 30_000
const STALE_NOTICE_MS = 2_000
/** What the relay and a shared task add to a frame. */
const SCOPE_BYTES = 1_024

/** Somebody who takes part in one shared task and may see nothing else. */
export interface Guest {
  sharedTaskId: string
  memberId: string
}
export interface PhoneLinkOptions {
  phoneId: string
  /** Null for the account's own phones. */
  guest: Guest | null
  clock: Clock
  write: (envelope: DeviceLinkEnvelope) => void
  invoke: (link: PhoneLink, channel: string, args: unknown[]) => unknown
  packing?: Packing
  /** Ways past the relay, which each link may have and which end with it. */
  direct: { readonly isPossible: boolean; ready(phoneId: string): void; forget(phoneId: string): void }
}

/** One phone, from its first link on: what it can read, what it follows, and the two streams between us. */
export class PhoneLink {
  readonly phoneId: string
  readonly guest: Guest | null
  /** Topics that this phone follows. They end with the link. */
  readonly topics = new Set<string>()
  private readonly options: PhoneLinkOptions
  private readonly endListeners = new Set<() => void>()
  private readonly batches: EventBatches
  private capabilities = new Set<string>()
  private isOpen = false
  private isReliable = false
  private send: SendStream
  private receive: ReceiveStream | null = null
  /** The opening that the phone has still to confirm before anything goes out. */
  private unconfirmed: string | null = null
  private confirmation: Timer | null = null
  /** Runs while the phone is away. */
  private patience: Timer | null = null
  private closedStreamId: string | null = null
  private path: Pick<DirectPath, 'send'> | null = null
  private staleNoticeAt = Number.NEGATIVE_INFINITY

  constructor(options: PhoneLinkOptions) {
    this.options = options
    this.phoneId = options.phoneId
    this.guest = options.guest
    this.batches = new EventBatches(options.clock, (push) => this.deliverPush(push))
    this.send = this.newSendStream()
  }

  /** Tells a phone that takes part in a shared task from the same phone as its owner's. */
  get peerId(): string {
    const { guest, phoneId } = this
    return guest ? sharedTaskGuestPeer(guest.sharedTaskId, guest.memberId, phoneId) : phoneId
  }

  understands(capability: string): boolean {
    return this.capabilities.has(capability)
  }
  learn(capabilities: readonly string[]): void {
    for (const capability of capabilities) this.capabilities.add(capability)
  }

  /** The streams that a direct path would carry; null where there may be none. */
  get directStreams(): { local: string; remote: string } | null {
    const mayHavePath =
      this.options.direct.isPossible &&
      this.isOpen &&
      this.isReliable &&
      !this.guest &&
      this.understands(DIRECT_LINK_CAPABILITY)
    return mayHavePath && this.receive ? { local: this.send.streamId, remote: this.receive.streamId } : null
  }
  /** From now on frames go this way; null leads them back to the relay. What was not acknowledged goes out again. */
  usePath(path: Pick<DirectPath, 'send'> | null): void {
    this.path = path
    this.send.resend()
  }

  /** Called once, when this link and all that hangs on it is over. */
  onEnd(listener: () => void): void {
    this.endListeners.add(listener)
  }

  handle(envelope: DeviceLinkEnvelope): void {
    const ack = parseTransportAck(envelope)
    const frame = ack ? null : parseTransportPayload(envelope.payload)
    if (ack) this.handleAck(ack)
    else if (frame) this.handleFrame(envelope, frame)
    else this.handleMessage(envelope, (answer) => this.deliverPlainly(answer))
  }

  push(channel: string, payload: unknown, ownerStamp?: unknown): void {
    if (!this.isOpen) return
    const spoken = encodeModelSpeedPayload(channel, payload)
    const push: Push = { channel, payload: spoken, ...(ownerStamp !== undefined && { ownerStamp }) }
    if (this.understands(CONTROLLER_CAPABILITY_TAMBER_EVENT_BATCH_V1) && this.batches.hold(push)) return
    this.batches.flush()
    this.deliverPush(push)
  }

  /** The way to the phone is gone. What it did not acknowledge waits for its next link, for a while. */
  interrupt(): void {
    if (!this.isOpen || this.patience || this.path) return
    this.batches.flush()
    this.send.pause()
    this.clearConfirmation()
    const patienceMs = this.understands(DEVICE_LINK_CAPABILITY_BACKGROUND_LINK_V1) ? BACKGROUND_MS : 0
    this.patience = this.options.clock.setTimeout(() => this.end(), patienceMs)
  }

  end(): void {
    this.isOpen = false
    this.topics.clear()
    this.capabilities = new Set()
    this.clearConfirmation()
    this.clearPatience()
    this.batches.clear()
    this.send.pause()
    this.send = this.newSendStream()
    if (!this.guest) this.options.direct.forget(this.phoneId)
    const listeners = [...this.endListeners]
    this.endListeners.clear()
    for (const listener of listeners) listener()
  }

  private newSendStream(): SendStream {
    return new SendStream(
      (frame) => this.writeFrame(frame),
      this.options.clock,
      () => this.handleSilence(),
    )
  }

  private writeFrame(frame: DeviceLinkEnvelope): void {
    try {
      if (this.path) {
        this.path.send(JSON.stringify(frame))
        return
      }
    } catch {
      // The path is on its way out; the relay is there.
    }
    this.options.write(frame)
  }

  private handleFrame(envelope: DeviceLinkEnvelope, frame: TransportFrame): void {
    const { streamId } = frame.meta
    if (!this.isOpen || this.receive?.streamId !== streamId) this.reportStaleLink(streamId)
    else if (this.receive.accept(envelope, frame))
      this.writeFrame(makeTransportAck(this.phoneId, streamId, this.receive.ackSeq))
  }

  /** The phone speaks on a link that a program before this one accepted: it should open a new one, not wait. */
  private reportStaleLink(streamId: string): void {
    const now = this.options.clock.monotonic()
    if (this.isOpen || streamId === this.closedStreamId || now - this.staleNoticeAt < STALE_NOTICE_MS) return
    this.staleNoticeAt = now
    this.writeClose('transport-timeout')
  }

  private handleAck({ streamId, ackSeq, linkRequestId }: TransportAck): void {
    if (streamId !== this.send.streamId) return
    if (this.unconfirmed !== null) {
      if (linkRequestId !== this.unconfirmed || !this.send.mayAcknowledge(ackSeq)) return
      this.clearConfirmation()
      this.send.acknowledge(ackSeq)
      this.startSending()
    } else this.send.acknowledge(ackSeq)
  }

  /** An answer goes the way that the question came: before its link stands, a phone hears nothing of the stream. */
  private handleMessage(
    envelope: DeviceLinkEnvelope,
    reply = (answer: DeviceLinkEnvelope) => this.deliver(answer),
  ): void {
    if (!isValidInboundEnvelope(envelope)) return
    const { kind, id = '', payload } = envelope
    if (kind === 'link-open') this.accept(id, payload as LinkOpenPayload)
    else if (kind === 'link-close') {
      this.closedStreamId = this.receive?.streamId ?? null
      this.end()
    } else if (kind === 'invoke') void this.answer(id, payload as InvokePayload, reply)
  }

  private accept(requestId: string, offer: LinkOpenPayload): void {
    const offered = new Set(Array.isArray(offer.capabilities) ? offer.capabilities : [])
    const streamId = typeof offer.transportStreamId === 'string' ? offer.transportStreamId : undefined
    const baseSeq = Number.isSafeInteger(offer.transportBaseSeq) ? Math.max(1, Number(offer.transportBaseSeq)) : 1
    const isSameProgram = streamId !== undefined && this.receive?.streamId === streamId
    // Another run of the app knows nothing of what the last one asked for.
    if (this.isOpen && !isSameProgram) this.end()
    this.clearPatience()
    this.clearConfirmation()
    this.capabilities = offered
    this.isOpen = true
    this.closedStreamId = null
    this.isReliable = offered.has(DEVICE_LINK_CAPABILITY_RELIABLE_TRANSPORT) && streamId !== undefined
    if (this.isReliable && streamId) {
      if (isSameProgram) this.receive?.skipTo(baseSeq)
      else this.receive = new ReceiveStream(streamId, baseSeq, (message) => this.handleMessage(message))
    }
    const mustConfirm = this.isReliable && offered.has(DEVICE_LINK_CAPABILITY_RELIABLE_LINK_CONFIRM)
    this.send.pause()
    this.options.write({
      v: PROTOCOL_VERSION,
      kind: 'link-accept',
      id: requestId,
      dst: this.phoneId,
      payload: {
        appVersion: APP_VERSION,
        allowlistHash: ALLOWLIST_HASH,
        capabilities: [
          DEVICE_LINK_CAPABILITY_HISTORY_VIEW_V1,
          ...(this.isReliable ? [DEVICE_LINK_CAPABILITY_RELIABLE_TRANSPORT] : []),
          ...(mustConfirm ? [DEVICE_LINK_CAPABILITY_RELIABLE_LINK_CONFIRM] : []),
          ...(this.directStreams ? [DIRECT_LINK_CAPABILITY] : []),
        ],
        ...(this.isReliable && { transportStreamId: this.send.streamId, transportBaseSeq: this.send.baseSeq }),
      },
    })
    if (mustConfirm) {
      this.unconfirmed = requestId
      this.confirmation = this.options.clock.setTimeout(() => this.interrupt(), CONFIRMATION_MS)
    } else if (this.isReliable) this.startSending()
  }

  private startSending(): void {
    this.send.open()
    if (!this.guest) this.options.direct.ready(this.phoneId)
    if (!this.send.hasLost) return
    this.send.hasLost = false
    for (const topic of this.topics) {
      const sessionId = parseSessionTopic(topic)
      if (sessionId) this.push(SESSION_SYNC_CHANNEL, { sessionId, event: {}, persistId: '', resyncRequired: true })
    }
  }

  private handleSilence(): void {
    if (this.understands(DEVICE_LINK_CAPABILITY_TRANSPORT_TIMEOUT_CLOSE)) this.writeClose('transport-timeout')
    this.interrupt()
  }

  private writeClose(reason: string): void {
    this.options.write({ v: PROTOCOL_VERSION, kind: 'link-close', dst: this.phoneId, payload: { reason } })
  }

  private clearConfirmation(): void {
    this.unconfirmed = null
    this.options.clock.clearTimeout(this.confirmation)
    this.confirmation = null
  }
  private clearPatience(): void {
    this.options.clock.clearTimeout(this.patience)
    this.patience = null
  }

  private async answer(
    id: string,
    { channel, args, transfer }: InvokePayload,
    reply: (answer: DeviceLinkEnvelope) => boolean,
  ): Promise<void> {
    let payload: InvokeResultPayload
    try {
      const result = (await this.options.invoke(this, channel, args)) ?? null
      payload = packResult(result, this.guest ? null : transfer, this.options.packing)
    } catch (error) {
      payload = { ok: false, error: refusalOf(error) }
    }
    const answer: DeviceLinkEnvelope = { v: PROTOCOL_VERSION, kind: 'invoke-result', id, dst: this.phoneId, payload }
    this.batches.flush()
    if (reply(answer)) return
    const error = refusalOf(new Refusal('PAYLOAD_TOO_LARGE', `The answer of ${channel} does not fit`))
    reply({ ...answer, payload: { ok: false, error } })
  }

  /** One that does not fit is left out: the phone sees in the session's record that it lacks something. */
  private deliverPush(payload: Push): void {
    this.deliver({ v: PROTOCOL_VERSION, kind: 'push', dst: this.phoneId, payload })
  }

  private deliver(envelope: DeviceLinkEnvelope): boolean {
    return this.isReliable ? this.send.send(envelope) : this.deliverPlainly(envelope)
  }

  private deliverPlainly(envelope: DeviceLinkEnvelope): boolean {
    if (byteLength(JSON.stringify(envelope)) > MAX_FRAME_BYTES - SCOPE_BYTES) return false
    this.options.write(envelope)
    return true
  }
}
