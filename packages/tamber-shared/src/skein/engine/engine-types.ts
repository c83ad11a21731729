import type { AesGcm } from '../../aes-gcm.ts'
import type { Clock } from '../../clock.ts'
import type { DigestOfWhole } from './content-digest.ts'

export interface SkeinEngineConfig {
  /** 32 bytes, base64url. All private keys of the device come from it. */
  seed: string
  /** Binds the keys to one use. */
  context: string
  deviceId: string
  /** The seed itself signs, as on the owner's relay, which knows that key already. */
  legacySigning?: boolean
  /** Carries connections; without it, the engine only signs and encrypts. */
  udp: boolean
}

export interface SkeinEngineIdentity {
  deviceId: string
  /** Ed25519. */
  signingKey: string
  /** X25519. */
  transportKey: string
}

export interface PeerAddress {
  address: string
  port: number
}

export interface MediaSession {
  id: number
  size: number
  encryptedSize: number
  headerSha256: string
  binding?: string
}

/** The way on which a connection sends now: datagrams through a relay have a `link`. */
export interface ConnectionPath {
  kind: 'relay' | 'rtc' | 'udp'
  link?: string
}

/** What happened on a connection since it was last asked. */
export interface ConnectionState {
  events: { kind: 'open' | 'finish'; stream: number }[]
  data: { stream: number; data: Uint8Array }[]
  path?: ConnectionPath
  /** Smoothed round trip in microseconds. */
  rttUs: number
  sent: number
  received: number
  /** How often its keys were renewed. */
  rotations: number
  /** Bytes written that the other side has not confirmed. */
  unacked: number
  /** The connection is over. */
  closed?: boolean
}

/** What each operation takes and gives. */
export interface SkeinCommands {
  identity(request: object): SkeinEngineIdentity
  sign(request: { text: string }): string
  random(request: object): string

  mediaCreateUpload(request: {
    recipientKey: string
    size: number
    binding?: string
  }): MediaSession & { header: Uint8Array }
  mediaEncrypt(request: { id: number; data: Uint8Array }): Uint8Array
  mediaFinish(request: { id: number }): { sha256: string }
  mediaOpen(request: { header: Uint8Array; headerSha256: string; binding?: string }): MediaSession
  mediaDecrypt(request: { id: number; index: number; data: Uint8Array }): Uint8Array
  mediaClose(request: { id: number }): void

  notificationKey(request: object): { secret: string; encryptionKey: string }
  notificationSeal(request: { recipientKey: string; text: string }): string

  /** Gives the connection's number once the peer has proved its key. */
  connect(request: { key: string; relayId?: string; udp?: PeerAddress; preferUdp?: boolean }): number
  openStream(request: { id: number; priority?: 'interactive' }): number
  /** Gives how many of the bytes were taken. */
  write(request: { id: number; stream: number; data: Uint8Array }): number
  finish(request: { id: number; stream: number }): void
  probe(request: { id: number; address: PeerAddress }): void
  /** Ends the connection unless the other side gives a sign of life soon. */
  check(request: { id: number }): void
  /** Hands over what happened since the last time. */
  poll(request: { id: number }): ConnectionState
  disconnect(request: { id: number }): void
}
export type SkeinRequest<Op extends keyof SkeinCommands> = Parameters<SkeinCommands[Op]>[0]
export type SkeinAnswer<Op extends keyof SkeinCommands> = ReturnType<SkeinCommands[Op]>

/** One device's keys, and the connections that it has by them. */
export interface SkeinEngine {
  readonly identity: SkeinEngineIdentity
  /** Throws once the account or route that the engine was made for is no longer the present one. */
  assertCurrent(): void
  command<Op extends keyof SkeinCommands>(command: { op: Op } & SkeinRequest<Op>): Promise<SkeinAnswer<Op>>
  /** Ed25519 over the text, base64url. */
  sign(text: string): Promise<string>
  /** At least 18 fresh random bytes, base64url. */
  random(): Promise<string>
  /** Null for an engine that carries no connections. */
  readonly network: SkeinNetwork | null
  destroy(): Promise<void>
}

/** How an engine with connections is tied to the world around it. */
export interface SkeinNetwork {
  /** Present when the engine listens on UDP. */
  readonly udp: { port: number } | null
  /** Whom the engine lets in, until then nobody; and by which id the relay knows them. */
  admit(isAdmitted: (keyHex: string) => boolean, relayOf: (keyHex: string) => string | undefined): void
  /** Where datagrams through the relay go to. The result takes those that come from there. */
  attachRelay(send: (relayId: string, datagram: Uint8Array) => void): (relayId: string, datagram: Uint8Array) => void
  /** A peer has connected and proved its key. */
  onIncoming(listener: (connection: { id: number; remoteId: string }) => void): void
  /** Something happened on the connection: it is time to `poll` it and to write on. */
  onActivity(listener: (id: number) => void): void
}

/** A socket for datagrams, where the platform has one. */
export interface UdpSocket {
  readonly port: number
  send(to: PeerAddress, datagram: Uint8Array): void
  onDatagram(listener: (from: PeerAddress, datagram: Uint8Array) => void): void
  close(): void
}

/** A WebRTC channel that neither orders nor repeats. */
export interface DatagramPeer {
  offer(): Promise<string>
  accept(sdp: string): Promise<string>
  answer(sdp: string): Promise<void>
  send(datagram: Uint8Array): void
  close(): void
}
export interface DatagramPeerEvents {
  open(): void
  datagram(bytes: Uint8Array): void
  closed(): void
}

/** What the engine takes from its platform. Whatever is missing, it does without. */
export interface SkeinPlatform {
  clock?: Clock
  randomBytes?: (length: number) => Uint8Array
  /** The platform's own cipher: those in JavaScript are too slow for photos. */
  aesGcm?: AesGcm
  /** SHA-256, where the platform's is much quicker than the one in JavaScript. */
  digestOfWhole?: DigestOfWhole
  openUdp?: () => Promise<UdpSocket>
  createDatagramPeer?: (events: DatagramPeerEvents) => DatagramPeer
}
