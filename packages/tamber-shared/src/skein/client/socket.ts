/*
 * This code gives the device-link client a socket that takes and emits envelopes as text, while
 * the traffic runs over channels to the single devices. An outgoing envelope is parsed, addressed
 * by the scopes, checked against the roster, remembered if need be and handed to the peer links;
 * what the links bring in leaves through deliver() as a message event. The uplink supplies the
 * directory and delegations, which rebuild the roster, and each change of the roster makes the
 * links be reviewed. Two fields gate everything: until the client has said hello nothing is
 * delivered or sought, and once the socket is closed nothing is delivered at all.
 */
import { type Clock, systemClock, type Timer } from '../../clock.ts'
import { type DeviceLinkEnvelope, type HelloPayload, ROUTED_KINDS } from '../../envelope.ts'
import { isRecord } from '../../is-record.ts'
import {
  MAX_FRAME_BYTES,
  PROTOCOL_VERSION,
  PROVIDER_SHARE_RELAY_CAPABILITY,
  SHARED_TASK_RELAY_CAPABILITY,
} from '../../protocol.ts'
import type { SkeinCertificate, SkeinDirectoryDevice } from '../certificates.ts'
import { utf8 } from '../encodings.ts'
import { SkeinError } from '../skein-error.ts'
import { SocketEvents } from '../socket-events.ts'
import type { PortableUplink } from '../uplink.ts'
import { PeerLinks } from './peer-links.ts'
import { Roster } from './roster.ts'
import { type DelegatedPeerTarget, isGuestRelayId } from './scoped-frames.ts'
import { Scopes } from './scopes.ts'
import { SentRequests } from './sent-requests.ts'
import type { PortableSkeinClient } from './signed-client.ts'
import type { DatagramReceiver, SkeinPath, SkeinSocketOptions, SkeinTransportOptions } from './socket-types.ts'
import { UplinkKeeper } from './uplink-keeper.ts'

/**
 * Six hours.
 */
const REFRESH_MS = 21_600_000
const CLOSE_REMOVED = 4410
/** Over an uplink that works, somebody within reach was heard in so long a time. */
const DOUBTFUL_SILENCE_MS = 10_000

interface SkeinSocketEvents {
  open: () => void
  /** The text form of the argument is one envelope. */
  message: (data: unknown) => void
  close: (code?: number, reason?: unknown) => void
  /** Never happens; the device-link client asks for it all the same. */
  error: (error: { message?: string }) => void
}

/**
 * To the device-link client a relay's WebSocket; behind it no relay reads along: every device of the account is reached
 * over an encrypted channel of its own, and the service only helps them to meet.
 */
export class SkeinSocket extends SocketEvents<SkeinSocketEvents> {
  /**
   * replaceClient() swaps this, so the roster and the uplink keeper get a function that reads it
   * and not the value, which would go stale.
   */
  private client: PortableSkeinClient
  private readonly options: SkeinSocketOptions
  private readonly clock: Clock
  private readonly roster: Roster
  private readonly scopes: Scopes
  private readonly requests: SentRequests
  private readonly links: PeerLinks
  private readonly uplink: UplinkKeeper
  /**
   * Set once by the transport and kept while uplinks come and go. Datagrams that arrive before it
   * is set are dropped.
   */
  private receiveDatagram: DatagramReceiver | null = null
  private refreshTimer: Timer | null = null
  private isRefreshing = false
  /**
   * What the client said of itself, later merged with its presence changes. Null means no hello
   * yet; deliver() drops messages until then, and the peer links are told they aren't ready.
   */
  private hello: Partial<HelloPayload> | null = null
  private isClosed = false

  /** Works without the service, too, as long as it knows the account's devices from before. */
  static async openWithBindings(options: SkeinSocketOptions): Promise<SkeinSocket> {
    const socket = new SkeinSocket(options)
    await socket.open()
    return socket
  }

  private constructor(options: SkeinSocketOptions) {
    super()
    this.options = options
    this.client = options.client
    this.clock = options.clock ?? systemClock
    this.roster = new Roster(options, () => this.client)
    // deviceId is read from this.client, so the client must be assigned before this point.
    this.scopes = new Scopes(this.roster, this.deviceId, options.client.delegation !== undefined)
    this.requests = new SentRequests(this.clock)
    this.links = new PeerLinks({
      deviceId: this.deviceId,
      roster: this.roster,
      requests: this.requests,
      isClosed: () => this.isClosed,
      isReady: () => this.hello !== null,
      hello: () => this.hello ?? {},
      deliver: (envelope) => this.deliver(envelope),
      reject: (envelope, code) => this.reject(envelope, code),
      announceOffline: (deviceId) => this.announceOffline(deviceId),
      // A lost channel may mean that the whole connection went away, so the uplink is doubted too.
      // this.uplink is assigned further down, which is fine as long as this runs after the
      // constructor.
      onLost: () => void this.uplink.renewAfterSilence(DOUBTFUL_SILENCE_MS),
      scopes: this.scopes,
      clock: this.clock,
    })
    this.uplink = new UplinkKeeper(
      () => this.client,
      {
        onUp: (uplink) => this.onUplink(uplink),
        onDirectory: (uplink) => this.takeDirectory(uplink),
        onRemoved: () => this.close(CLOSE_REMOVED),
      },
      this.clock,
    )
  }

