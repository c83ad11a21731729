import type { DirectLinkNegotiator } from 'tamber-shared/direct-link/negotiator'
import type { DirectLinkNegotiatorDeps, DirectRuntime } from 'tamber-shared/direct-link/types'
import type {
  DeviceLinkEnvelope,
  FrameSignature,
  HelloPayload,
  InvokeResultPayload,
  PresenceChangedPayload,
} from 'tamber-shared/envelope'
import type { Clock } from '@/lib/clock'

export type DeviceLinkStatus = 'stopped' | 'connecting' | 'online'

export type ConnectionIssueKind =
  'device-removed' | 'replaced' | 'too-many-connections' | 'version-mismatch' | 'auth-failed' | 'unstable'
export interface ConnectionIssue {
  kind: ConnectionIssueKind
  closeCode?: number
  detail?: string
  at: number
}

/** All in milliseconds, except the counts and the pass budget (frames). */
export interface DeviceLinkTiming {
  reconnectBaseMs: number
  reconnectMaxMs: number
  reconnectStableResetMs: number
  pingIntervalMs: number
  pongMissLimit: number
  requestTimeoutMs: number
  getTokenTimeoutMs: number
  handshakeTimeoutMs: number
  transportRetryIntervalMs: number
  transportMaxRetryAttempts: number
  transportRetryPassBudget: number
  presenceRetryIntervalMs: number
  stalledLinkPendingMaxAgeMs: number
  congestionBackoffBaseMs: number
  congestionBackoffMaxMs: number
  congestionStableResetMs: number
}

export interface DeviceLinkSocket {
  on(event: 'open', handler: () => void): void
  on(event: 'message', handler: (data: unknown) => void): void
  on(event: 'close', handler: (code?: number, reason?: unknown) => void): void
  on(event: 'error', handler: (error: { message?: string }) => void): void
  send(text: string): void
  close(code?: number, reason?: string): void
  terminate?(): void
  /** Bytes accepted and not yet sent; a socket that cannot tell is never held back. */
  readonly bufferedAmount?: number
}

type LogLine = (message: string, details?: unknown) => void
export interface DeviceLinkLogger {
  debug: LogLine
  info: LogLine
  warn: LogLine
  error: LogLine
}

/** Signs and verifies frames on a self-hosted relay. */
export interface FrameAuth {
  verify(envelope: DeviceLinkEnvelope): boolean
  sign(envelope: DeviceLinkEnvelope): FrameSignature | null | undefined
  peerChallenge?: {
    /** Another object means another signing identity: whatever was bound to the old one is void. */
    readonly session: object
    state(peerId: string): string
  }
}

export interface InvokeMetric {
  channel: string
  phase: 'sent' | 'result' | 'decoded'
  payloadBytes?: number
  notModified?: boolean
  gzip?: boolean
  inflateMs?: number
  parseMs?: number
}

/** Packs the JSON text of large results between the user's own devices. */
export interface TransferCodec {
  gzipBase64(text: string): string
  /** May work elsewhere: an answer can be megabytes. */
  gunzipBase64(base64: string): string | Promise<string>
  /** SHA-256 of the text, in hexadecimal digits. */
  digest(text: string): string
}

export type DirectNegotiator = Pick<DirectLinkNegotiator, 'ready' | 'activity' | 'receive' | 'forget' | 'clear'>

export interface DeviceLinkClientOptions {
  /** Read at each connection attempt. */
  getWsUrl: () => string
  /** Nothing means: no connection now, try again later. */
  getToken: () => Promise<string | null | undefined>
  createWebSocket: (url: string, headers: { authorization: string }) => Promise<DeviceLinkSocket>
  getHello?: () => Partial<HelloPayload>
  authorizationScheme?: string | (() => string)
  logger?: DeviceLinkLogger
  timing?: Partial<DeviceLinkTiming>
  /** Host policy: false stops all traffic of this client. */
  transportAllowed?: () => boolean
  /** This connection serves shared tasks and provider shares only, never the user's own devices. */
  scopedPeersOnly?: boolean
  frameAuth?: () => FrameAuth | null | undefined
  transportAttestation?: (peerId: string, requestId: string) => unknown
  transportCapabilities?: () => string[]
  directRuntime?: DirectRuntime | null
  /** Builds the negotiator over `directRuntime`; without both there are no direct paths. */
  createDirectNegotiator?: (deps: DirectLinkNegotiatorDeps) => DirectNegotiator
  directRuntimeEnabled?: () => boolean
  retainDirectPathsOnRelayLoss?: boolean
  isPeerBusy?: (peerId: string) => boolean
  /** "isolate-peer": one silent computer never costs the others their relay connection. */
  peerFailurePolicy?: 'isolate-peer'
  invokeMetrics?: { enabled(): boolean; record(metric: InvokeMetric): void }
  transferCodec?: TransferCodec
  clock?: Clock
  random?: () => number
}

export interface InvokeRequest {
  channel: string
  args: unknown[]
}
export interface InvokeOptions {
  background?: boolean
  /** Runs just before the request is handed to the transport; what it throws ends the invoke unsent. */
  preSend?: () => void
  /** Aborted once nobody waits any more: from then on the request is not written, neither at first nor again. */
  signal?: AbortSignal
  diagnosticSource?: string
}
export type InvokeResult = InvokeResultPayload

export interface ConnectNowOptions {
  keepInFlightAttempt?: boolean
  overrideCongestionCooldown?: boolean
}
export interface NetworkChangeOptions {
  urgent?: boolean
}

export type FrameHandler = (envelope: DeviceLinkEnvelope) => void | Promise<void>
export type PresenceHandler = (payload: PresenceChangedPayload) => void
/** Returns false when it did nothing about it. */
export type StaleLinkHandler = (peerId: string) => unknown
export interface PeerStreamAccepted {
  deviceId: string
  streamId: string
}
export interface PeerRouteState {
  deviceId: string
  state: 'online' | 'offline'
  connectionEpoch: number
  linkGeneration: number
}
export interface PeerTransportReset {
  deviceId: string
  reason: 'ack-timeout'
  connectionEpoch: number
  linkGeneration: number
  seq: number
}
export interface PeerPathChange {
  deviceId: string
  path: 'direct' | 'relay'
  reason?: string
  resent?: number
}
export interface PeerLinkSnapshot {
  deviceId: string
  path: 'direct' | 'relay'
  rttMs: number | null
  open: boolean
  sentAgoMs: number | null
  receivedAgoMs: number | null
}
