/*
 * Picks for each peer the connection that carries its traffic and presents several connections as
 * one client. `routed` is the central decision: a registration for the peer's scope comes first,
 * then the shared connection for scoped peers, then the choice between legacy and primary for
 * plain devices. The overrides for frames, snapshots and links build on it or on
 * `acceptsScopedEvent`, which filters what each connection may report. `syncCrossAccount` brings
 * the two optional connections in line with their configurations, and the flags it sets feed back
 * into `routed`. It reads `started`, so `start` and `stop` set that before anything else.
 */
import type { LinkAcceptPayload } from 'tamber-shared/envelope'
import { isScopedPeer } from '@/labels/computers/scoped-peers'
import { DeviceLinkClient } from './client'
import type {
  ConnectionIssue,
  ConnectNowOptions,
  DeviceLinkClientOptions,
  DeviceLinkStatus,
  FrameHandler,
  NetworkChangeOptions,
  PeerLinkSnapshot,
  PeerRouteState,
  PeerTransportReset,
  StaleLinkHandler,
} from './client-types'
import { type LegacyPeerRules, LegacyPeers } from './legacy-peers'
import { type ConnectionScope, ScopedConnections, type ScopedRegistration } from './scoped-connections'

/** A connection for the shared tasks and provider shares that have none of their own. */
export interface CrossAccountConfig {
  options: DeviceLinkClientOptions
  active: () => boolean
  /** The legacy connection carries them instead, while it runs. */
  useLegacyConnection?: () => boolean
}
/** A connection for the user's devices that cannot be reached over the primary one yet. */
export interface LegacyConfig extends LegacyPeerRules {
  options: DeviceLinkClientOptions
  active: () => boolean
  useForPeer: (peerId: string) => boolean
  /** Whether to find out, at the next link, which connection the device wants. */
  probeForPeer?: (peerId: string) => boolean
}
/**
 * 'primary' lets this client serve the scope, and 'blocked' shuts it. A client that is passed in
 * stays the caller's when the scope is released, while options make a new client that is stopped
 * then.
 */
export type ScopedConnectionTarget = 'primary' | 'blocked' | DeviceLinkClient | DeviceLinkClientOptions

type Subscribe = (connection: DeviceLinkClient) => () => void
const never = () => false
/**
 * The one client that the app talks to. It is itself the account's connection to its relay, and knows for every peer
 * which of its connections carries the traffic; what the others report is merged into its own events.
 */
export class RoutedDeviceLinkClient extends DeviceLinkClient {
  private readonly crossAccount: DeviceLinkClient | null
  private readonly crossAccountActive: () => boolean
  private readonly crossAccountUsesLegacy: () => boolean
  private readonly legacy: DeviceLinkClient | null
  private readonly legacyActive: () => boolean
  private readonly legacyServes: (peerId: string) => boolean
  private readonly legacyProbes: (peerId: string) => boolean
  private readonly legacyPeers: LegacyPeers
  private readonly scoped = new ScopedConnections<DeviceLinkClient>(this)
  /** Never started: a request to a scope that was taken away fails as on any stopped connection. */
  private readonly retired: DeviceLinkClient
  /** Built here, so stopped here. */
  private readonly ownScoped = new WeakSet<DeviceLinkClient>()
  private started = false
  /**
   * Records that the connection was told to run, not that it is online. `routed` goes by this
   * flag, so a peer stays on its connection while that one reconnects.
   */
  private crossAccountRunning = false
  private legacyRunning = false

  constructor(options: DeviceLinkClientOptions, crossAccount?: CrossAccountConfig, legacy?: LegacyConfig) {
    super(options)
    this.retired = new DeviceLinkClient({ ...options, scopedPeersOnly: true })
    // The functions are taken once but called at each decision, so their answers may change while
    // the client lives. Without a configuration `never` stands in, and the connection is null.
    this.crossAccountActive = crossAccount?.active ?? never
    this.crossAccountUsesLegacy = crossAccount?.useLegacyConnection ?? never
    this.crossAccount = crossAccount ? new DeviceLinkClient({ ...crossAccount.options, scopedPeersOnly: true }) : null
    this.legacyActive = legacy?.active ?? never
    this.legacyServes = legacy?.useForPeer ?? never
    this.legacyProbes = legacy?.probeForPeer ?? never
    this.legacy = legacy ? new DeviceLinkClient(legacy.options) : null
    this.legacyPeers = new LegacyPeers(legacy ?? {}, {
      // Goes straight to the legacy connection and not through this client's own sendInvokeResult,
      // which would look for a noted reply first. A refusal has to reach the device where it
      // asked.
      answer: (peerId, requestId, result) => this.legacy?.sendInvokeResult(peerId, requestId, result),
      closeLink: (peerId, reason) => this.legacy?.closeLink(peerId, reason),
    })
    this.onStatusChange((status) => {
      // 'stopped' is left out because `stop` calls the sync itself, after the scoped connections
      // have ended.
      if (status !== 'stopped') this.syncCrossAccount()
    })
  }

