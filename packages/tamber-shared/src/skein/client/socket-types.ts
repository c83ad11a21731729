import type { Clock } from '../../clock.ts'
import type { SkeinDirectoryDevice } from '../certificates.ts'
import type { SkeinDelegation, SkeinDelegationRequest } from '../delegations.ts'
import type { PeerAddress } from '../engine/engine-types.ts'
import type { PortableSkeinClient } from './signed-client.ts'

/** An ordered, complete stream of bytes to one device. */
export interface SkeinChannel {
  /** The other device's transport key, in hexadecimal digits. */
  readonly remoteId: string
  readonly bufferedAmount?: number
  onData(handler: (bytes: Uint8Array) => void): void
  onClose(handler: () => void): void
  /** Throws when the channel is closed, or "BACKPRESSURE" when it takes no more. */
  send(bytes: Uint8Array): void
  close(options?: { drain?: boolean }): void
  /** Asks whether the other side is still there; the channel closes when no answer comes. */
  check?(): void
  path(): SkeinPath | null
  stats(): { srttUs?: number } | null
}
export type SkeinPath = 'relay' | 'direct'

export interface SkeinDialRequest {
  id: string
  dial: { relayId: string; udp?: PeerAddress; preferUdp?: boolean }
}
export interface SkeinTransport {
  readonly dial: { udp?: { port: number } }
  connect(request: SkeinDialRequest): Promise<SkeinChannel>
  close(): Promise<void>
}
export type DatagramReceiver = (deviceId: string, bytes: Uint8Array) => void
export interface SkeinTransportOptions {
  relay: {
    deviceId: string
    uplink: {
      kind: 'skein'
      send(deviceId: string, bytes: Uint8Array): void
      onDatagram(receiver: DatagramReceiver): void
      close(): void
    }
  }
  admit(keyHex: string): boolean
  relayIdOf(keyHex: string): string | undefined
  admittedPeers(): { id: string; relayId: string }[]
  /** Moves whenever others may be admitted than before. */
  admissionVersion(): number
  onIncoming(channel: SkeinChannel): void
}

export type VerifyCertificate = (rootPublicKey: string, certificate: unknown, at?: number) => boolean
export type VerifyDelegation = (rootPublicKey: string, delegation: unknown) => boolean

export interface SkeinSocketBindings {
  verifyCertificate: VerifyCertificate
  /** Without it no guest is let in. */
  verifyDelegation?: VerifyDelegation
  createTransport(options: SkeinTransportOptions): Promise<SkeinTransport>
}

export interface SkeinSocketOptions {
  client: PortableSkeinClient
  bindings: SkeinSocketBindings
  /** Throws once the account, the relay or the settings are others. */
  assertCurrent?: () => void
  userId: string
  cachedDirectory?: SkeinDirectoryDevice[]
  /** Until then the cached directory may be trusted. */
  directoryExpiresAt?: number
  onDirectory?(devices: SkeinDirectoryDevice[]): void
  onDelegations?(delegations: SkeinDelegation[]): void
  onDelegationRequests?(requests: SkeinDelegationRequest[]): void
  /** The socket serves shared tasks and provider shares: as their guest, or as the host that takes guests in. */
  scoped?: boolean
  clock?: Clock
}
