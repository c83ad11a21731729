/*
 * This code plays the service and the transport in memory, so that real sockets can be tested with
 * real certificates and signatures but without a connection. TestNetwork holds the directory and
 * the delegations and copies them into the uplink of each open device; publish() then makes the
 * sockets read them. Dials look up the other side by its transport key and join two channel ends
 * that pass bytes by microtask. Switches and counters on the network let a test cause an outage
 * and see how often devices tried. TestDevice wraps one socket and records what it emits.
 */
import { ed25519 } from '@noble/curves/ed25519.js'
import type { DeviceLinkEnvelope } from '../../../envelope.ts'
import { PROTOCOL_VERSION } from '../../../protocol.ts'
import type { SkeinCertificate, SkeinDirectoryDevice } from '../../certificates.ts'
import { ChannelEvents } from '../../channel-events.ts'
import { delegationPayload, type SkeinDelegation, verifyMobileSkeinDelegation } from '../../delegations.ts'
import { keyHex, toBase64Url, utf8 } from '../../encodings.ts'
import { verifyMobileSkeinCertificate } from '../../signatures.ts'
import { SocketEvents } from '../../socket-events.ts'
import type { PortableSkeinClient } from '../signed-client.ts'
import { SkeinSocket } from '../socket.ts'
import type { SkeinChannel, SkeinSocketOptions, SkeinTransport, SkeinTransportOptions } from '../socket-types.ts'
import { createTestAuthority } from './test-service.ts'

const DAY = 86_400_000

/**
 * An uplink that carries nothing: datagrams and presence go nowhere, so devices can meet only
 * through the transport below. It serves to hold the directory, to emit events and to report how
 * long it has been silent.
 */
class TestUplink extends SocketEvents<{ directory: () => void; close: (code: number) => void }> {
  notifications = false
  silentMs = 0
  devices: SkeinDirectoryDevice[] = []
  delegations: SkeinDelegation[] = []
  delegationRequests = []
  onDatagram() {}
  send() {}
  presence() {}
  close() {}
}

class TestChannel implements SkeinChannel {
  readonly remoteId: string
  readonly bufferedAmount = 0
  readonly events = new ChannelEvents()
  /**
   * Each end points to the other, so it can be set only once both exist, which connect() does
   * before handing either out.
   */
  other!: TestChannel
  constructor(remoteId: string) {
    this.remoteId = remoteId
  }
  onData = (handler: (bytes: Uint8Array) => void) => this.events.onData(handler)
  onClose = (handler: () => void) => this.events.onClose(handler)
  send(bytes: Uint8Array) {
    // The bytes arrive after the sender's call has returned, as on a real connection, and in the
    // order they were sent. The array isn't copied here.
    queueMicrotask(() => this.other.events.data(bytes))
  }
  close() {
    // Both ends hear of it, whichever was closed. Bytes sent before have their microtask queued
    // earlier, so they still arrive first.
    for (const end of [this, this.other]) queueMicrotask(() => end.events.close())
  }
  path = () => 'relay' as const
  stats = () => null
}

/** A network in memory: a service that can go away, and channels that can break, between real sockets. */
export class TestNetwork {
  isServiceThere = true
  /** The service lets nobody in any more. */
  refuses = false
  /** How often any device tried to reach the service. */
  attempts = 0
  /** How often any device dialled another. */
  dials = 0
  /**
   * A test may replace this list. Open uplinks see the change at the next publish(), new ones when
   * they connect.
   */
  delegations: SkeinDelegation[] = []
  private readonly authority = createTestAuthority()
  private readonly directory = new Map<string, SkeinDirectoryDevice>()
  private readonly uplinks = new Map<string, TestUplink>()
  /**
   * Keyed by transport key in hexadecimal digits, unlike the directory and the uplinks, which go
   * by device id. A socket opened again with the same key takes the place of the former one.
   */
  private readonly listeners = new Map<string, SkeinTransportOptions>()
  private readonly channels = new Set<TestChannel>()

  certify(deviceId: string, subject?: string) {
    const { seed, identity } = this.authority.createKeys(deviceId)
    // The seed is returned as well, because delegate() has to sign with the host's own key.
    return { seed, certificate: this.authority.certify(identity, subject) }
  }

  delegate(host: ReturnType<TestNetwork['certify']>, guest: SkeinCertificate, resourceId: string): SkeinDelegation {
    const delegation: SkeinDelegation = {
      ...{
        v: 2,
        id: `grant-${guest.deviceId}`,
        kind: 'shared-task',
        networkId: host.certificate.networkId,
        resourceId,
      },
      hostDeviceId: host.certificate.deviceId,
      guestDeviceId: guest.deviceId,
      guestSigningKey: guest.signingKey,
      guestTransportKey: guest.transportKey,
      issuedAt: Date.now(),
      expiresAt: Date.now() + DAY,
      issuerCertificate: host.certificate,
      scope: { memberId: 'grace', guestSubject: 'grace', memberVersion: 1 },
      signature: '',
    }
    // Signed last, since the payload is built from the finished delegation. The scope names
    // 'grace' whoever the guest is, so a guest is to be certified with that subject.
    delegation.signature = toBase64Url(ed25519.sign(utf8(delegationPayload(delegation)), host.seed))
    return delegation
  }

