/*
 * Keeps one relay connection open while running and holds a link for each phone, or each guest
 * member on a phone, that has sent something through it. Incoming envelopes are sorted in receive:
 * relay notices interrupt links, and the rest goes to the direct paths or to a link made on first
 * contact. Outgoing envelopes, those of the links and direct paths included, share one write
 * method, which drops what it can't send. Links outlast a closed connection; they are interrupted
 * and used again after the reconnect.
 */
import { isListMessagePush } from 'tamber-shared/answers/message-bodies'
import type { Clock, Timer } from 'tamber-shared/clock'
import type {
  DeviceLinkEnvelope,
  NotifyPayload,
  PresenceChangedPayload,
  RelayErrorPayload,
  SharedTaskScope,
} from 'tamber-shared/envelope'
import { SESSIONS_TOPIC, topicForPush } from 'tamber-shared/event-topics'
import { CONTROLLER_CAPABILITY_SESSION_LIST_MESSAGES_V1, PROTOCOL_VERSION } from 'tamber-shared/protocol'
import { DirectPaths } from '../direct/direct-paths.ts'
import type { Machine } from '../machine.ts'
import type { HostConnection, HostRelayLink } from '../types.ts'
import { APP_VERSION, type Guest, PhoneLink } from './phone-link.ts'

const RECONNECT_MS = 1_000

export interface Presence {
  remoteControlEnabled: boolean
  busy: boolean
}
export interface PhonesOptions {
  createPeer?: Machine['createPeer']
  packing?: Machine['packing']
  relay: HostRelayLink
  clock: Clock
  name: string
  presence: Presence
  invoke: (link: PhoneLink, channel: string, args: unknown[]) => unknown
}

/** The computer's connection to the relay, and the phones that it reaches through it. */
export class Phones {
  private readonly options: PhonesOptions
  /**
   * Keyed by keyOf. Entries stay after an interruption, so a returning phone meets the same
   * PhoneLink.
   */
  private readonly links = new Map<string, PhoneLink>()
  private presence: Presence
  private connection: HostConnection | null = null
  private reconnection: Timer | null = null
  private isRunning = false
  /**
   * A point on the monotonic clock. Minus infinity lies before any reading, so nothing hangs until
   * hang is called.
   */
  private hangsUntil = Number.NEGATIVE_INFINITY
  private readonly direct: DirectPaths

  constructor(options: PhonesOptions) {
    this.options = options
    this.direct = new DirectPaths({
      createPeer: options.createPeer,
      clock: options.clock,
      // Read at call time, because connect replaces the connection and none exists yet during
      // construction.
      deviceId: () => this.connection?.deviceId ?? null,
      linkOf: (phoneId) => this.links.get(keyOf(phoneId)),
      write: (envelope) => this.write(envelope),
      hangs: () => this.hangs,
    })
    this.presence = options.presence
  }

  start(): void {
    this.isRunning = true
    this.connect()
  }

  /**
   * The flag falls first, or the close handler would plan a reconnect. The links end while the
   * connection is still there to write to, and it closes last.
   */
  stop(): void {
    this.isRunning = false
    this.options.clock.clearTimeout(this.reconnection)
    for (const link of this.links.values()) link.end()
    this.direct.clear()
    this.connection?.close()
  }

  get directPaths(): number {
    return this.direct.count
  }
  failDirectPaths(): void {
    this.direct.failWithNextAnswer()
  }

  /**
   * For this long, envelopes to and from phones are dropped while the connection stays open. With
   * the clock at 5000, hang(2000) lasts until it reads 7000.
   */
  hang(ms: number): void {
    this.hangsUntil = this.options.clock.monotonic() + ms
  }
  private get hangs(): boolean {
    return this.options.clock.monotonic() < this.hangsUntil
  }

  setPresence(change: Partial<Presence>): void {
    // The change is merged before comparing, so setting busy to true twice sends one envelope. The
    // envelope carries just the change; if it can't be written, the next hello still brings the
    // full presence.
    const next = { ...this.presence, ...change }
    if (next.busy === this.presence.busy && next.remoteControlEnabled === this.presence.remoteControlEnabled) return
    this.presence = next
    this.write({ v: PROTOCOL_VERSION, kind: 'presence-set', payload: change })
  }

