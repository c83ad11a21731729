import type { DirectCapacityPool } from './capacity-pool.ts'
import type { DirectSignal } from './signal.ts'

export type DirectPeerKind = 'device' | 'share'

export interface DirectRuntimeEvents {
  open(): void
  message(text: string): void
  /** The send buffer may have emptied. */
  drained(): void
  closed(reason?: string): void
}
export interface DirectRuntimeConnection {
  offer(): Promise<string>
  /** Takes the other side's offer and gives the answer to it. */
  accept(sdp: string): Promise<string>
  answer(sdp: string): Promise<void>
  send(text: string): void
  readonly bufferedAmount: number
  close(): void
}
export interface DirectConnectionOptions {
  kind: DirectPeerKind
  /** Each text is a datagram in base64, which may get lost or overtake another. */
  datagrams?: boolean
}
/** Makes peer connections, wherever that is possible: in a page, or in a process of its own. */
export interface DirectRuntime {
  /** Present when the runtime itself bounds the number of its connections. */
  capacity?: DirectCapacityPool
  create(id: string, events: DirectRuntimeEvents, options: DirectConnectionOptions): DirectRuntimeConnection
  suspend?(): void
}

/** An open channel, as whoever sends over it sees it. */
export interface DirectPath {
  send(text: string): void
  readonly bufferedAmount: number
  close(reason: string): void
}
export interface DirectPathHandle {
  receive(text: string): void
  drained(): void
  closed(): void
  isActive(): boolean
}
export interface DirectLinkDiagnostic {
  reason: string
  kind: DirectPeerKind
  active: number
  limit: number
  reserved: number
  queued: number
  device: number
  share: number
}

/** What the negotiator needs of the device link that it works for. */
export interface DirectLinkNegotiatorDeps {
  runtime: DirectRuntime
  identity(): string | null
  /** The device behind a peer address; without it, the address itself. */
  peerDeviceId?(peer: string): string | null
  kind?(peer: string): DirectPeerKind | undefined
  isBusy?(peer: string): boolean
  canSignal?(peer: string): boolean
  /** The streams of the present link; null while no direct path is allowed. */
  streams(peer: string): { local: string; remote: string } | null
  id(): string
  signal(peer: string, signal: DirectSignal): void
  attach(peer: string, path: DirectPath): DirectPathHandle
  diagnostic?(peer: string, diagnostic: DirectLinkDiagnostic): void
}
