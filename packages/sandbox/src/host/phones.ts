/*
 * Holds the computer's single connection to the relay and hands each incoming envelope to the link
 * it belongs to, creating that link on first contact. When the connection closes, every link is
 * interrupted and a new connection is tried after a pause, for as long as `running` holds. Links
 * outlive connections, so they can carry on with what the phone had not yet acknowledged.
 */
import type { DeviceLinkEnvelope, SharedTaskScope } from 'tamber-shared/envelope'
import { topicForPush } from 'tamber-shared/event-topics'
import { PROTOCOL_VERSION } from 'tamber-shared/protocol'
import type { Clock } from '../clock.ts'
import { PhoneLink } from './phone-link.ts'
import type { HostConnection, HostRelayLink } from './types.ts'

const RECONNECT_MS = 1_000

export interface PhonesOptions {
  relay: HostRelayLink
  clock: Clock
  name: string
  invoke: (link: PhoneLink, channel: string, args: unknown[]) => unknown
}

/** The computer's connection to the relay, and the phones that it reaches through it. */
export class Phones {
  private readonly options: PhonesOptions
  private readonly links = new Map<string, PhoneLink>()
  private connection: HostConnection | null = null
  private running = false
  private presence = { remoteControlEnabled: true, busy: false }

  constructor(options: PhonesOptions) {
    this.options = options
  }

  start(): void {
    this.running = true
    this.connect()
  }

  stop(): void {
    // Cleared before the connection closes, so that a reconnect timer which fires later finds it
    // `false` and does nothing.
    this.running = false
    for (const link of this.links.values()) link.interrupt()
    this.connection?.close()
  }

  setPresence(presence: Partial<typeof this.presence>): void {
    // Kept as well as sent: a change made before the first connection can't go out yet, but
    // `connect` includes it in its `hello`, as it does after each reconnect.
    this.presence = { ...this.presence, ...presence }
    this.write({ v: PROTOCOL_VERSION, kind: 'presence-set', payload: this.presence })
  }

  /** To every phone that follows what the push is about; one without a topic goes to all. */
  push(channel: string, payload: unknown, ownerStamp?: unknown): void {
    const topic = topicForPush(channel, payload)
    for (const link of this.links.values()) {
      if (topic === null || link.topics.has(topic)) link.push(channel, payload, ownerStamp)
    }
  }

  private connect(): void {
    if (!this.running) return
    const connection = this.options.relay.connect()
    this.connection = connection
    connection.onEnvelope((envelope) => this.receive(envelope))
    connection.onClose(() => {
      for (const link of this.links.values()) link.interrupt()
      this.options.clock.setTimeout(() => this.connect(), RECONNECT_MS)
    })
    const hello = { deviceName: this.options.name, platform: 'linux', appVersion: '1.0.0', capabilities: [] }
    this.write({ v: PROTOCOL_VERSION, kind: 'hello', payload: { ...hello, ...this.presence } })
  }

  private write(envelope: DeviceLinkEnvelope): void {
    this.connection?.send(envelope)
  }

  private receive(envelope: DeviceLinkEnvelope): void {
    const { src, sharedTask } = envelope
    // Without a source there is nobody to answer, so the envelope is dropped.
    if (!src) return
    const guest = sharedTask?.source?.role === 'guest' ? sharedTask.source.memberId : ''
    // One phone can have several links: its own, and one for each shared task, told apart by
    // member when it asks as a guest. Phone `p` alone gives `["p","",""]`, and as guest `m` in
    // task `t` it gives `["p","t","m"]`.
    const key = JSON.stringify([src, sharedTask?.sharedTaskId ?? '', guest])
    let link = this.links.get(key)
    if (!link) {
      link = new PhoneLink({
        phoneId: src,
        clock: this.options.clock,
        // Answers carry the scope of the envelope that created the link, which is why the task and
        // the guest are part of the key.
        write: (answer) => this.write(sharedTask ? { ...answer, sharedTask: answerScope(sharedTask) } : answer),
        invoke: this.options.invoke,
      })
      this.links.set(key, link)
    }
    link.handle(envelope)
  }
}

/** Back to whoever asked; the relay fills in the new source. */
function answerScope({ sharedTaskId, source, target }: SharedTaskScope): SharedTaskScope {
  // The asker becomes the target; if no source was given, the target stays as it was.
  return { sharedTaskId, target: source ?? target }
}
