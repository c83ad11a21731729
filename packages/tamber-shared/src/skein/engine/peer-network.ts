/*
 * Keeps a device's connections and leads each datagram to the connection or handshake it belongs
 * to, whichever way it came. Outgoing calls start in connect and become connections once answered;
 * incoming ones are answered at once but announced only after the caller has sent a packet that
 * its connection accepts. Both meet in add, which registers a connection under its local id, its
 * number in packets and the peer's reset token. Until admit is called no caller is admitted, and
 * until listen has opened a socket no direct call can be made.
 */
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js'
import type { Clock } from '../../clock.ts'
import { SkeinError } from '../skein-error.ts'
import { ByteReader, ByteWriter } from './bytes.ts'
import { type AnsweredCall, Calls } from './calls.ts'
import { Connection } from './connection.ts'
import { DirectUpgrade } from './direct-upgrade.ts'
import type { PeerAddress, SkeinNetwork, SkeinPlatform } from './engine-types.ts'
import {
  ANSWER,
  answer,
  CALL,
  type HandshakeKeys,
  RESET,
  RESET_TOKEN_BYTES,
  randomNumber,
  resetTokenOf,
} from './handshake.ts'
import { DATA_PACKET, PACKET_EXTRA_BYTES } from './packet-cipher.ts'
import type { Path } from './paths.ts'
import { Ways } from './ways.ts'

const CALL_MS = 10_000
const DIRECT_CALL_MS = 2_000
/** Callers that were answered and have not yet shown that they heard it. */
const MAX_ANSWERED = 64
const ANSWERED_MS = 15_000
/** Within it a device answers that is there. */
const ANSWER_MS = 2_000

/**
 * An incoming call that still awaits its caller's first packet. The datagram is kept so that a
 * repeated call gets the identical answer; forget drops the call together with its connection.
 */
interface Answered {
  datagram: Uint8Array
  connection: Connection
  forget(): void
}
interface NewConnection extends AnsweredCall {
  remoteId: string
  isCaller: boolean
}
type CallRequest = { key: string; relayId?: string; udp?: PeerAddress; preferUdp?: boolean }

/** All connections of one device. Datagrams come in by any way and find theirs by its number. */
export class PeerNetwork implements SkeinNetwork {
  private readonly keys: HandshakeKeys
  private readonly clock: Clock
  private readonly platform: SkeinPlatform
  /**
   * By local id, the one handed to users of this class. An entry stays after the connection has
   * closed, until disconnect removes it.
   */
  private readonly connections = new Map<number, Connection>()
  /**
   * By the number this device chose, which the other side writes into its packets. Closing removes
   * the entry, so later packets with that number are answered with a reset.
   */
  private readonly byNumber = new Map<number, Connection>()
  private readonly byResetToken = new Map<string, Connection>()
  private readonly upgrades = new Map<number, DirectUpgrade>()
  private readonly calls: Calls
  private readonly ways = new Ways()
  private readonly answered = new Map<string, Answered>()
  /**
   * Having an entry here means that the caller has yet to show it holds the keys. The function
   * stops the timer that would otherwise forget the connection.
   */
  private readonly unconfirmed = new WeakMap<Connection, () => void>()
  private lastId = 0
  private isAdmitted: (keyHex: string) => boolean = () => false
  private relayOf: (keyHex: string) => string | undefined = () => undefined
  private tellIncoming: (connection: { id: number; remoteId: string }) => void = () => {}
  private tellActivity: (id: number) => void = () => {}

  constructor(keys: HandshakeKeys, clock: Clock, platform: SkeinPlatform) {
    this.keys = keys
    this.clock = clock
    this.platform = platform
    this.calls = new Calls(keys, clock)
  }
  listen(): Promise<void> {
    return this.ways.listen(this.platform.openUdp, (path, datagram) => this.receive(path, datagram))
  }
  get udp(): { port: number } | null {
    return this.ways.udp
  }

  admit(isAdmitted: (keyHex: string) => boolean, relayOf: (keyHex: string) => string | undefined): void {
    this.isAdmitted = isAdmitted
    this.relayOf = relayOf
  }
  /**
   * Returns the entrance for datagrams from the relay. Each is tied to the relay id it came from,
   * so that replies go back the same way.
   */
  attachRelay(send: (relayId: string, datagram: Uint8Array) => void) {
    this.ways.sendByRelay = send
    return (relayId: string, datagram: Uint8Array) => this.receive(this.ways.byRelay(relayId), datagram)
  }
  onIncoming(listener: (connection: { id: number; remoteId: string }) => void): void {
    this.tellIncoming = listener
  }
  onActivity(listener: (id: number) => void): void {
    this.tellActivity = listener
  }

