/*
 * Builds the parts behind one relay connection and offers them through a class whose methods
 * mostly pass calls on. Parts that need one another share a single mutable object and look each
 * other up through it. Calls about one computer first go through `serving`, which picks the client
 * whose connection reaches that computer, and then use the parts of that client. Calls about the
 * connection itself, the link snapshots and the event registrations stay with the client they are
 * made on.
 */
import type { LinkAcceptPayload, PresenceRecord } from 'tamber-shared/envelope'
import { systemClock } from '@/lib/clock'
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
import { BacklogWarnLimiter, InboundInvokeChannels } from './diagnostics/backlog-warnings'
import { DirectDiagnostics } from './diagnostics/direct-diagnostics'
import { diagnosticRef, StallDiagnostics } from './diagnostics/stall-diagnostics'
import { TransportDiagnostics } from './diagnostics/transport-diagnostics'
import { DirectFrames } from './direct/direct-frames'
import { DirectNegotiation } from './direct/direct-negotiation'
import { DirectPaths } from './direct/direct-paths'
import { DirectShares } from './direct/direct-shares'
import { InvokeScheduler } from './links/invoke-scheduler'
import { InvokeTransfers } from './links/invoke-transfers'
import { Invokes } from './links/invokes'
import { LinkCapabilities } from './links/link-capabilities'
import { LinkConfirmations } from './links/link-confirmations'
import { Links } from './links/links'
import { SessionMessageReuse } from './links/message-body-reuse'
import { Requests } from './links/requests'
import { ConnectionHealth } from './relay/connection-health'
import { FrameDispatch } from './relay/frame-dispatch'
import { Heartbeat } from './relay/heartbeat'
import { LegacyInbound } from './relay/legacy-inbound'
import { NetworkProbe } from './relay/network-probe'
import { PresenceUpdates } from './relay/presence-updates'
import { ReceivePipeline } from './relay/receive-pipeline'
import { DEFAULT_DEVICE_LINK_TIMING } from './relay/reconnect-policy'
import { RelayConnection } from './relay/relay-connection'
import { RelayWriter } from './relay/relay-writer'
import { RouteHistory } from './relay/route-history'
import { RelayChallenges } from './self-hosted/relay-challenges'
import { Acknowledgements } from './streams/acknowledgements'
import { FrameWriter } from './streams/frame-writer'
import { GapRepair } from './streams/gap-repair'
import { PeerNotices } from './streams/peer-notices'
import { PeerTransports } from './streams/peer-transports'
import { ReceiveStreams } from './streams/receive-streams'
import { RetryExhaustion } from './streams/retry-exhaustion'
import { RetryPasses } from './streams/retry-passes'
import { SendStreams } from './streams/send-streams'

/**
 * Used when the options name no logger, so that parts can log without first checking for one; the
 * lines are simply dropped.
 */
const SILENT: DeviceLinkLogger = { debug() {}, info() {}, warn() {}, error() {} }

/**
 * The object starts nearly empty and is cast to its full type, so the compiler cannot tell when a
 * part is read too soon. A constructor that receives `parts` finds only what was assigned above
 * its own line; everything else has to be looked up later, when a method runs. This matters when a
 * line is moved or a part is added.
 */