  list(certificate: SkeinCertificate): void {
    const { deviceId } = certificate
    const device = { certificate, name: deviceId, online: true, remoteControlEnabled: true, capabilities: [] }
    this.directory.set(deviceId, device)
    this.publish()
  }
  remove(deviceId: string): void {
    this.directory.delete(deviceId)
    this.publish()
  }
  publish(): void {
    for (const uplink of this.uplinks.values()) {
      // The uplink is filled before the event, as the socket reads the devices from the uplink
      // when it hears it.
      this.fill(uplink)
      uplink.emit('directory')
    }
  }
  private fill(uplink: TestUplink): void {
    uplink.devices = [...this.directory.values()]
    uplink.delegations = this.delegations
  }
  closeUplinks(code: number): void {
    for (const uplink of this.uplinks.values()) uplink.emit('close', code)
    // The closed uplinks are forgotten, so a later publish() reaches a device again only after it
    // has connected anew.
    this.uplinks.clear()
  }
  /** The uplinks are dead, and nobody has told the devices. */
  silence(): void {
    // Far above the ten seconds after which a socket doubts its uplink. Uplinks made later start
    // at 0 again.
    for (const uplink of this.uplinks.values()) uplink.silentMs = 60_000
  }
  breakChannels(): void {
    // The set holds the dialling end of each channel; its close() reaches the other end too.
    for (const channel of this.channels) channel.close()
    this.channels.clear()
  }

  async open(
    certificate: SkeinCertificate,
    { delegation, ...options }: Partial<SkeinSocketOptions> & { delegation?: SkeinDelegation } = {},
  ) {
    // A guest is opened with the host's certificate, so its own id and keys have to come from the
    // delegation.
    const { deviceId, signingKey, transportKey } = delegation
      ? {
          deviceId: delegation.guestDeviceId,
          signingKey: delegation.guestSigningKey,
          transportKey: delegation.guestTransportKey,
        }
      : certificate
    const client = {
      ...{ base: 'https://home.example', rootPublicKey: this.authority.rootPublicKey, certificate, delegation },
      identity: { deviceId, signingKey, transportKey },
      connect: async () => {
        // Counted before anything can fail, so attempts during an outage count as well.
        this.attempts++
        // The two errors lead to different ends: after this one the socket closes as removed,
        // after the next it goes on trying.
        if (this.refuses) throw new Error('SKEIN_UPGRADE_401')
        if (!this.isServiceThere) throw new Error('SKEIN_SOCKET_ERROR')
        const uplink = new TestUplink()
        // Filled before it is returned, because the socket takes the directory as soon as the
        // uplink is up.
        this.fill(uplink)
        this.uplinks.set(deviceId, uplink)
        return uplink
      },
    }
    const own = keyHex(transportKey)
    const socket = await SkeinSocket.openWithBindings({
      client: client as unknown as PortableSkeinClient,
      userId: certificate.subject,
      ...options,
      bindings: {
        verifyCertificate: verifyMobileSkeinCertificate,
        verifyDelegation: verifyMobileSkeinDelegation,
        // The bindings of a test come after these, so it can replace a single one and keep the
        // rest.
        createTransport: async (transport) => this.transport(own, transport),
        ...options.bindings,
      },
    })
    return new TestDevice(socket, deviceId)
  }

  private transport(own: string, options: SkeinTransportOptions): SkeinTransport {
    this.listeners.set(own, options)
    return {
      dial: {},
      connect: async ({ id }) => {
        this.dials++
        // Gives way once, so that another device can start its own dial before this one is
        // answered.
        await Promise.resolve()
        const listener = this.listeners.get(id)
        // A device that isn't open and one that doesn't admit the caller fail alike, so the
        // dialler can't tell them apart.
        if (!listener?.admit(own)) throw new Error('NOT_THERE')
        // Each end is named after the key of the device on the other side: the dialler's end
        // carries the id it dialled, the listener's end the dialler's own key.
        const [here, there] = [new TestChannel(id), new TestChannel(own)]
        here.other = there
        there.other = here
        this.channels.add(here)
        listener.onIncoming(there)
        return here
      },
      close: async () => void this.listeners.delete(own),
    }
  }
}

/** Drives a socket as the device-link client does, and keeps what it hears. */
export class TestDevice {
  readonly heard: DeviceLinkEnvelope[] = []
  closeCode: number | undefined
  readonly socket: SkeinSocket
  readonly deviceId: string

  constructor(socket: SkeinSocket, deviceId: string) {
    this.socket = socket
    this.deviceId = deviceId
    // Subscribing after the socket has opened misses nothing, as messages wait for the hello and
    // the close event waits for a timer. String() is what turns the event's object into JSON.
    socket.on('message', (data) => void this.heard.push(JSON.parse(String(data))))
    socket.on('close', (code) => {
      this.closeCode = code
    })
  }
  say(envelope: Omit<DeviceLinkEnvelope, 'v'>): void {
    this.socket.send(JSON.stringify({ v: PROTOCOL_VERSION, ...envelope }))
  }
  /**
   * Remote control is off unless asked for, so a device greeted without an argument refuses
   * invokes from others.
   */
  greet(remoteControlEnabled = false): void {
    const hello = { deviceName: this.deviceId, platform: 'test', appVersion: '1', busy: false, capabilities: [] }
    this.say({ kind: 'hello', payload: { ...hello, remoteControlEnabled } })
  }
  of(kind: DeviceLinkEnvelope['kind']): DeviceLinkEnvelope[] {
    return this.heard.filter((envelope) => envelope.kind === kind)
  }
  /** What the socket refused, as "id code". */
  refusals(): string[] {
    return this.of('relay-error').map(({ id, payload }) => `${id} ${(payload as { code: string }).code}`)
  }
  /** Whether the other device is online as far as this one was told. */
  sees(deviceId: string): boolean {
    const told = this.of('presence-changed').map(({ payload }) => payload as { deviceId: string; online: boolean })
    // The latest notice counts, since a device may be told offline and online several times. A
    // device never mentioned counts as not seen.
    return told.findLast((presence) => presence.deviceId === deviceId)?.online ?? false
  }
}