  // Which connection serves whom

  /** Null: the primary one, which is this client itself. */
  override routed(peerId: string): DeviceLinkClient | null {
    const registration = this.scoped.of(peerId)
    if (registration) {
      // A scope that was taken away must not fall through to the shared connections below, so its
      // requests go to one that never runs.
      if (!registration.live) return this.retired
      return registration.connection === this ? null : registration.connection
    }
    if (isScopedPeer(peerId)) {
      if (this.legacyServesScoped()) return this.legacy
      // While neither shared connection runs, a scoped peer falls back to the primary one.
      return this.crossAccountRunning ? this.crossAccount : null
    }
    // Asked before the legacy rules, so a device that has moved on goes to the primary connection
    // even while `useForPeer` still names it.
    if (!this.legacyRunning || this.legacyPeers.wantsPrimary(peerId)) return null
    const isLegacyPeer =
      this.legacyPeers.isRouted(peerId) || this.legacyServes(peerId) || this.legacy?.hasPendingRequestsTo(peerId)
    // One reason is enough: the device was seen on the legacy connection, the configuration names
    // it, or a request to it is still pending there.
    return isLegacyPeer ? this.legacy : null
  }

  connectionFor(peerId: string): DeviceLinkClient {
    return this.routed(peerId) ?? this
  }

  /** The connection of the scoped peers that have none of their own. */
  crossAccountConnection(): DeviceLinkClient | null {
    // Unlike `routed`, this gives the cross-account connection also while it is stopped; it is
    // null only if none was configured.
    return this.legacyServesScoped() ? this.legacy : this.crossAccount
  }

  /** Whether an event about this peer may come over this connection: nobody speaks for a scope that is not theirs. */
  acceptsScopedEvent(connection: DeviceLinkClient, peerId: string): boolean {
    const registration = this.scoped.of(peerId)
    if (registration) return registration.live && registration.connection === connection
    // Without a registration, the primary, cross-account and legacy connections may all speak for
    // the peer. One that was registered for single scopes may not, whatever device it names.
    return !this.scoped.extra().has(connection)
  }

  private legacyServesScoped(): boolean {
    return this.legacyRunning && this.crossAccountUsesLegacy()
  }

  /** Gives one shared task or provider share a connection. The function returned takes it away; the scope stays shut. */
  registerScopedConnection(scope: ConnectionScope, target: ScopedConnectionTarget): () => void {
    // Throws on an invalid scope before a connection is built or an earlier registration is
    // touched.
    const key = this.scoped.admit(scope)
    const connection = this.resolveTarget(target)
    const registration: ScopedRegistration<DeviceLinkClient> = { connection, live: target !== 'blocked' }
    const earlier = this.scoped.put(key, registration)
    // The new registration is in place by now, so `release` sees whether the earlier connection
    // still serves another scope. Registering the same client again does not interrupt it.
    if (earlier && earlier.connection !== connection) this.release(earlier.connection)
    if (connection !== this && registration.live) {
      // Attached before it starts, so that no status it reports on the way up comes ahead of that.
      // If this client is not started yet, the connection waits for `start`.
      this.scoped.attach(connection)
      if (this.started) connection.start()
    }
    return () => {
      // `release` runs only if `retire` confirms that this registration was taken away, so a
      // repeated call does not stop anything twice.
      if (this.scoped.retire(key, registration)) this.release(connection)
    }
  }

  private resolveTarget(target: ScopedConnectionTarget): DeviceLinkClient {
    if (target === 'primary') return this
    if (target === 'blocked') return this.retired
    if (target instanceof DeviceLinkClient) return target
    // The flag comes after the spread, so it holds whatever the given options say.
    const connection = new DeviceLinkClient({ ...target, scopedPeersOnly: true })
    this.ownScoped.add(connection)
    return connection
  }

  private release(connection: DeviceLinkClient): void {
    // The primary and the retired connection are never released. Any other is kept while another
    // scope still uses it, which is why the registration has to be replaced or retired before this
    // call.
    if (connection === this || connection === this.retired || this.scoped.extra().has(connection)) return
    this.scoped.detach(connection)
    // A client that was passed in is only detached; stopping it is left to its owner.
    if (this.ownScoped.has(connection)) connection.stop()
  }

  // All connections together

  override start(): void {
    // Set first, because `super.start()` may report a status at once, and the handler from the
    // constructor then calls syncCrossAccount, which would still want nothing to run. The call at
    // the end covers a start that reports nothing yet.
    this.started = true
    super.start()
    for (const connection of this.scoped.extra()) connection.start()
    this.syncCrossAccount()
  }

