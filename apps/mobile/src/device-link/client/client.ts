import type { LinkAcceptPayload, PresenceRecord } from 'tamber-shared/envelope'
import { systemClock } from '@/lib/clock'
import { Acknowledgements } from './acknowledgements'
import { BacklogWarnLimiter, InboundInvokeChannels } from './backlog-warnings'
import { ClientEvents } from './client-events'
import type { ClientParts } from './client-parts'
import type {
  ConnectionIssue,
  ConnectNowOptions,
  DeviceLinkClientOptions,
  DeviceLinkLogger,
  DeviceLinkStatus,
  FrameHandler,
  InvokeOptions,
  InvokeRequest,
  InvokeResult,
  NetworkChangeOptions,
  PeerLinkSnapshot,
  PeerPathChange,
  PeerRouteState,
  PeerStreamAccepted,
  PeerTransportReset,
  PresenceHandler,
  StaleLinkHandler,
} from './client-types'
import { ConnectionHealth } from './connection-health'
import { DirectDiagnostics } from './direct-diagnostics'
import { DirectFrames } from './direct-frames'
import { DirectNegotiation } from './direct-negotiation'
import { DirectPaths } from './direct-paths'
import { DirectShares } from './direct-shares'
import { FrameDispatch } from './frame-dispatch'
import { FrameWriter } from './frame-writer'
import { GapRepair } from './gap-repair'
import { Heartbeat } from './heartbeat'
import { InvokeScheduler } from './invoke-scheduler'
import { InvokeTransfers } from './invoke-transfers'
import { Invokes } from './invokes'
import { LegacyInbound } from './legacy-inbound'
import { LinkCapabilities } from './link-capabilities'
import { LinkConfirmations } from './link-confirmations'
import { Links } from './links'
import { SessionMessageReuse } from './message-body-reuse'
import { NetworkProbe } from './network-probe'
import { PeerNotices } from './peer-notices'
import { PeerTransports } from './peer-transports'
import { PresenceUpdates } from './presence-updates'
import { ReceivePipeline } from './receive-pipeline'
import { ReceiveStreams } from './receive-streams'
import { DEFAULT_DEVICE_LINK_TIMING } from './reconnect-policy'
import { RelayChallenges } from './relay-challenges'
import { RelayConnection } from './relay-connection'
import { RelayWriter } from './relay-writer'
import { Requests } from './requests'
import { RetryExhaustion } from './retry-exhaustion'
import { RetryPasses } from './retry-passes'
import { RouteHistory } from './route-history'
import { SendStreams } from './send-streams'
import { diagnosticRef, StallDiagnostics } from './stall-diagnostics'
import { TransportDiagnostics } from './transport-diagnostics'

const SILENT: DeviceLinkLogger = { debug() {}, info() {}, warn() {}, error() {} }

function assemble(options: DeviceLinkClientOptions): ClientParts {
  const { clock = systemClock, logger: log = SILENT, random = Math.random, invokeMetrics } = options
  const parts = { options, clock, log, random } as ClientParts
  parts.timing = { ...DEFAULT_DEVICE_LINK_TIMING, ...options.timing }
  parts.events = new ClientEvents(log)

  parts.connection = new RelayConnection(parts)
  parts.health = new ConnectionHealth(parts)
  parts.heartbeat = new Heartbeat(parts)
  parts.probe = new NetworkProbe(parts)
  parts.presence = new PresenceUpdates(parts)
  parts.relay = new RelayWriter(parts)
  parts.routes = new RouteHistory()
  parts.challenges = new RelayChallenges(parts)

  parts.pipeline = new ReceivePipeline(parts)
  parts.dispatch = new FrameDispatch(parts)
  parts.legacy = new LegacyInbound(parts)

  parts.links = new Links(parts)
  parts.capabilities = new LinkCapabilities(parts)
  parts.requests = new Requests(parts)
  parts.invokes = new Invokes(parts)
  parts.transfers = new InvokeTransfers(options.transferCodec, clock.monotonic, (metric) => {
    if (invokeMetrics?.enabled()) invokeMetrics.record(metric)
  })
  parts.bodies = new SessionMessageReuse()

  parts.peers = new PeerTransports(parts)
  parts.sends = new SendStreams(parts)
  parts.writer = new FrameWriter(parts)
  parts.receives = new ReceiveStreams(parts)
  parts.acks = new Acknowledgements(parts)
  parts.gaps = new GapRepair(parts)
  parts.retries = new RetryPasses(parts)
  parts.confirmations = new LinkConfirmations(parts)
  parts.exhaustion = new RetryExhaustion(parts)
  parts.notices = new PeerNotices(parts)

  parts.stalls = new StallDiagnostics(log.info, clock)
  parts.diagnostics = new TransportDiagnostics(parts)
  parts.directDiagnostics = new DirectDiagnostics(log, clock)
  parts.backlog = { high: new BacklogWarnLimiter(), full: new BacklogWarnLimiter() }
  parts.inboundChannels = new InboundInvokeChannels()
  parts.scheduler = new InvokeScheduler({
    clock,
    isPressured: (peer) => parts.sends.isPressured(peer),
    observe: (peer, reason, details) =>
      parts.stalls.record('admission', {
        dst: diagnosticRef(peer),
        reason,
        ...details,
        transport: parts.diagnostics.transportDiagnostic(peer),
      }),
  })

  parts.shares = new DirectShares(parts)
  parts.direct = new DirectPaths(parts)
  parts.directFrames = new DirectFrames(parts)
  parts.negotiation = new DirectNegotiation(parts)
  return parts
}

