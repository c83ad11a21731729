/*
 * Runs a device's side of the WebSocket to the network's service. `open` sets the socket's
 * handlers and waits for a hello; after it, text messages replace the directory lists and binary
 * ones bring datagrams for the receiver. Outgoing datagrams gather in the queues and leave
 * together on a timer. Whatever is thrown while receiving ends in `fail`, which closes the uplink
 * for good.
 */
import { type Clock, systemClock, type Timer } from '../clock.ts'
import { asRecord, parseJson } from '../read-record.ts'
import { MAX_CONTROL_BYTES } from '../skein.ts'
import type { SkeinDirectoryDevice } from './certificates.ts'
import { decodeDatagrams } from './datagram-frames.ts'
import type { SkeinDelegation, SkeinDelegationRequest } from './delegations.ts'
import { utf8 } from './encodings.ts'
import { SkeinError } from './skein-error.ts'
import { SocketEvents } from './socket-events.ts'
import { UplinkQueues } from './uplink-queues.ts'

const PROTOCOL_VERSION = 2
const HANDSHAKE_MS = 10_000
const MAX_EARLY_DATAGRAMS = 512
const MAX_EARLY_BYTES = 1_048_576
const MAX_SOCKET_BYTES = 1_048_576
const OPEN = 1

/** A WebSocket, as every platform has it. */
export interface UplinkWebSocket {
  readonly readyState: number
  readonly bufferedAmount: number
  /**
   * Has to be 'arraybuffer' for datagrams to arrive: bytesOf can't read a Blob, and the frame
   * would be refused as invalid.
   */
  binaryType: BinaryType
  onmessage: ((event: { data: unknown }) => void) | null
  onerror: ((event: { message?: string }) => void) | null
  onclose: ((event: { code: number }) => void) | null
  send(data: string | Uint8Array<ArrayBuffer>): void
  close(): void
}
/** What the uplink needs of the client that opened its socket. */
export interface UplinkClient {
  readonly identity: { deviceId: string }
  readonly delegation?: SkeinDelegation | undefined
  /**
   * Called before each message is read; if it throws, the uplink closes.
   */
  assertCurrent(): void
  trustedDirectory(devices: unknown[], delegations: unknown[], requests: unknown[]): boolean
}
export interface UplinkPresence {
  platform?: string
  appVersion?: string
  busy?: boolean
  deviceName?: string
}
type DatagramReceiver = (deviceId: string, bytes: Uint8Array) => void

/** A device's connection to the network's service: the directory comes over it, and datagrams pass both ways. */
export class PortableUplink extends SocketEvents<{ directory: () => void; close: (code: number) => void }> {
  readonly kind = 'skein'
  devices: SkeinDirectoryDevice[] = []
  delegations: SkeinDelegation[] = []
  delegationRequests: SkeinDelegationRequest[] = []
  /** The service passes notifications on. */
  notifications = false
  private isClosed = false
  private isGreeted = false
  private heardAt: number
  private receiver: DatagramReceiver | null = null
  private early: { deviceId: string; bytes: Uint8Array }[] = []
  private earlyBytes = 0
  private readonly queues = new UplinkQueues()
  private flushTimer: Timer | null = null
  private readonly socket: UplinkWebSocket
  private readonly client: UplinkClient
  private readonly clock: Clock

  private constructor(socket: UplinkWebSocket, client: UplinkClient, clock: Clock) {
    super()
    this.socket = socket
    this.client = client
    this.clock = clock
    // Counts from construction, so silentMs has a meaning before the first message.
    this.heardAt = clock.monotonic()
  }

  /** Resolves with the service's first word, which must be a directory that this device can believe. */
  static open(socket: UplinkWebSocket, client: UplinkClient, clock: Clock = systemClock): Promise<PortableUplink> {
    const uplink = new PortableUplink(socket, client, clock)
    return new Promise((resolve, reject) => {
      // Before the hello this rejects the opening. Afterwards the promise is settled, the
      // rejection has no effect, and closing is what remains.
      const fail = (error: unknown) => {
        clock.clearTimeout(timer)
        reject(error instanceof Error ? error : new SkeinError('INVALID_CONTROL'))
        uplink.close()
      }
      const timer = clock.setTimeout(() => fail(new SkeinError('SKEIN_HANDSHAKE_TIMEOUT')), HANDSHAKE_MS)
      socket.onerror = ({ message = '' }) => {
        // Takes 401 or 403 only where no digit adjoins, so a longer number doesn't pass for a
        // refusal.
        const refusal = /(?<!\d)40[13](?!\d)/.exec(message)?.[0]
        fail(new SkeinError(refusal ? `SKEIN_UPGRADE_${refusal}` : 'SKEIN_SOCKET_ERROR'))
      }
      socket.onclose = ({ code }) => {
        // Closes the uplink before 'close' is emitted, so listeners find it closed. The event also
        // follows a close() from this side, once the socket reports it.
        fail(new SkeinError(`SKEIN_CLOSED_${code}`))
        uplink.emit('close', code)
      }
      socket.onmessage = ({ data }) => {
        // Messages still under way after close() are dropped.
        if (uplink.isClosed) return
        uplink.heardAt = clock.monotonic()
        try {
          uplink.receive(data)
        } catch (error) {
          fail(error)
          return
        }
        if (!uplink.isGreeted) return
        // Runs again with every later message, without effect: the timer is gone and a promise
        // resolves once.
        clock.clearTimeout(timer)
        resolve(uplink)
      }
    })
  }

  /** For how long the service has said nothing. */
  get silentMs(): number {
    return this.clock.monotonic() - this.heardAt
  }