  /**
   * May return a connection that has closed already, since closing leaves its entry in place; it
   * throws only for an id that is unknown or was disconnected.
   */
  connection(id: number): Connection {
    const connection = this.connections.get(id)
    if (!connection) throw new SkeinError('NATIVE_CONNECTION_CLOSED')
    return connection
  }
  /**
   * Does nothing without a UDP socket of our own.
   */
  probe(id: number, address: PeerAddress): void {
    if (this.udp) this.connection(id).addPath(this.ways.byUdp(address), false)
  }

  /** Gives the connection's id once the holder of the key has answered. */
  async connect({ key, relayId, udp, preferUdp }: CallRequest): Promise<number> {
    const { ways } = this
    // A known relay wins over a direct address unless preferUdp is set. With both given and no
    // preference, the call goes by relay and may take 10 seconds; with the address alone it goes
    // directly and gets 2. Without a socket of our own the address is of no use, and a call that
    // has nothing else is unreachable.
    const isDirect = !!udp && !!this.udp && (preferUdp || !relayId)
    const path = isDirect ? ways.byUdp(udp) : relayId && ways.byRelay(relayId)
    if (!path) throw new SkeinError('PEER_UNREACHABLE')
    const answered = await this.calls.start(hexToBytes(key), path, isDirect ? DIRECT_CALL_MS : CALL_MS)
    const connection = this.add({ ...answered, remoteId: key, isCaller: true })
    // The relay joins as a further path even after a direct call, so that the connection has
    // something to fall back on.
    if (relayId) connection.addPath(ways.byRelay(relayId))
    // The caller alone offers the upgrade, and connect doesn't wait for its outcome. Where the
    // platform has no datagram peers there is no entry and nothing happens.
    void this.upgrades.get(connection.id)?.offer()
    return connection.id
  }

  private add({ agreement, number, remoteId, isCaller, path }: NewConnection): Connection {
    const { clock, keys } = this
    const id = ++this.lastId
    const token = bytesToHex(agreement.peerResetToken)
    const connection: Connection = new Connection({
      id,
      remoteId,
      isCaller,
      cipher: agreement.cipher,
      peerNumber: agreement.peerNumber,
      firstPath: path,
      clock,
      randomBytes: keys.randomBytes,
      onActivity: () => this.tellActivity(id),
      // Looked up when a signal comes, because the upgrade needs the finished connection and so
      // can be created only after it.
      onSignal: (bytes) => this.upgrades.get(id)?.receive(bytes),
      // Ends routing to the connection but leaves it in the map by id, so that its user can still
      // reach it.
      onClosed: () => {
        this.byNumber.delete(number)
        this.byResetToken.delete(token)
        this.upgrades.get(id)?.close()
        this.upgrades.delete(id)
      },
    })
    this.connections.set(id, connection)
    this.byNumber.set(number, connection)
    this.byResetToken.set(token, connection)
    const { createDatagramPeer } = this.platform
    // Datagrams from a direct upgrade enter by the same door as all others and are sorted in the
    // same way.
    const receive = (path: Path, datagram: Uint8Array) => this.receive(path, datagram)
    if (createDatagramPeer) this.upgrades.set(id, new DirectUpgrade({ connection, createDatagramPeer, clock, receive }))
    return connection
  }

  // Receiving

  receive(path: Path, datagram: Uint8Array): void {
    // Anything shorter than a data packet's head and tag, 29 bytes, can't be valid. Resets are
    // exempt because they have a length check of their own below.
    if (datagram.length < PACKET_EXTRA_BYTES && datagram[0] !== RESET) return
    const reader = new ByteReader(datagram)
    switch (reader.u8()) {
      case DATA_PACKET:
        // The whole datagram is passed on, not just the rest, because the head is authenticated
        // together with the text.
        this.receivePacket(path, reader.u48(), datagram)
        break
      case CALL:
        this.receiveCall(path, reader.u48(), reader.bytes(reader.left))
        break
      case ANSWER:
        this.calls.take(reader.u48(), reader.bytes(reader.left), path)
        break
      case RESET:
        // A reset names no connection. Its token, which the peer handed over in the handshake,
        // both finds the connection and shows that the peer sent it; an unknown token is ignored.
        if (reader.left === RESET_TOKEN_BYTES) this.byResetToken.get(bytesToHex(reader.bytes(reader.left)))?.end()
    }
  }