  private async open(): Promise<void> {
    const { bindings, cachedDirectory = [] } = this.options
    // The cached devices go in before the first connect, so there is something to work with if it
    // fails. Their old online flags say nothing about now and are cleared.
    this.roster.rebuild(
      cachedDirectory.map((device) => ({ ...device, online: false })),
      false,
    )
    try {
      await this.uplink.connect()
    } catch (error) {
      // A device that was taken off the network learns it from the close event, as on any other day.
      if (this.isClosed) return
      // Without a single known device the socket would be of no use, so opening fails. With at
      // least one it goes on, and the uplink is tried again in the background.
      if (this.roster.size === 0) {
        this.close()
        throw error
      }
      this.uplink.reconnectLater()
    }
    try {
      const transport = await bindings.createTransport(this.transportOptions())
      this.links.transport = transport
      // close() may have run while the transport was being made, when there was none to close yet.
      // It is closed here, and a failure to do so must not hide the error that tells the caller
      // why.
      if (this.isClosed) {
        await transport.close().catch(() => undefined)
        throw new SkeinError('SKEIN_SOCKET_CLOSED')
      }
    } catch (error) {
      this.close()
      throw error
    }
    this.refreshLater()
    // The caller gets the socket only after this method has resolved. The timer leaves it time to
    // subscribe before the event is emitted.
    this.clock.setTimeout(() => {
      if (!this.isClosed) this.emit('open')
    }, 0)
  }

  private transportOptions(): SkeinTransportOptions {
    const { links, roster } = this
    // Worked out anew at each call, so the transport sees the roster as it is then and not as it
    // was when the socket opened.
    const admitted = () => roster.peerIds().filter((id) => roster.isAuthorized(id))
    return {
      relay: {
        deviceId: this.deviceId,
        uplink: {
          kind: 'skein',
          // Datagrams for a device that isn't authorized, or sent while there is no uplink, are
          // dropped without an error.
          send: (deviceId, bytes) => {
            if (roster.isAuthorized(deviceId)) this.uplink.current?.send(deviceId, bytes)
          },
          onDatagram: (receiver) => {
            this.receiveDatagram = receiver
          },
          // The uplink belongs to the keeper and outlives what the transport does with it, so
          // closing it from there has no effect.
          close() {},
        },
      },
      admit: (hex) => roster.deviceForKey(hex) !== undefined,
      relayIdOf: (hex) => roster.deviceForKey(hex),
      admittedPeers: () => admitted().map((id) => ({ id: roster.hexKey(id) as string, relayId: id })),
      admissionVersion: () => roster.revision,
      onIncoming: (channel) => links.adopt(channel, false),
    }
  }

  // What others may ask

  get deviceId(): string {
    return this.client.identity.deviceId
  }
  get bufferedAmount(): number {
    return this.links.bufferedAmount
  }
  supports(deviceId: string): boolean {
    // A device with a channel counts even when the directory calls it offline; without a channel
    // the directory's word is enough. Neither helps a device that isn't authorized.
    if (this.isClosed || !this.roster.isAuthorized(deviceId)) return false
    return this.links.has(deviceId) || this.roster.get(deviceId)?.online === true
  }
  /** Whether the network has ever named the device since this socket opened. */
  knowsPeer(deviceId: string): boolean {
    return this.roster.hasSeen(deviceId)
  }
  certificateFor(deviceId: string): SkeinCertificate | undefined {
    return this.roster.get(deviceId)?.certificate
  }
  /** How the device is reached now; null when it isn't. */
  pathTo(deviceId: string): SkeinPath | null {
    return this.links.pathTo(deviceId)
  }
  /** Where a peer of a shared task or provider share is reached through this socket. */
  scopedPeerTarget(peerId: string): DelegatedPeerTarget | null {
    return this.isClosed ? null : this.scopes.targetOf(peerId)
  }

  // The service

  private onUplink(uplink: PortableUplink): void {
    // The roster is brought up to date before datagrams are let through. A new uplink hasn't heard
    // of this device's presence, so it is announced again if the client has greeted.
    this.takeDirectory(uplink)
    uplink.onDatagram((deviceId, bytes) => this.receiveDatagram?.(deviceId, bytes))
    if (this.hello) this.announceSelf()
  }

