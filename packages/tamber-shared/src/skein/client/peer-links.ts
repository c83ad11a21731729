import { type Clock, systemClock } from '../../clock.ts'
import {
  type DeviceLinkEnvelope,
  type HelloPayload,
  type PresenceChangedPayload,
  ROUTED_KINDS,
} from '../../envelope.ts'
import { isRecord } from '../../is-record.ts'
import { CONTROL_KINDS, MAX_FRAME_BYTES, PROTOCOL_VERSION } from '../../protocol.ts'
import { utf8 } from '../encodings.ts'
import { MAX_CHANNEL_PENDING_BYTES } from '../native-channel.ts'
import { RetryDelays } from '../retry-delays.ts'
import { SkeinError } from '../skein-error.ts'
import { encodeFrame, FRAME_LENGTH_BYTES, Frames } from './frames.ts'
import type { Roster } from './roster.ts'
import type { Scopes } from './scopes.ts'
import type { SentRequests } from './sent-requests.ts'
import type { SkeinChannel, SkeinPath, SkeinTransport } from './socket-types.ts'
import { WaitingFrames } from './waiting-frames.ts'

const HEARD_OUT_MS = 2_000

interface Peer {
  deviceId: string
  /** The other side's transport key when the channel was taken, in hexadecimal digits. */
  key: string
  channel: SkeinChannel
  outbound: boolean
  info?: PresenceChangedPayload
}

/** What the links need of the socket that they belong to. */
export interface LinkOwner {
  readonly deviceId: string
  readonly roster: Roster
  readonly requests: SentRequests
  readonly scopes: Scopes
  isClosed(): boolean
  isReady(): boolean
  hello(): Partial<HelloPayload>
  deliver(envelope: DeviceLinkEnvelope): void
  reject(envelope: DeviceLinkEnvelope, code: string): void
  announceOffline(deviceId: string): void
  /** A channel has ended, for whatever reason. */
  onLost(): void
  clock?: Clock
}

/** One channel to each device within reach, and what waits until there is one. */
export class PeerLinks {
  transport: SkeinTransport | null = null
  private readonly owner: LinkOwner
  private readonly clock: Clock
  private readonly peers = new Map<string, Peer>()
  private readonly dialing = new Map<string, Promise<void>>()
  private readonly redials = new Map<string, RetryDelays>()
  private readonly waiting = new WaitingFrames()

  constructor(owner: LinkOwner) {
    this.owner = owner
    this.clock = owner.clock ?? systemClock
  }

  get bufferedAmount(): number {
    let bytes = this.waiting.bytes
    for (const { channel } of this.peers.values()) bytes += channel.bufferedAmount ?? 0
    return bytes
  }
  has(deviceId: string): boolean {
    return this.peers.has(deviceId)
  }
  pathTo(deviceId: string): SkeinPath | null {
    return this.peers.get(deviceId)?.channel.path() ?? null
  }

  // Dialling

  /** Resolves once there is a channel to the device. */
  dial(deviceId: string): Promise<void> {
    if (this.owner.isClosed() || this.peers.has(deviceId)) return Promise.resolve()
    const running = this.dialing.get(deviceId)
    if (running) return running
    const attempt = this.connect(deviceId).finally(() => {
      if (this.dialing.get(deviceId) === attempt) this.dialing.delete(deviceId)
    })
    this.dialing.set(deviceId, attempt)
    return attempt
  }

  private async connect(deviceId: string): Promise<void> {
    const { owner, transport } = this
    const id = owner.roster.hexKey(deviceId)
    if (!id || !transport || !owner.roster.isAuthorized(deviceId)) throw new SkeinError('UNAUTHORIZED_PEER')
    const channel = await transport.connect({ id, dial: { relayId: deviceId } })
    this.adopt(channel, true)
  }

  /** This side dials the devices whose ids come after its own; the others dial it. */
  private isCaller(deviceId: string): boolean {
    return this.owner.deviceId < deviceId
  }

  private isWanted(deviceId: string): boolean {
    const { owner } = this
    if (owner.isClosed() || !owner.isReady() || this.peers.has(deviceId)) return false
    return this.isCaller(deviceId) && owner.roster.get(deviceId)?.online === true
  }

  /** Reaches for a device that the directory calls online, as often as it takes. */
  seek(deviceId: string): void {
    if (this.isWanted(deviceId)) this.dial(deviceId).catch(() => this.seekLater(deviceId))
  }

  private seekLater(deviceId: string): void {
    if (!this.isWanted(deviceId)) return
    const delays = this.redials.get(deviceId) ?? new RetryDelays(this.clock)
    this.redials.set(deviceId, delays)
    delays.plan(() => this.seek(deviceId))
  }

