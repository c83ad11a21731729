/*
 * Passes JSON frames between connected devices and keeps track of which of them are online.
 * connect books a connection and returns the link through which its frames come in; receive parses
 * and checks a frame, handle picks the answer by kind, and route finds the receiver. Whatever the
 * relay sends goes through write, and so through the gate. Two collections are shared: connections
 * holds those not yet dropped, online the newest greeted one of a device. A connection has to say
 * hello before anything else.
 */
import {
  type DeviceLinkEnvelope,
  type HelloPayload,
  isKnownInboundEnvelope,
  isValidInboundEnvelope,
  type NotifyPayload,
  type PresenceChangedPayload,
  type PresenceRecord,
  ROUTED_KINDS,
} from 'tamber-shared/envelope'
import { CONTROL_KINDS, MAX_FRAME_BYTES, PROTOCOL_VERSION } from 'tamber-shared/protocol'
import { type Devices, deviceName } from '../cloud/devices/devices.ts'
import type { FrameGate, Member, RelayLink, Wire } from './relay-link.ts'

/** A device that takes no more is told so to its senders, instead of the relay keeping its frames. */
const MAX_BUFFERED_BYTES = 8 * MAX_FRAME_BYTES

/**
 * Without the version, which write puts in.
 */
type Frame = Omit<DeviceLinkEnvelope, 'v'>
/** Frames that carry a scope travel between accounts; whoever serves that scope decides where to. */
export interface ScopeRouter {
  /** The frame as the far device gets it and who that is, or the code of the refusal. */
  route(
    sender: Member,
    envelope: DeviceLinkEnvelope,
  ): { to: Pick<Member, 'accountId' | 'deviceId'>; envelope: DeviceLinkEnvelope } | string
}

export interface RelayOptions {
  devices: Devices
  capabilities: string[]
  gate: FrameGate
  scopes: ScopeRouter
  /** Resolves to the code of the refusal, or to null. */
  notify(sender: Member, notification: NotifyPayload): string | null
}

export interface Relay {
  connect(member: Member, wire: Wire): RelayLink
  isOnline(accountId: string, deviceId: string): boolean
  announce(accountId: string, deviceId: string): void
  /** As if the device itself had said so. */
  setPresence(accountId: string, deviceId: string, presence: PresenceRecord): void
  /** Closes the connections that fit. */
  disconnect(fits: (member: Member) => boolean, code: number, reason: string): number
  /** A frame of the relay's own; lost when the device is offline. */
  deliver(to: Pick<Member, 'accountId' | 'deviceId'>, frame: Frame): void
}

/**
 * Booked by connect before any hello. Its online flag turns true in greet and is not set back;
 * whether it is still the current one of its device is for the online map to say.
 */
interface Connection {
  member: Member
  wire: Wire
  online: boolean
}

/**
 * The account is part of the key, so the same device id under two accounts stays two devices.
 */
const keyOf = (accountId: string, deviceId: string) => `${accountId} ${deviceId}`

