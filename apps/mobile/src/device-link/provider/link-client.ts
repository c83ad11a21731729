import type { LinkAcceptPayload, LinkOpenPayload } from 'tamber-shared/envelope'
import type {
  ConnectionIssue,
  DeviceLinkStatus,
  FrameHandler,
  InvokeOptions,
  InvokeRequest,
  InvokeResult,
  NetworkChangeOptions,
  PeerRouteState,
  PresenceHandler,
} from '../client/client-types'

/** One connection to a relay, as far as the app's view of the computers needs it. */
export interface LinkConnection {
  getStatus(): DeviceLinkStatus
  hasServerCapability(capability: string): boolean
  waitUntilOnline(timeoutMs?: number): Promise<void>
  /** The computer is still within reach although the relay is not. */
  hasOfflineDirectPath(deviceId: string): boolean
}

/** The part of `RoutedDeviceLinkClient` that this folder uses; every operation goes to the connection that serves the peer. */
export interface LinkClient extends LinkConnection {
  start(): void
  stop(): void
  onStatusChange(handler: (status: DeviceLinkStatus) => void): () => void
  onConnectionIssue(handler: (issue: ConnectionIssue | null) => void): () => void
  onFrame(handler: FrameHandler): () => void
  onPresenceChanged(handler: PresenceHandler): () => void
  onPeerRouteStateChanged(handler: (state: PeerRouteState) => void): () => void
  onSeparateCrossAccountStatus(handler: (status: DeviceLinkStatus) => void): () => void
  connectionFor(deviceId: string): LinkConnection
  crossAccountConnection(): LinkConnection | null | undefined
  hasOnlineConnection(): boolean
  connectAllNow(reason?: string): void
  restartConnections(reason: string): void
  notifyNetworkChanged(options?: NetworkChangeOptions): void
  openLink(
    deviceId: string,
    payload: Omit<LinkOpenPayload, 'transportStreamId'>,
    timeoutMs?: number,
  ): Promise<LinkAcceptPayload>
  closeLink(deviceId: string, reason: string): void
  isLinkReady(deviceId: string): boolean
  isOutboundExplicitlyClosed(deviceId: string): boolean
  invoke(deviceId: string, request: InvokeRequest, timeoutMs?: number, options?: InvokeOptions): Promise<InvokeResult>
  hasPendingRequestsTo(deviceId: string): boolean
  noteRemoteControlEnabled(deviceId: string): void
  noteRemoteControlDisabled(deviceId: string): void
}