  private takeDirectory({ devices, delegations, delegationRequests }: PortableUplink): void {
    this.roster.rebuild(devices, true)
    // The delegations are taken after the devices and before the links are reviewed, so the review
    // sees both. A missing list counts as an empty one, which takes rights back.
    const accepted = this.roster.takeDelegations(delegations ?? [])
    this.options.onDelegations?.(accepted)
    this.followRoster()
    this.options.onDelegationRequests?.(delegationRequests ?? [])
  }

  private followRoster(): void {
    const { links, roster } = this
    // The links are reviewed first, so a device that was removed has lost its channel before
    // anyone is told of the new directory.
    links.review()
    this.options.onDirectory?.(roster.entries())
    if (this.hello) this.seekDevices()
  }

  /** Only a device's own word makes it online; what the directory says is a reason to reach for it. */
  private seekDevices(): void {
    for (const deviceId of this.roster.deviceIds()) {
      if (this.links.has(deviceId)) continue
      // Said before the search starts, so that news of the device being online comes later and has
      // the last word.
      this.announceOffline(deviceId)
      this.links.seek(deviceId)
    }
  }

  private announceSelf(): void {
    // A guest publishes no presence. For others, without an uplink nothing is sent, and onUplink()
    // makes up for it.
    if (this.client.delegation) return
    const { remoteControlEnabled = false, capabilities = [] } = this.hello ?? {}
    this.uplink.current?.presence(remoteControlEnabled, capabilities, this.hello ?? {})
  }

  private refreshLater(): void {
    this.refreshTimer = this.clock.setTimeout(() => {
      // The next round is set before this one runs, so a failed refresh doesn't end the cycle and
      // refreshTimer holds the timer close() has to clear.
      this.refreshLater()
      this.refreshDirectory().catch(() => undefined)
    }, REFRESH_MS)
  }

  async refreshDirectory(): Promise<void> {
    const { client, roster, uplink } = this
    if (this.isClosed || !uplink.current || this.isRefreshing) return
    const { generation } = uplink
    const { revision } = roster
    this.isRefreshing = true
    try {
      const devices = await client.directory()
      this.options.assertCurrent?.()
      // The answer may be older than what happened while it was awaited. If the client, the uplink
      // or the roster changed meanwhile, it is thrown away, so that it can't bring back a device
      // that was just removed.
      const isSame = client === this.client && generation === uplink.generation && revision === roster.revision
      if (this.isClosed || !uplink.current || !isSame) return
      roster.rebuild(devices, true)
      this.followRoster()
    } finally {
      this.isRefreshing = false
    }
  }

  /** After a pause in which this device may have slept. */
  async wake(): Promise<void> {
    // A renewed uplink brings its own directory, so a separate request is needed only when the old
    // one is kept. A failed request reaches the caller here, while the six-hour timer swallows it.
    if (!this.uplink.renewAfterSilence(DOUBTFUL_SILENCE_MS)) await this.refreshDirectory()
  }

  /** After the certificate was renewed. The device and its keys stay who they are. */
  async replaceClient(next: PortableSkeinClient): Promise<void> {
    if (this.isClosed || identityOf(next) !== identityOf(this.client)) throw new SkeinError('SKEIN_IDENTITY_CHANGED')
    // The client is swapped before connecting because the keeper reads it through a function. If
    // connecting fails the caller gets the error, but the new client stays and is tried again
    // later.
    this.client = next
    this.uplink.drop()
    try {
      await this.uplink.connect()
    } catch (error) {
      if (!this.isClosed) this.uplink.reconnectLater()
      throw error
    }
  }

  // The device-link client

  send(text: string): void {
    if (this.isClosed) throw new SkeinError('SKEIN_SOCKET_CLOSED')
    const body = utf8(text)
    // The limit is counted in UTF-8 bytes, not characters, and checked before the text is parsed.
    if (body.length > MAX_FRAME_BYTES) throw new SkeinError('PAYLOAD_TOO_LARGE')
    const envelope = JSON.parse(text) as DeviceLinkEnvelope
    if (envelope.v !== PROTOCOL_VERSION) throw new SkeinError('VERSION_MISMATCH')
    const { kind, payload } = envelope
    // Before the hello, envelopes of other kinds are ignored without an error. A ping is answered
    // here and never travels to a device.
    if (!this.hello) {
      if (kind === 'hello') this.greet(isRecord(payload) ? payload : {})
    } else if (kind === 'ping') this.deliver({ v: PROTOCOL_VERSION, kind: 'pong' })
    else if (kind === 'presence-set') {
      // Fields the payload leaves out keep their value, and a payload that is no record changes
      // nothing.
      this.hello = { ...this.hello, ...(isRecord(payload) && payload) }
      this.announceSelf()
      this.links.writeInfoToAll()
    } else if (ROUTED_KINDS.has(kind)) this.route(envelope, body)
  }