/** One authenticated connection to a relay, and the links over it to the user's computers. */
export class DeviceLinkClient {
  private readonly parts: ClientParts
  private readonly remoteControlDisabled = new Set<string>()

  constructor(options: DeviceLinkClientOptions) {
    this.parts = assemble(options)
  }

  // The connection

  start(): void {
    this.parts.connection.start()
  }
  stop(): void {
    this.parts.connection.stopConnection()
    this.remoteControlDisabled.clear()
  }
  connectNow(reason?: string, options?: ConnectNowOptions): void {
    this.parts.connection.connectNow(reason, options)
  }
  restartConnection(reason: string): void {
    this.parts.connection.restart(reason)
  }
  notifyNetworkChanged(options?: NetworkChangeOptions): void {
    this.parts.probe.notifyChanged(options)
  }
  waitUntilOnline(timeoutMs: number = this.parts.timing.requestTimeoutMs): Promise<void> {
    return this.parts.connection.waitUntilOnline(timeoutMs)
  }
  getStatus(): DeviceLinkStatus {
    return this.parts.connection.status
  }
  getConnectionIssue(): ConnectionIssue | null {
    return this.parts.health.issue
  }
  /** The id under which the relay knows this device; null before the first connection. */
  getSelfDeviceId(): string | null {
    return this.parts.connection.selfDeviceId
  }
  hasServerCapability(name: string): boolean {
    return this.parts.connection.hasServerCapability(name)
  }
  setPresence(presence: PresenceRecord): void {
    this.parts.presence.set(presence)
  }

  // One computer

  openLink(
    peerId: string,
    payload: object,
    timeoutMs: number = this.parts.timing.requestTimeoutMs,
  ): Promise<LinkAcceptPayload> {
    return this.parts.links.open(peerId, payload, timeoutMs)
  }
  closeLink(peerId: string, reason: string, direction?: 'outbound' | 'inbound'): void {
    this.parts.links.close(peerId, reason, direction)
  }
  sendLinkAccept(peerId: string, requestId: string, payload: object): void {
    this.parts.links.accept(peerId, requestId, payload)
  }
  invoke(peerId: string, request: InvokeRequest, timeoutMs?: number, options?: InvokeOptions): Promise<InvokeResult> {
    return this.parts.invokes.invoke(peerId, request, timeoutMs, options)
  }
  sendInvokeResult(peerId: string, requestId: string, result: InvokeResult): void {
    this.parts.invokes.sendResult(peerId, requestId, result)
  }
  sendPush(peerId: string, channel: string, payload: unknown, ownerStamp?: unknown): void {
    this.parts.invokes.push(peerId, channel, payload, ownerStamp)
  }
  noteRemoteControlEnabled(peerId: string): void {
    this.remoteControlDisabled.delete(peerId)
  }
  noteRemoteControlDisabled(peerId: string): void {
    this.remoteControlDisabled.add(peerId)
  }
  hasPendingRequestsTo(peerId: string): boolean {
    return this.parts.requests.to(peerId).length > 0
  }
  isOutboundExplicitlyClosed(peerId: string): boolean {
    return this.parts.peers.find(peerId)?.outboundExplicitlyClosed === true
  }
  isLinkReady(peerId: string): boolean {
    return this.parts.links.isReady(peerId)
  }
  /** Whether the computer can be reached although the relay cannot; ends a right whose time is up. */
  hasOfflineDirectPath(peerId: string): boolean {
    return !this.parts.direct.hasExpiredGrace(peerId) && this.parts.direct.hasRetainedDirectPathReadOnly(peerId)
  }
  /** The same without changing anything. */
  peekOfflineDirectPath(peerId: string): boolean {
    return this.parts.direct.hasRetainedDirectPathReadOnly(peerId)
  }
  getPeerLinkSnapshots(): PeerLinkSnapshot[] {
    return this.parts.diagnostics.snapshots()
  }

  // What happens; each registration returns the function that ends it

  onStatusChange(handler: (status: DeviceLinkStatus) => void): () => void {
    return this.on('status', handler, 'status handler threw')
  }
  onConnectionIssue(handler: (issue: ConnectionIssue | null) => void): () => void {
    return this.on('issue', handler, 'connection issue handler threw')
  }
  onPresenceChanged(handler: PresenceHandler): () => void {
    return this.on('presence', handler, 'presence handler threw')
  }
  onPeerStreamAccepted(handler: (accepted: PeerStreamAccepted) => void): () => void {
    return this.on('streamAccepted', handler, 'peer stream handler threw')
  }
  onPeerRouteStateChanged(handler: (state: PeerRouteState) => void): () => void {
    return this.on('routeState', handler, 'device-link peer route state handler failed')
  }
  onPeerTransportReset(handler: (reset: PeerTransportReset) => void): () => void {
    return this.on('transportReset', handler, 'device-link peer transport reset handler failed')
  }
  onPeerPathChanged(handler: (change: PeerPathChange) => void): () => void {
    return this.on('path', handler, 'peer path handler threw')
  }
  onFrame(handler: FrameHandler): () => void {
    return this.parts.events.onFrame(handler)
  }
  onStaleLink(handler: StaleLinkHandler): () => void {
    return this.parts.events.onStaleLink(handler)
  }

  private on<
    Name extends 'status' | 'issue' | 'presence' | 'streamAccepted' | 'routeState' | 'transportReset' | 'path',
  >(
    name: Name,
    // biome-ignore lint/suspicious/noExplicitAny: each registration above states its own argument.
    handler: (event: any) => void,
    failure: string,
  ): () => void {
    const { events } = this.parts
    // biome-ignore lint/suspicious/noExplicitAny: as above.
    return events.subscribe(events[name] as any, handler, failure)
  }
}