  override stop(): void {
    // Set first, so that the sync at the end wants neither of the two connections, whatever their
    // configurations say.
    this.started = false
    super.stop()
    for (const connection of this.scoped.extra()) connection.stop()
    this.syncCrossAccount()
  }

  /** Starts and stops the legacy and the cross-account connection as their configurations want it now. */
  syncCrossAccount(): void {
    // Safe to call at any time, since it acts only where the wanted state differs from the flag.
    // The legacy connection comes first because the cross-account one depends on it: if legacy
    // starts and is to carry the scopes, `legacyServesScoped` turns true and the cross-account
    // connection stops in the same call.
    const wantsLegacy = this.started && this.legacyActive()
    if (this.legacy && wantsLegacy !== this.legacyRunning) {
      // Changed before the start or stop, so that handlers which run during it already see the new
      // routing.
      this.legacyRunning = wantsLegacy
      if (wantsLegacy) this.legacy.start()
      else {
        this.legacy.stop()
        // What was learned about devices holds for one run of the legacy connection and is
        // forgotten with it.
        this.legacyPeers.clear()
      }
    }
    const wantsCrossAccount = this.started && this.crossAccountActive() && !this.legacyServesScoped()
    if (!this.crossAccount || wantsCrossAccount === this.crossAccountRunning) return
    this.crossAccountRunning = wantsCrossAccount
    if (wantsCrossAccount) this.crossAccount.start()
    else this.crossAccount.stop()
  }

  /** Those beside the primary one that run now. */
  private running(): DeviceLinkClient[] {
    // The flag gives false and a connection that was not configured gives null; the filter below
    // removes both.
    const shared = [this.crossAccountRunning && this.crossAccount, this.legacyRunning && this.legacy]
    return [...shared.filter((connection) => !!connection), ...this.scoped.extra()]
  }

  hasOnlineConnection(): boolean {
    return [this, ...this.running()].some((connection) => connection.getStatus() === 'online')
  }

  override notifyNetworkChanged(options?: NetworkChangeOptions): void {
    super.notifyNetworkChanged(options)
    for (const connection of this.running()) connection.notifyNetworkChanged(options)
  }

  connectAllNow(reason?: string, options?: ConnectNowOptions): void {
    this.connectNow(reason, options)
    // Sits between the two so that a connection which starts here is also told to connect, and one
    // that stops here is not.
    this.syncCrossAccount()
    for (const connection of this.running()) connection.connectNow(reason, options)
  }

  restartConnections(reason: string): void {
    for (const connection of [this, ...this.running()]) connection.restartConnection(reason)
  }

  // Merged events

  private both(offPrimary: () => void, subscribe?: Subscribe): () => void {
    const others = subscribe
      ? [this.crossAccount, this.legacy].map((connection) => connection && subscribe(connection))
      : []
    const offScoped = subscribe && this.scoped.observe(subscribe)
    return () => {
      offPrimary()
      for (const off of others) off?.()
      offScoped?.()
    }
  }

  override onFrame(handler: FrameHandler): () => void {
    const filterFor =
      (connection: DeviceLinkClient): FrameHandler =>
      (frame) => {
        const { src } = frame
        // A frame that names no source is taken from the shared connections but not from a scoped
        // one, which may speak only for its own peers.
        if (src === undefined ? this.scoped.extra().has(connection) : !this.acceptsScopedEvent(connection, src)) return
        const isLegacyDevice = connection === this.legacy && src !== undefined && !isScopedPeer(src)
        // `admits` does more than test: it also learns from the frame which connection the device
        // uses, and may answer a refused request. So it is asked last, and only about plain
        // devices on the legacy connection.
        if (isLegacyDevice && !this.legacyPeers.admits(frame, src)) return
        void handler(frame)
      }
    // The primary is subscribed through `super`, since `this.onFrame` would call this override
    // again.
    return this.both(super.onFrame(filterFor(this)), (connection) => connection.onFrame(filterFor(connection)))
  }

  override onPeerRouteStateChanged(handler: (state: PeerRouteState) => void): () => void {
    const filterFor = this.ofServingConnection(handler)
    return this.both(super.onPeerRouteStateChanged(filterFor(this)), (connection) =>
      connection.onPeerRouteStateChanged(filterFor(connection)),
    )
  }

  override onPeerTransportReset(handler: (reset: PeerTransportReset) => void): () => void {
    const filterFor = this.ofServingConnection(handler)
    return this.both(super.onPeerTransportReset(filterFor(this)), (connection) =>
      connection.onPeerTransportReset(filterFor(connection)),
    )
  }