  // Channels

  /**
   * When both sides dialled at once, both keep the channel that the smaller id dialled, without a word about it. Whoever
   * dials a second time has lost the first channel, though this side may not know it yet.
   */
  adopt(channel: SkeinChannel, outbound: boolean): void {
    const { owner } = this
    const deviceId = owner.isClosed() ? undefined : owner.roster.deviceForKey(channel.remoteId)
    if (!deviceId) {
      channel.close()
      return
    }
    const peer: Peer = { deviceId, key: channel.remoteId, channel, outbound }
    const existing = this.peers.get(deviceId)
    const isChosen = !existing || existing.outbound === outbound || this.isCaller(deviceId) === outbound
    if (isChosen) this.peers.set(deviceId, peer)
    this.listen(peer)
    if (!isChosen) {
      this.retire(peer)
      return
    }
    this.redials.get(deviceId)?.reset()
    if (existing) this.retire(existing)
    this.writeInfo(peer)
    for (const { frame, body } of this.waiting.take(deviceId)) this.write(peer, frame, body)
  }

  /** The other side may have spoken over it before it learned of the channel that stays: it is heard out. */
  private retire({ channel }: Peer): void {
    this.clock.setTimeout(() => channel.close(), HEARD_OUT_MS)
  }

  private listen(peer: Peer): void {
    const { owner } = this
    const { channel, deviceId } = peer
    const frames = new Frames()
    const isAdmitted = () =>
      !owner.isClosed() && owner.roster.isAuthorized(deviceId) && owner.roster.hexKey(deviceId) === peer.key
    channel.onData((bytes) => {
      if (!isAdmitted()) {
        channel.close()
        return
      }
      try {
        frames.push(bytes, (envelope) => {
          if (isAdmitted()) this.receive(peer, envelope)
        })
      } catch {
        channel.close()
      }
    })
    channel.onClose(() => {
      if (this.peers.get(deviceId) !== peer) return
      this.peers.delete(deviceId)
      owner.announceOffline(deviceId)
      // Nobody will accept them now. Of other requests nobody knows whether they arrived: those may still be answered.
      for (const frame of owner.requests.takeLinkOpens(deviceId)) owner.reject(frame, 'DEVICE_OFFLINE')
      owner.onLost()
      this.seekLater(deviceId)
    })
  }

  /** After a new directory: ends what it no longer allows, and names the devices as it does. */
  review(): void {
    const { owner } = this
    const { roster } = owner
    for (const peer of this.peers.values()) {
      const device = roster.get(peer.deviceId)
      if (!device || !peer.info) continue
      peer.info = { ...peer.info, deviceName: device.name, selfName: device.selfName ?? peer.info.selfName }
      owner.deliver({ v: PROTOCOL_VERSION, kind: 'presence-changed', payload: peer.info })
    }
    for (const peer of [...this.peers.values()]) {
      const { deviceId, key, channel } = peer
      // It may have gone without a word, or only have lost the service.
      if (roster.get(deviceId)?.online === false) channel.check?.()
      if (roster.isAuthorized(deviceId) && roster.hexKey(deviceId) === key) continue
      this.peers.delete(deviceId)
      channel.close({ drain: false })
      owner.announceOffline(deviceId)
    }
  }

  close(): void {
    const channels = [...this.peers.values()].map(({ channel }) => channel)
    this.peers.clear()
    this.waiting.clear()
    for (const delays of this.redials.values()) delays.cancel()
    this.redials.clear()
    for (const channel of channels) channel.close()
    this.transport?.close().catch(() => undefined)
  }

  // Sending

  send(deviceId: string, frame: DeviceLinkEnvelope, body: Uint8Array): void {
    const peer = this.peers.get(deviceId)
    if (peer) {
      this.write(peer, frame, body)
      return
    }
    const fits = this.bufferedAmount + body.length <= MAX_CHANNEL_PENDING_BYTES
    if (!fits || !this.waiting.add(deviceId, { frame, body })) {
      this.owner.reject(frame, 'BACKPRESSURE')
      return
    }
    this.dial(deviceId).catch(() => {
      for (const { frame } of this.waiting.take(deviceId)) this.owner.reject(frame, 'DEVICE_OFFLINE')
    })
  }