  private receivePacket(path: Path, number: number, datagram: Uint8Array): void {
    const connection = this.byNumber.get(number)
    if (connection) {
      // The number alone proves nothing, so a call is confirmed only when the connection accepts
      // the packet.
      if (connection.receive(path, datagram)) this.confirm(connection)
      return
    }
    // Whoever still writes to a connection that was forgotten hears so at once, and calls again.
    const token = resetTokenOf(this.keys, number)
    // The token is worked out from our keys and the number, so nothing about the old connection
    // has to be remembered. A reset is not answered in turn, so two devices can't keep resetting
    // each other.
    path.send(new ByteWriter(1 + RESET_TOKEN_BYTES).u8(RESET).bytes(token).written())
  }

  /** A call counts once its caller has used the keys: a recorded one comes as far as here, and no further. */
  private receiveCall(path: Path, callerNumber: number, message: Uint8Array): void {
    // An IK message begins with the caller's ephemeral key, which is fresh for each handshake, so
    // a repeated call is recognised before any cryptography is done.
    const key = bytesToHex(message.slice(0, 32))
    const repeated = this.answered.get(key)
    if (repeated) {
      // A second answer would create a second connection with other keys; the first one is sent
      // again in case it was lost.
      path.send(repeated.datagram)
      return
    }
    const number = randomNumber(this.keys.randomBytes)
    const reply = answer(this.keys, number, { callerNumber, message }, (peer) => this.isAdmitted(bytesToHex(peer)))
    // A call that gets no reply is dropped in silence and leaves no connection behind.
    if (!reply) return
    const remoteId = bytesToHex(reply.peer)
    const connection = this.add({ agreement: reply, number, remoteId, isCaller: false, path })
    // A map keeps the order of insertion, so its first value is the oldest. With 64 calls waiting,
    // the next one pushes that one out.
    const [oldest] = this.answered.values()
    if (this.answered.size >= MAX_ANSWERED) oldest?.forget()
    // Used by the timer, by the limit above and by close. Unlike confirming, it ends the
    // connection as well.
    const forget = () => {
      this.answered.delete(key)
      this.clock.clearTimeout(timer)
      this.connections.delete(connection.id)
      connection.end()
    }
    const timer = this.clock.setTimeout(forget, ANSWERED_MS)
    this.answered.set(key, { datagram: reply.datagram, connection, forget })
    // Confirming removes the waiting entry and stops the timer, but keeps the connection.
    this.unconfirmed.set(connection, () => {
      this.answered.delete(key)
      this.clock.clearTimeout(timer)
    })
    path.send(reply.datagram)
  }
  private confirm(connection: Connection): void {
    // Runs for every accepted packet, but finds something only at the first one of an incoming
    // call. Connections that this device called have no entry.
    const settle = this.unconfirmed.get(connection)
    if (!settle) return
    this.unconfirmed.delete(connection)
    settle()
    const { id, remoteId } = connection
    const relayId = this.relayOf(remoteId)
    if (relayId) connection.addPath(this.ways.byRelay(relayId))
    // The announcement waits until the peer's other connections have been tested. If the new one
    // closes meanwhile, its id was told to nobody, so the entry is dropped here instead of by
    // disconnect.
    void this.outliveOthers(connection).then(() => {
      if (connection.isClosed) this.connections.delete(id)
      else this.tellIncoming({ id, remoteId })
    })
  }

  /** A device that started anew calls while its former connection still seems to stand: that one must not win. */
  private async outliveOthers({ id, remoteId }: Connection): Promise<void> {
    // The others are tested side by side, so the wait doesn't add up with their number. The new
    // connection itself is left out.
    const others = [...this.connections.values()].filter((other) => other.id !== id && other.remoteId === remoteId)
    await Promise.all(others.map((other) => other.prove(ANSWER_MS)))
  }

  disconnect(id: number): void {
    // An unknown id is ignored, so disconnecting twice does no harm.
    this.connections.get(id)?.close()
    this.connections.delete(id)
  }
  close(): void {
    // Unconfirmed calls go first: forgetting them stops their timers and removes their
    // connections, which leaves the others for the next loop.
    for (const { forget } of [...this.answered.values()]) forget()
    for (const id of [...this.connections.keys()]) this.disconnect(id)
    this.calls.cancelAll()
    this.ways.udp?.close()
  }
}