  override onStaleLink(handler: StaleLinkHandler): () => void {
    const filterFor =
      (connection: DeviceLinkClient): StaleLinkHandler =>
      (peerId) =>
        this.acceptsScopedEvent(connection, peerId) && handler(peerId)
    return this.both(super.onStaleLink(filterFor(this)), (connection) => connection.onStaleLink(filterFor(connection)))
  }

  /**
   * Wraps a handler in two steps: first the connection is bound, then each event is checked
   * against it. The handler hears a device only from a connection that may speak for it.
   */
  private ofServingConnection<Event extends { deviceId: string }>(handler: (event: Event) => void) {
    return (connection: DeviceLinkClient) => (event: Event) => {
      if (this.acceptsScopedEvent(connection, event.deviceId)) handler(event)
    }
  }

  onSeparateCrossAccountStatus(handler: (status: DeviceLinkStatus) => void): () => void {
    // `isHeard` is asked at each event and not when subscribing, so a change in the configuration
    // counts from the next event on.
    return this.onSeparate((connection, isHeard) =>
      connection.onStatusChange((status) => {
        if (isHeard()) handler(status)
      }),
    )
  }

  onSeparateCrossAccountIssue(handler: (issue: ConnectionIssue | null) => void): () => void {
    return this.onSeparate((connection, isHeard) =>
      connection.onConnectionIssue((issue) => {
        if (isHeard()) handler(issue)
      }),
    )
  }

  /** Of the connections that serve a single shared task or provider share. */
  onScopedStatus(handler: (connection: DeviceLinkClient, status: DeviceLinkStatus) => void): () => void {
    return this.scoped.observe((connection) => connection.onStatusChange((status) => handler(connection, status)))
  }

  private onSeparate(subscribe: (connection: DeviceLinkClient, isHeard: () => boolean) => () => void): () => void {
    const offCrossAccount = this.crossAccount && subscribe(this.crossAccount, () => true)
    // Goes by the configuration alone, not by `legacyRunning`. That flag is already false when the
    // legacy connection is stopped, so a check on it would swallow the final 'stopped'.
    const offLegacy = this.legacy && subscribe(this.legacy, this.crossAccountUsesLegacy)
    return () => {
      offCrossAccount?.()
      offLegacy?.()
    }
  }

  override getPeerLinkSnapshots(): PeerLinkSnapshot[] {
    // Several connections may know the same device, and only the one that `routed` names reports
    // it, so a device on 'own' is left out of the lists of the primary and the cross-account
    // connection. Peers of a scope that was taken away appear nowhere, as the retired connection
    // is not among those that run.
    const ofOthers = this.running().flatMap((connection) =>
      connection.getPeerLinkSnapshots().filter(({ deviceId }) => this.routed(deviceId) === connection),
    )
    return [...super.getPeerLinkSnapshots().filter(({ deviceId }) => !this.routed(deviceId)), ...ofOthers]
  }

  // Links and answers, where the legacy connection has a word

  /** A device that may have moved on is asked over the legacy connection which one it wants. */
  override async openLink(...args: Parameters<DeviceLinkClient['openLink']>): Promise<LinkAcceptPayload> {
    const [peerId] = args
    const { legacy } = this
    // A peer that is routed to the primary connection is asked too if `probeForPeer` says so.
    // Scoped peers are not, as this move concerns plain devices.
    const asksLegacy =
      this.legacyRunning && !isScopedPeer(peerId) && (this.routed(peerId) === legacy || this.legacyProbes(peerId))
    if (!legacy || !asksLegacy) return super.openLink(...args)
    // If this fails, the error goes to the caller, and the primary connection is not tried.
    const acceptance = await legacy.openLink(...args)
    // `settle` decides from the acceptance whether the device moves. If so, the link is opened a
    // second time, over the primary connection, and the caller gets that acceptance and not the
    // first.
    return this.legacyPeers.settle(peerId, acceptance) ? super.openLink(...args) : acceptance
  }

  override closeLink(...args: Parameters<DeviceLinkClient['closeLink']>): void {
    // Forgotten before the link closes, so that a late answer to an old request is no longer sent
    // over the legacy connection.
    this.legacyPeers.forgetReplies(args[0])
    super.closeLink(...args)
  }

  override sendLinkAccept(...args: Parameters<DeviceLinkClient['sendLinkAccept']>): void {
    // The noted request decides, not the peer's present route: an answer goes back over the legacy
    // connection if the request came from there, even if the device has moved since.
    if (this.legacy && this.legacyPeers.takeReply(args[0], args[1])) this.legacy.sendLinkAccept(...args)
    else super.sendLinkAccept(...args)
  }

  override sendInvokeResult(...args: Parameters<DeviceLinkClient['sendInvokeResult']>): void {
    if (this.legacy && this.legacyPeers.takeReply(args[0], args[1])) this.legacy.sendInvokeResult(...args)
    else super.sendInvokeResult(...args)
  }
}