export function createRelay(options: RelayOptions): Relay {
  const { devices, gate } = options
  const connections = new Set<Connection>()
  /** One connection a device: the newest. */
  const online = new Map<string, Connection>()

  // The test for membership sits inside the callback, at the moment of sending: should the gate
  // run it after the connection was dropped, the frame goes nowhere.
  const write = (connection: Connection, frame: Frame) => {
    const envelope: DeviceLinkEnvelope = { v: PROTOCOL_VERSION, ...frame }
    gate.pass(connection.member, envelope, () => {
      if (connections.has(connection)) connection.wire.send(JSON.stringify(envelope))
    })
  }

  /** Taken off the books first, so that nothing is sent to a socket on its way out. */
  function drop(connection: Connection): void {
    // A connection can be dropped twice, by close and again by closed; the second time ends here.
    if (!connections.delete(connection)) return
    gate.release(connection.member)
    const { accountId, deviceId } = connection.member
    // A replaced connection is no longer the one in the map. Its end must neither mark the device
    // offline nor be announced, as the newer connection goes on.
    if (online.get(keyOf(accountId, deviceId)) !== connection) return
    online.delete(keyOf(accountId, deviceId))
    devices.touch(accountId, deviceId)
    // Comes after the delete, because announce reads the online state from the map.
    announce(accountId, deviceId)
  }
  function close(connection: Connection, code: number, reason: string): void {
    drop(connection)
    connection.wire.close(code, reason)
  }

  function announce(accountId: string, deviceId: string): void {
    const device = devices.find(accountId, deviceId)
    // Without a record there is no name or platform to tell, so nobody hears of it.
    if (!device) return
    const payload: PresenceChangedPayload = {
      deviceId,
      online: online.has(keyOf(accountId, deviceId)),
      deviceName: deviceName(device),
      selfName: device.selfName,
      remoteControlEnabled: device.remoteControlEnabled,
      platform: device.platform,
      appVersion: device.appVersion,
      busy: device.busy,
      lastSeenAt: device.lastSeenAt,
    }
    // Goes to the online devices of the same account, except the device that it is about.
    for (const other of online.values())
      if (other.member.accountId === accountId && other.member.deviceId !== deviceId)
        write(other, { kind: 'presence-changed', payload })
  }

  function greet(connection: Connection, hello: Partial<HelloPayload>): void {
    const { accountId, deviceId, signedInAt } = connection.member
    // Signing in anew brings a removed device back, an old session does not. With removedAt 1000,
    // a session from 900 or from 1000 itself is closed, one from 1001 gets in.
    const removedAt = devices.find(accountId, deviceId)?.removedAt
    if (typeof removedAt === 'number' && signedInAt <= removedAt) {
      close(connection, 4410, 'device removed')
      return
    }
    devices.save({
      accountId,
      deviceId,
      selfName: text(hello.deviceName) || 'Unnamed device',
      platform: text(hello.platform) || 'unknown',
      appVersion: text(hello.appVersion),
      remoteControlEnabled: hello.remoteControlEnabled === true,
      busy: hello.busy === true,
    })
    const former = online.get(keyOf(accountId, deviceId))
    // The new connection takes the place before the former is closed. The other way round, drop
    // would find the former still in the map and announce the device as offline. After a second
    // hello on one connection both are the same, and nothing is closed.
    online.set(keyOf(accountId, deviceId), connection)
    connection.online = true
    if (former && former !== connection) close(former, 4409, 'replaced by a newer connection')
    write(connection, {
      kind: 'hello-ack',
      payload: {
        serverProtocolVersion: PROTOCOL_VERSION,
        deviceId,
        userId: accountId,
        capabilities: options.capabilities,
      },
    })
    announce(accountId, deviceId)
  }

  function setPresence(accountId: string, deviceId: string, presence: PresenceRecord): void {
    const device = devices.find(accountId, deviceId)
    if (!device) return
    // Only a missing value keeps the old one; false is a value and is stored.
    devices.save({
      ...device,
      remoteControlEnabled: presence.remoteControlEnabled ?? device.remoteControlEnabled,
      busy: presence.busy ?? device.busy,
    })
    announce(accountId, deviceId)
  }

  /** The code of the refusal, or null when the frame is on its way. */
  function route(member: Member, envelope: DeviceLinkEnvelope): string | null {
    if (!envelope.dst || typeof envelope.dst !== 'string') return 'FORBIDDEN'
    const scoped = envelope.sharedTask !== undefined || envelope.providerShare !== undefined
    // Without a scope the frame stays within the account, and src is overwritten with the sender's
    // own id, whatever the frame claimed.
    const routed = scoped
      ? options.scopes.route(member, envelope)
      : { to: { accountId: member.accountId, deviceId: envelope.dst }, envelope: { ...envelope, src: member.deviceId } }
    if (typeof routed === 'string') return routed
    const { accountId, deviceId } = routed.to
    const target = online.get(keyOf(accountId, deviceId))
    if (!target) return 'DEVICE_OFFLINE'
    // A device without a record counts as one that has remote control switched off.
    if (CONTROL_KINDS.has(envelope.kind) && !devices.find(accountId, deviceId)?.remoteControlEnabled)
      return 'REMOTE_DISABLED'
    if (target.wire.bufferedBytes() > MAX_BUFFERED_BYTES) return 'BACKPRESSURE'
    write(target, routed.envelope)
    return null
  }

  function refuse(connection: Connection, code: string, envelope: DeviceLinkEnvelope): void {
    // The id and the scope go back with the code, so the sender can tell which of its frames was
    // refused.
    const { id, dst, sharedTask, providerShare } = envelope
    write(connection, {
      kind: 'relay-error',
      ...(id && { id }),
      payload: { code, message: code, ...(dst && { dst }) },
      ...(sharedTask && { sharedTask }),
      ...(providerShare && { providerShare }),
    })
  }

  function handle(connection: Connection, envelope: DeviceLinkEnvelope): void {
    const { accountId, deviceId } = connection.member
    const { kind, payload } = envelope
    // Before its hello a connection is not in the online map and has no saved record, so any other
    // kind ends it.
    if (!connection.online && kind !== 'hello') close(connection, 4400, 'hello expected')
    else if (ROUTED_KINDS.has(kind)) {
      const code = route(connection.member, envelope)
      if (code) refuse(connection, code, envelope)
    } else if (!isValidInboundEnvelope(envelope)) return
    else if (kind === 'hello') greet(connection, payload as Partial<HelloPayload>)
    else if (kind === 'ping') write(connection, { kind: 'pong' })
    else if (kind === 'presence-set') setPresence(accountId, deviceId, payload as PresenceRecord)
    else if (kind === 'notify') {
      const code = options.notify(connection.member, payload as NotifyPayload)
      if (code) refuse(connection, code, envelope)
    }
  }

  function receive(connection: Connection, frame: string): void {
    // A frame that comes in after the drop is ignored, and so is one that the gate doesn't hear.
    if (!connections.has(connection) || !gate.hears(connection.member)) return
    const envelope = parse(frame)
    if (!isKnownInboundEnvelope(envelope)) {
      // Text that isn't JSON was parsed to null, which has no version either and so counts as
      // malformed.
      const version = (envelope as { v?: unknown } | null)?.v
      if (version === undefined) close(connection, 4400, 'malformed frame')
      else if (version !== PROTOCOL_VERSION) close(connection, 4400, 'unsupported protocol version')
      return // A kind from a newer client is no reason to part.
    }
    // Counts bytes, not characters: a text of 10 "é" has length 10 but takes 20 bytes. The
    // connection stays open after this refusal.
    if (Buffer.byteLength(frame) > MAX_FRAME_BYTES) refuse(connection, 'PAYLOAD_TOO_LARGE', envelope)
    else handle(connection, envelope)
  }

  return {
    connect(member, wire) {
      const connection: Connection = { member, wire, online: false }
      connections.add(connection)
      return {
        member,
        receive(frame) {
          try {
            receive(connection, frame)
          } catch (error) {
            // One device's odd frame must not take the relay away from all others.
            console.error(`A frame of ${member.deviceId} failed:`, error)
            close(connection, 1011, 'internal error')
          }
        },
        closed: () => drop(connection),
      }
    },
    isOnline: (accountId, deviceId) => online.has(keyOf(accountId, deviceId)),
    announce,
    setPresence,
    disconnect(fits, code, reason) {
      // Collected before the first is closed, since closing takes connections out of the set.
      const found = [...connections].filter((connection) => fits(connection.member))
      for (const connection of found) close(connection, code, reason)
      return found.length
    },
    deliver({ accountId, deviceId }, frame) {
      const connection = online.get(keyOf(accountId, deviceId))
      if (connection) write(connection, frame)
    },
  }
}

/**
 * Anything but a string becomes empty, which lets greet put its own words in place of a missing
 * name or platform.
 */
const text = (value: unknown) => (typeof value === 'string' ? value.trim().slice(0, 128) : '')

function parse(frame: string): unknown {
  try {
    return JSON.parse(frame)
  } catch {
    return null
  }
}