  private greet(hello: Partial<HelloPayload>): void {
    // This must come first, as deliver() drops everything while hello is null. The acknowledgement
    // is then the first message the client hears, and the offline notices precede what the links
    // have to tell.
    this.hello = hello
    this.announceSelf()
    this.acknowledgeHello()
    this.seekDevices()
    this.links.deliverInfos()
    this.links.writeInfoToAll()
  }

  private acknowledgeHello(): void {
    const capabilities: string[] = []
    // The two capabilities are offered only where the socket can serve them: when it was opened as
    // scoped or its delegation has a scope.
    if (this.options.scoped || this.client.delegation?.scope)
      capabilities.push(SHARED_TASK_RELAY_CAPABILITY, PROVIDER_SHARE_RELAY_CAPABILITY)
    this.deliver({
      v: PROTOCOL_VERSION,
      kind: 'hello-ack',
      payload: {
        serverProtocolVersion: PROTOCOL_VERSION,
        deviceId: this.deviceId,
        userId: this.options.userId,
        capabilities,
      },
    })
  }

  private announceOffline(deviceId: string): void {
    if (this.client.delegation || isGuestRelayId(deviceId) || deviceId === this.deviceId) return
    // The device may have left the roster already. Its name is then empty and lastSeenAt is now,
    // but the client still learns that it is gone.
    const device: Partial<SkeinDirectoryDevice> = this.roster.get(deviceId) ?? {}
    const { name = '', selfName, platform = '', appVersion = '', lastSeenAt = this.clock.now() } = device
    const known = { deviceName: name, selfName, platform, appVersion, lastSeenAt }
    const payload = { deviceId, online: false, remoteControlEnabled: false, busy: false, ...known }
    this.deliver({ v: PROTOCOL_VERSION, kind: 'presence-changed', payload })
  }

  private route(envelope: DeviceLinkEnvelope, body: Uint8Array): void {
    const address = this.scopes.address(envelope)
    if (!address) {
      this.reject(envelope, 'FORBIDDEN')
      return
    }
    const { frame, target } = address
    // The order matters: remember() takes up room, so it runs only for a target that is
    // authorized, and before sending, so that the request can be refused if the channel is lost.
    if (!target || !this.roster.isAuthorized(target)) this.reject(frame, 'DEVICE_OFFLINE')
    else if (!this.requests.remember(target, frame)) this.reject(frame, 'BACKPRESSURE')
    else this.links.send(target, frame, frame === envelope ? body : utf8(JSON.stringify(frame)))
  }

  private reject(envelope: DeviceLinkEnvelope, code: string): void {
    const { id, kind, dst, sharedTask, providerShare } = envelope
    // A refusal is the answer to the request, so it no longer counts as open and its id can be
    // used again.
    if (kind === 'invoke' || kind === 'link-open') this.requests.forget(id)
    this.deliver({
      v: PROTOCOL_VERSION,
      kind: 'relay-error',
      ...(id !== undefined && { id }),
      ...(sharedTask && { sharedTask }),
      ...(providerShare && { providerShare }),
      payload: { code, message: code, ...(dst !== undefined && { dst }) },
    })
  }

  private deliver(envelope: DeviceLinkEnvelope): void {
    // The event carries an object whose toString() writes the JSON, so a listener has to turn it
    // into a string itself.
    if (!this.isClosed && this.hello) this.emit('message', { toString: () => JSON.stringify(envelope) })
  }

  close(code = 1000): void {
    if (this.isClosed) return
    // Set before the parts are closed, so that whatever they still report is no longer delivered
    // and a second close() does nothing. The first code therefore wins: 4410 is not replaced by a
    // later 1000.
    this.isClosed = true
    this.clock.clearTimeout(this.refreshTimer)
    this.uplink.close()
    this.links.close()
    this.requests.clear()
    this.clock.setTimeout(() => this.emit('close', code, ''), 0)
  }
  terminate(): void {
    this.close(1006)
  }
}

/** What a renewed certificate must not change. */
function identityOf({ base, rootPublicKey, certificate, identity }: PortableSkeinClient): string {
  const { networkId, subject } = certificate
  const { deviceId, signingKey, transportKey } = identity
  // Written as a JSON array so that neighbouring fields can't run together: "ab","c" differs from
  // "a","bc". Fields of the certificate that aren't listed may change with a renewal.
  return JSON.stringify([base, rootPublicKey, networkId, subject, deviceId, signingKey, transportKey])
}