  private receive(data: unknown): void {
    this.client.assertCurrent()
    if (typeof data === 'string') this.receiveControl(data)
    else this.receiveDatagrams(data)
  }

  private receiveControl(text: string): void {
    // A text never has more UTF-16 units than UTF-8 bytes, so the first check spares encoding a
    // text that is too long anyway.
    if (text.length > MAX_CONTROL_BYTES || utf8(text).length > MAX_CONTROL_BYTES)
      throw new SkeinError('INVALID_CONTROL')
    const message = asRecord(parseJson(text))
    if (!message) throw new SkeinError('INVALID_CONTROL')
    // Left out, delegationRequests counts as an empty list; null doesn't, and is refused below.
    const { type, devices, delegations, delegationRequests = [] } = message
    const isDirectory = type === 'hello' || type === 'directory'
    const areLists = Array.isArray(devices) && Array.isArray(delegations) && Array.isArray(delegationRequests)
    if (!isDirectory || !areLists || !this.client.trustedDirectory(devices, delegations, delegationRequests))
      throw new SkeinError('UNTRUSTED_DIRECTORY')
    // The greeting comes before the lists are stored, so a refused hello leaves them as they were.
    if (type === 'hello') this.greet(message)
    else if (!this.isGreeted) throw new SkeinError('INVALID_HELLO')
    this.devices = devices
    this.delegations = delegations
    this.delegationRequests = delegationRequests
    // The hello needs no event, because the lists are filled by the time `open` resolves.
    if (type === 'directory') this.emit('directory')
  }

  private greet({ protocolVersion, deviceId, notifications }: Record<string, unknown>): void {
    const { identity, delegation } = this.client
    // A device with a delegation is known to the service as a guest: the delegation id 'g1' makes
    // 'guest:g1'.
    const ownId = delegation ? `guest:${delegation.id}` : identity.deviceId
    // A second hello is refused too, so the identity is settled once for each connection.
    if (this.isGreeted || protocolVersion !== PROTOCOL_VERSION || deviceId !== ownId)
      throw new SkeinError('INVALID_HELLO')
    this.isGreeted = true
    this.notifications = notifications === true
  }

  private receiveDatagrams(data: unknown): void {
    if (!this.isGreeted) throw new SkeinError('INVALID_HELLO')
    const frame = bytesOf(data)
    const decoded = frame && decodeDatagrams(frame)
    if (!decoded) throw new SkeinError('INVALID_DATAGRAM_FRAME')
    const { deviceId, datagrams } = decoded
    for (const bytes of datagrams) {
      if (this.receiver) this.receiver(deviceId, bytes)
      else this.keepEarly(deviceId, bytes)
    }
  }

  private keepEarly(deviceId: string, bytes: Uint8Array): void {
    this.earlyBytes += bytes.length
    // The sum already includes this datagram, so exactly 1,048,576 bytes still pass. The throw
    // closes the uplink.
    if (this.early.length >= MAX_EARLY_DATAGRAMS || this.earlyBytes > MAX_EARLY_BYTES)
      throw new SkeinError('SKEIN_RECEIVE_BACKPRESSURE')
    this.early.push({ deviceId, bytes: bytes.slice() })
  }

  /** Also hands over what came before anybody asked. */
  onDatagram(receiver: DatagramReceiver): void {
    this.receiver = receiver
    const { early } = this
    // Emptied before the handover, so a receiver that calls onDatagram again doesn't hear the same
    // ones twice.
    this.early = []
    this.earlyBytes = 0
    for (const { deviceId, bytes } of early) receiver(deviceId, bytes)
  }

  /** Datagrams of one turn leave together. */
  send(deviceId: string, bytes: Uint8Array): void {
    // Drops the datagram silently when the socket isn't open or the queues refuse it; callers must
    // send again what has to arrive.
    if (this.isClosed || this.socket.readyState !== OPEN || !this.queues.add(deviceId, bytes)) return
    // The first datagram sets the timer, and those that follow in the same turn just join the
    // queues.
    this.flushTimer ??= this.clock.setTimeout(() => this.flush(), 0)
  }

  private flush(): void {
    // Without this reset, `send` would never set another timer and nothing more would leave.
    this.flushTimer = null
    for (const frame of this.queues.takeFrames()) {
      // The queues are empty by now, so returning here drops the remaining frames. A socket with
      // over 1,048,576 bytes still waiting gets no more.
      if (this.socket.readyState !== OPEN || this.socket.bufferedAmount > MAX_SOCKET_BYTES) return
      try {
        this.socket.send(frame)
      } catch {
        // As if it had been lost on the way.
      }
    }
  }

  presence(remoteControlEnabled: boolean, capabilities: readonly string[], info: UplinkPresence = {}): void {
    if (this.isClosed || this.socket.readyState !== OPEN) return
    const { platform, appVersion, busy, deviceName } = info
    // Picks the four known fields, so nothing else on `info` is sent; JSON.stringify leaves out
    // those that are undefined.
    const known = { platform, appVersion, busy, deviceName }
    this.socket.send(JSON.stringify({ type: 'presence', remoteControlEnabled, capabilities, ...known }))
  }

  close(): void {
    if (this.isClosed) return
    // Set before the socket is closed: its onclose calls `fail`, which comes back here and must
    // find the work done.
    this.isClosed = true
    this.clock.clearTimeout(this.flushTimer)
    this.queues.clear()
    this.early = []
    this.socket.close()
  }
}

function bytesOf(data: unknown): Uint8Array | null {
  if (data instanceof ArrayBuffer) return new Uint8Array(data)
  // A view may cover just a part of its buffer, so offset and length go along; otherwise
  // neighbouring bytes would be read as part of the frame.
  return ArrayBuffer.isView(data) ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength) : null
}