function assemble(options: DeviceLinkClientOptions): ClientParts {
  const { clock = systemClock, logger: log = SILENT, random = Math.random, invokeMetrics } = options
  const parts = { options, clock, log, random } as ClientParts
  // Given timings replace the defaults key by key: `{ requestTimeoutMs: 5_000 }` changes that one
  // value and keeps the rest. A key that is present with the value undefined still overwrites its
  // default. This stands above the parts so that their constructors can already read it.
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
  // Takes a codec, a time source and a callback instead of `parts`. `clock.monotonic` is handed
  // over as a bare function, so a clock passed in the options must not rely on `this` there.
  parts.transfers = new InvokeTransfers(options.transferCodec, clock.monotonic, (metric) => {
    // Asked again for each metric, so recording can be switched on or off while the client lives.
    // Without `invokeMetrics` the metric is dropped.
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

  // `log.info` is also passed without its object, so a logger has to work when the method is
  // called on its own.
  parts.stalls = new StallDiagnostics(log.info, clock)
  parts.diagnostics = new TransportDiagnostics(parts)
  parts.directDiagnostics = new DirectDiagnostics(log, clock)
  // One limiter for each level, because a limiter remembers only the key: with a shared one, a
  // "high" warning for a peer would silence the "full" warning that follows within the interval.
  parts.backlog = { high: new BacklogWarnLimiter(), full: new BacklogWarnLimiter() }
  parts.inboundChannels = new InboundInvokeChannels()
  // The scheduler gets two callbacks in place of `parts`: one to ask whether a peer is under
  // pressure, one to report what it observes. Both look up the other parts at the moment of the
  // call, not while the scheduler is being built.
  parts.scheduler = new InvokeScheduler({
    clock,
    isPressured: (peer) => parts.sends.isPressured(peer),
    // The peer is shortened by `diagnosticRef` before it is recorded. The order of the fields
    // counts: `details` is spread after `dst` and `reason` and would replace them if it had the
    // same keys, while `transport` comes last and wins.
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
  /**
   * Also read on other instances, since `serving` may return a different client; `private` allows
   * that inside the class.
   */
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
  /**
   * The default is read at each call. It is the same `requestTimeoutMs` that `openLink` falls back
   * on.
   */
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

  // One computer, over the connection that serves it

  /** Another connection that serves the peer, where there are several; null for this one. */
  routed(_peerId: string): DeviceLinkClient | null {
    // A plain client knows no other connection. An override has to return a different client or
    // null: if it returned its own client, `serving` would call itself without end.
    return null
  }
  /**
   * Follows `routed` from client to client until one answers null, and that one serves the peer.
   * If A routes a peer to B and B routes it nowhere, the result is B; if A itself answers null, it
   * is A. The route is looked up afresh on each call, so two calls for the same peer can reach
   * different clients when an override changes its answer between them.
   */
  private serving(peerId: string): DeviceLinkClient {
    return this.routed(peerId)?.serving(peerId) ?? this
  }

  /**
   * The default timeout comes from the client that was called, even when another one serves the
   * peer and opens the link.
   */
  openLink(
    peerId: string,
    payload: object,
    timeoutMs: number = this.parts.timing.requestTimeoutMs,
  ): Promise<LinkAcceptPayload> {
    return this.serving(peerId).parts.links.open(peerId, payload, timeoutMs)
  }
  closeLink(peerId: string, reason: string, direction?: 'outbound' | 'inbound'): void {
    this.serving(peerId).parts.links.close(peerId, reason, direction)
  }
  sendLinkAccept(peerId: string, requestId: string, payload: object): void {
    this.serving(peerId).parts.links.accept(peerId, requestId, payload)
  }
  /**
   * A missing timeout is passed on as undefined here, unlike in `openLink`, so it is left to
   * `Invokes` of the serving client to settle.
   */
  invoke(peerId: string, request: InvokeRequest, timeoutMs?: number, options?: InvokeOptions): Promise<InvokeResult> {
    return this.serving(peerId).parts.invokes.invoke(peerId, request, timeoutMs, options)
  }
  /**
   * The serving client is picked when the answer is sent, not when the request came in;
   * `requestId` is what ties the two together.
   */
  sendInvokeResult(peerId: string, requestId: string, result: InvokeResult): void {
    this.serving(peerId).parts.invokes.sendResult(peerId, requestId, result)
  }
  sendPush(peerId: string, channel: string, payload: unknown, ownerStamp?: unknown): void {
    this.serving(peerId).parts.invokes.push(peerId, channel, payload, ownerStamp)
  }
  noteRemoteControlEnabled(peerId: string): void {
    this.serving(peerId).remoteControlDisabled.delete(peerId)
  }
  noteRemoteControlDisabled(peerId: string): void {
    this.serving(peerId).remoteControlDisabled.add(peerId)
  }
  hasPendingRequestsTo(peerId: string): boolean {
    return this.serving(peerId).parts.requests.to(peerId).length > 0
  }
  /**
   * False has two meanings: the peer is known and was not explicitly closed, or there is no
   * transport record for it at all.
   */
  isOutboundExplicitlyClosed(peerId: string): boolean {
    return this.serving(peerId).parts.peers.find(peerId)?.outboundExplicitlyClosed === true
  }
  isLinkReady(peerId: string): boolean {
    return this.serving(peerId).parts.links.isReady(peerId)
  }
  /** Whether the computer can be reached although the relay cannot; ends a right whose time is up. */
  hasOfflineDirectPath(peerId: string): boolean {
    const { direct } = this.serving(peerId).parts
    // The grace check has to come first, because it is the step that may change state. If it
    // reports an expired grace, the answer is false and the retained path is not looked at.
    return !direct.hasExpiredGrace(peerId) && direct.hasRetainedDirectPathReadOnly(peerId)
  }
  /** The same without changing anything. */
  peekOfflineDirectPath(peerId: string): boolean {
    // Leaves out the grace check, so unlike `hasOfflineDirectPath` it does not take an expired
    // grace into account.
    return this.serving(peerId).parts.direct.hasRetainedDirectPathReadOnly(peerId)
  }
  /**
   * Covers this client's own parts only; peers that `routed` hands to another client are not
   * gathered from there.
   */
  getPeerLinkSnapshots(): PeerLinkSnapshot[] {
    return this.parts.diagnostics.snapshots()
  }

  // What happens; each registration returns the function that ends it

  onStatusChange(handler: (status: DeviceLinkStatus) => void): () => void {
    // Handlers are kept in this client's own `events`. Registering here does not register with a
    // client that `routed` returns, so an override with several connections has to see to that
    // itself.
    return this.parts.events.status.add(handler)
  }
  onConnectionIssue(handler: (issue: ConnectionIssue | null) => void): () => void {
    return this.parts.events.issue.add(handler)
  }
  onPresenceChanged(handler: PresenceHandler): () => void {
    return this.parts.events.presence.add(handler)
  }
  onPeerStreamAccepted(handler: (accepted: PeerStreamAccepted) => void): () => void {
    return this.parts.events.streamAccepted.add(handler)
  }
  onPeerRouteStateChanged(handler: (state: PeerRouteState) => void): () => void {
    return this.parts.events.routeState.add(handler)
  }
  onPeerTransportReset(handler: (reset: PeerTransportReset) => void): () => void {
    return this.parts.events.transportReset.add(handler)
  }
  onPeerPathChanged(handler: (change: PeerPathChange) => void): () => void {
    return this.parts.events.path.add(handler)
  }
  onFrame(handler: FrameHandler): () => void {
    return this.parts.events.onFrame(handler)
  }
  onStaleLink(handler: StaleLinkHandler): () => void {
    return this.parts.events.onStaleLink(handler)
  }
}