  /** To every phone that follows what the push is about; one without a topic goes to all of the account. */
  push(channel: string, payload: unknown, ownerStamp?: unknown): void {
    const topic = topicForPush(channel, payload)
    // A link that follows the topic gets the payload untouched. Failing that, a link on the
    // sessions list gets a copy marked listMessage, so the shared payload object is never altered.
    for (const link of this.links.values()) {
      if (topic === null ? !link.guest : link.topics.has(topic)) link.push(channel, payload, ownerStamp)
      else if (followsListOnly(link) && isListMessagePush(channel, payload))
        link.push(channel, { ...(payload as object), listMessage: true }, ownerStamp)
    }
  }

  /** By way of the cloud, which finds the devices that want to be told. */
  notifyOwner(payload: NotifyPayload): void {
    this.write({ v: PROTOCOL_VERSION, kind: 'notify', payload })
  }

  /**
   * Looks for the exact topic: a phone that gets list messages by way of SESSIONS_TOPIC does not
   * count as following the topic they are about.
   */
  follows(topic: string): boolean {
    return [...this.links.values()].some((link) => link.topics.has(topic))
  }

  private connect(): void {
    if (!this.isRunning) return
    const connection = this.options.relay.connect()
    this.connection = connection
    connection.onEnvelope((envelope) => this.receive(envelope))
    connection.onClose(() => {
      // After stop the links have already ended, so there is nothing to interrupt or reconnect.
      // Otherwise one new attempt follows RECONNECT_MS later, and its own close handler plans the
      // next.
      if (!this.isRunning) return
      for (const link of this.links.values()) link.interrupt()
      this.reconnection = this.options.clock.setTimeout(() => this.connect(), RECONNECT_MS)
    })
    const hello = { deviceName: this.options.name, platform: 'linux', appVersion: APP_VERSION, capabilities: [] }
    this.write({ v: PROTOCOL_VERSION, kind: 'hello', payload: { ...hello, ...this.presence } })
  }

  private write(envelope: DeviceLinkEnvelope): void {
    // Nothing is queued here: without an open connection the envelope is gone, and repeating it is
    // up to the sender. A hang holds back just what has a dst, so hello and presence still go out.
    if (this.connection?.isOpen && !(this.hangs && envelope.dst)) this.connection.send(envelope)
  }

  private receive(envelope: DeviceLinkEnvelope): void {
    const { kind, src, payload, sharedTask } = envelope
    if (src && this.hangs) return
    if (kind === 'relay-error') {
      const { code, dst } = payload as RelayErrorPayload
      // The relay names whom it could not reach, so the key is built from dst and the target role,
      // not from a source. Other error codes leave the link alone.
      if (code === 'DEVICE_OFFLINE' || code === 'FORBIDDEN') this.links.get(keyOf(dst, sharedTask?.target))?.interrupt()
    } else if (kind === 'presence-changed') {
      const { deviceId, online } = payload as PresenceChangedPayload
      if (!online) this.links.get(keyOf(deviceId))?.interrupt()
    } else if (src && (sharedTask || !this.direct.receive(envelope))) this.linkOf(src, sharedTask).handle(envelope)
  }

  private linkOf(phoneId: string, scope: SharedTaskScope | undefined): PhoneLink {
    const { source } = scope ?? {}
    const key = keyOf(phoneId, source)
    let link = this.links.get(key)
    if (!link) {
      // Only the guest role makes a guest link; any other source in a shared task gets null here,
      // though its answers still carry the task's scope.
      const guest: Guest | null =
        scope && source?.role === 'guest' ? { sharedTaskId: scope.sharedTaskId, memberId: source.memberId } : null
      // Back to whoever asked; the relay fills in the new source.
      const answerScope = scope && source && { sharedTask: { sharedTaskId: scope.sharedTaskId, target: source } }
      link = new PhoneLink({
        phoneId,
        guest,
        clock: this.options.clock,
        write: (answer) => this.write({ ...answer, ...answerScope }),
        invoke: this.options.invoke,
        packing: this.options.packing,
        direct: this.direct,
      })
      this.links.set(key, link)
    }
    return link
  }
}

/** A member id belongs to one shared task, so it tells the tasks of one phone apart too. */
function keyOf(phoneId = '', role?: SharedTaskScope['target']): string {
  // Phone "p1" with guest member "m7" gives "p1 m7", while the same phone without a guest role
  // gives "p1", so the two never share a link.
  return role?.role === 'guest' ? `${phoneId} ${role.memberId}` : phoneId
}

function followsListOnly(link: PhoneLink): boolean {
  return link.topics.has(SESSIONS_TOPIC) && link.understands(CONTROLLER_CAPABILITY_SESSION_LIST_MESSAGES_V1)
}