  /** `encoded` spares encoding once more what leaves as it came. */
  private write(peer: Peer, envelope: DeviceLinkEnvelope, encoded?: Uint8Array): void {
    const { owner } = this
    const frame = owner.scopes.outgoing(peer.deviceId, envelope)
    if (!frame) return
    const body = (frame === envelope && encoded) || utf8(JSON.stringify(frame))
    if (body.length > MAX_FRAME_BYTES) {
      this.refuse(frame, 'PAYLOAD_TOO_LARGE')
      return
    }
    if (this.bufferedAmount + body.length + FRAME_LENGTH_BYTES > MAX_CHANNEL_PENDING_BYTES) {
      this.refuse(frame, 'BACKPRESSURE')
      return
    }
    try {
      peer.channel.send(encodeFrame(body))
    } catch (error) {
      const isFull = error instanceof Error && error.message.includes('BACKPRESSURE')
      this.refuse(frame, isFull ? 'BACKPRESSURE' : 'DEVICE_OFFLINE')
    }
  }

  /** Nobody asked for what the socket itself wanted to say. */
  private refuse(frame: DeviceLinkEnvelope, code: string): void {
    if (ROUTED_KINDS.has(frame.kind)) this.owner.reject(frame, code)
  }

  private writeInfo(peer: Peer): void {
    this.write(peer, { v: PROTOCOL_VERSION, kind: 'presence-changed', payload: this.ownInfo() })
  }
  /** Tells every device within reach how this one is. */
  writeInfoToAll(): void {
    for (const peer of this.peers.values()) this.writeInfo(peer)
  }
  /** Tells the owner how the devices within reach said that they are. */
  deliverInfos(): void {
    for (const { info } of this.peers.values())
      if (info) this.owner.deliver({ v: PROTOCOL_VERSION, kind: 'presence-changed', payload: info })
  }

  private ownInfo(): PresenceChangedPayload {
    const hello = this.owner.hello()
    const { deviceName = '', platform = '', appVersion = '', remoteControlEnabled = false, busy = false } = hello
    const { deviceId } = this.owner
    const known = { deviceId, deviceName, platform, appVersion, remoteControlEnabled, busy }
    return { ...hello, ...known, online: true, lastSeenAt: this.clock.now() }
  }

  // Receiving

  private receive(peer: Peer, envelope: DeviceLinkEnvelope): void {
    const { owner } = this
    const { deviceId } = peer
    const { id, kind } = envelope
    const scoped = kind === 'relay-error' ? undefined : owner.scopes.incoming(deviceId, envelope)
    if (scoped === null) return
    if (kind === 'relay-error') {
      this.receiveError(peer, envelope)
      return
    }
    if (scoped) {
      if (kind === 'invoke-result' || kind === 'link-accept') owner.requests.forget(id)
      owner.deliver(scoped)
      return
    }
    if (kind === 'presence-changed') {
      this.receiveInfo(peer, envelope)
      return
    }
    if (envelope.sharedTask || envelope.providerShare || !ROUTED_KINDS.has(kind) || envelope.dst !== owner.deviceId)
      return
    if (CONTROL_KINDS.has(kind) && !owner.hello().remoteControlEnabled) {
      const payload = { code: 'REMOTE_DISABLED', message: 'REMOTE_DISABLED', dst: owner.deviceId }
      this.write(peer, { v: PROTOCOL_VERSION, kind: 'relay-error', id, payload })
      return
    }
    if (kind === 'invoke-result' || kind === 'link-accept') owner.requests.forget(id)
    owner.deliver({ ...envelope, src: deviceId })
  }

  private receiveInfo(peer: Peer, envelope: DeviceLinkEnvelope): void {
    const payload = (isRecord(envelope.payload) ? envelope.payload : {}) as Partial<PresenceChangedPayload>
    const { deviceId } = peer
    const info: PresenceChangedPayload = {
      ...payload,
      deviceName: this.owner.roster.get(deviceId)?.name || payload.deviceName,
      selfName: payload.selfName ?? payload.deviceName,
      ...{ deviceId, online: true, lastSeenAt: this.clock.now() },
    }
    // Which may have come over a channel that was given up for a better one.
    const current = this.peers.get(deviceId)
    if (!current) return
    current.info = info
    this.owner.deliver({ ...envelope, payload: info })
  }

  /** A refusal counts only for what was asked of this very device. */
  private receiveError(peer: Peer, envelope: DeviceLinkEnvelope): void {
    const request = this.owner.requests.sentTo(peer.deviceId, envelope.id)
    if (!request) return
    const { sharedTask, providerShare, ...rest } = envelope
    this.owner.deliver({
      ...rest,
      ...(request.sharedTask && { sharedTask: request.sharedTask }),
      ...(request.providerShare && { providerShare: request.providerShare }),
      src: peer.deviceId,
      payload: { ...(isRecord(envelope.payload) && envelope.payload), dst: request.dst },
    })
  }
}
