/*
 * Keeps one signed-in account's link to its computers: the constructor builds a client and its
 * helpers, `start` sets them going and `stop` takes them down. Events from the client flow through
 * the listeners set in `start` to the presence, connection, recovery and frame handlers, which
 * share one `ProviderState`. Calls go the other way, from `operations` through `requireClient` to
 * the client. They work only between `start` and `stop`, while `state.client` is this runtime's
 * own client and the scope is still current. App, window and network changes come in through the
 * `handle…` methods.
 */
import { HOST } from 'tamber-shared/channels'
import type { DirectRuntime } from 'tamber-shared/direct-link/types'
import type { ApiFetchOptions } from '@/auth/api-fetch'
import type { MobileAuthOwner } from '@/auth/auth-owner'
import { getActiveSelfHostedRelay } from '@/auth/self-hosted-relay'
import { DEVICE_LINK_API_BASE_URL } from '@/auth/session-realm'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { errorCode, errorMessage } from '@/lib/coded-error'
import { log } from '@/lib/log'
import type { NetworkNotice } from '@/platform/network/network-state-types'
import type { DeviceLinkClientOptions, DeviceLinkSocket } from '../client/client-types'
import { DeviceLinkError } from '../client/device-link-error'
import type { CrossAccountConfig, LegacyConfig } from '../client/routed-client'
import { linkFeatures } from '../link-features'
import { completeMobileSkeinMembership } from '../skein/skein-runtime'
import { knownOperations } from './awaited-link'
import { invokeOnDevice } from './calls/context-invoke'
import { noteAppLifecycleState } from './calls/device-send-slots'
import { createLowPriorityReadGate } from './calls/low-priority-reads'
import { createDeviceCatalogRefresh, type DeviceCatalogRefresh } from './catalogs/device-catalog-refresh'
import { createBackgroundConnection } from './connection/background-connection'
import { buildClientOptions, buildLegacyConnection, buildServiceConnection } from './connection/client-options'
import { type ClientRoute, createClientRoute } from './connection/client-route'
import { ConnectionEvents } from './connection/connection-events'
import type { LinkClient } from './connection/link-client'
import { NetworkPath } from './connection/network-path'
import { sessionConfirmed } from './connection/session-confirmed'
import type { DeviceInvoke, DeviceInvokeOptions, DeviceLinkOperations } from './device-link-types'
import { DeviceLinks } from './links/device-links'
import { meterDeviceLinkInvokes } from './metering/traffic-meter'
import { DEVICE_DIRECTORY_PATH, DEVICE_DIRECTORY_TIMEOUT_MS, DeviceDirectory } from './presence/device-directory'
import { DevicePresence } from './presence/device-presence'
import { onRemoteResponseEvidence } from './presence/response-evidence'
import type { ProviderState } from './provider-state'
import { createFrameHandlers } from './pushes/frame-handlers'
import { routeFrameMeasured } from './pushes/push-routes'
import { PeerRecovery } from './recovery/peer-recovery'
import { createRecoveryDiagnostics, type RecoveryDiagnostics } from './recovery/recovery-diagnostics'
import {
  refreshRemoteProjectAliases,
  setRemoteProjectAliasesAccount,
  suspendRemoteProjectAliases,
  suspendRemoteProjectAliasesForReleasedTopics,
} from './remote-project-aliases'
import { revokedDevicesStore } from './revoked-devices'
import { withTransientRemoteRetry } from './transient-retry'
import { unresponsiveDevicesStore } from './unresponsive-devices'

/** A look at another app keeps the connection; a longer absence ends it, and a long one makes the old socket worthless. */
const BACKGROUND_GRACE_MS = 3_000
const BACKGROUND_RELEASE_WAIT_MS = 800
const BACKGROUND_SUSPEND_MS = 30_000
/**
 * How long an `auth-failed` issue is held back before it is published. A refusal at 0 s followed
 * by a null issue at 4 s is never shown; a second refusal at 4 s restarts the wait, so it shows at
 * 14 s.
 */
const REFUSAL_PATIENCE_MS = 10_000

export interface DeviceLinkRuntimeOptions {
  state: ProviderState
  owner: MobileAuthOwner
  /**
   * Null still lets the client start, but skips the peer-network membership and the features' own
   * connections.
   */
  deviceId: string | null
  deviceName: string
  appVersion: string
  /** Account, relay route and peer-network settings are still those the runtime was made for. */
  isScopeCurrent: () => boolean
  getAccessToken: () => Promise<string | null>
  apiFetch: <Answer>(path: string, options: ApiFetchOptions) => Promise<Answer>
  openRelaySocket: (url: string, headers: { authorization: string }) => DeviceLinkSocket
  createClient: (options: DeviceLinkClientOptions, service?: CrossAccountConfig, legacy?: LegacyConfig) => LinkClient
  /** Makes the peer connections of direct paths; without it everything takes the relay. */
  directRuntime?: DirectRuntime
  isAppActive: () => boolean
  /** Two windows of one browser would take the device's place at the relay from each other without end. */
  isFrontWindow?: () => boolean
  readNetwork: () => Promise<NetworkNotice>
  clock?: Clock
}

/** All that the app knows of one account's computers while it is signed in: one client, and everything that follows it. */
export class DeviceLinkRuntime {
  /**
   * Handed in and shared with the helpers. `stop` empties it instead of replacing it, so
   * references held elsewhere remain good.
   */
  readonly state: ProviderState
  private readonly options: DeviceLinkRuntimeOptions
  private readonly client: LinkClient
  private readonly clientOptions: DeviceLinkClientOptions
  private readonly route: ClientRoute
  private readonly links: DeviceLinks
  private readonly presence: DevicePresence
  private readonly recovery: PeerRecovery
  private readonly directory: DeviceDirectory
  private readonly catalog: DeviceCatalogRefresh
  private readonly connections: ConnectionEvents
  private readonly network: NetworkPath
  private readonly background: ReturnType<typeof createBackgroundConnection>
  private readonly lowPriorityReads: ReturnType<typeof createLowPriorityReadGate>
  /**
   * Null once `stop` has run, and `start` does not make it anew. Helpers therefore get a function
   * that reads this field, never the object itself.
   */
  private diagnostics: RecoveryDiagnostics | null
  private unsubscribe: (() => void)[] = []
  private refusal: Timer | null = null
  readonly operations: DeviceLinkOperations

  constructor(options: DeviceLinkRuntimeOptions) {
    this.options = options
    const { clock = systemClock, deviceId, deviceName, appVersion, getAccessToken, isScopeCurrent } = options
    const { directRuntime } = options
    const { state } = options
    this.state = state
    // The state, the route and `requireClient` all judge by this same function, so they cannot
    // disagree on whether the account and route still hold.
    state.isScopeCurrent = isScopeCurrent
    this.route = createClientRoute({
      isCurrent: isScopeCurrent,
      deviceId,
      deviceName,
      getAccessToken,
      openRelaySocket: options.openRelaySocket,
      mayConnect: options.isFrontWindow,
    })
    const clientOptions = buildClientOptions(this.route, { deviceName, appVersion, clock, directRuntime })
    this.clientOptions = clientOptions
    this.client = options.createClient(
      clientOptions,
      buildServiceConnection(this.route, clientOptions),
      buildLegacyConnection(this.route, clientOptions),
    )
    // Nothing is returned to keep, so the metering applies to the client object itself; it comes
    // before any helper or caller can send through it.
    meterDeviceLinkInvokes(this.client)
    this.diagnostics = createRecoveryDiagnostics(
      (record) => log('debug', 'recovery', 'recovery step', { ...record }),
      () => state.published.get().connectionEpoch,
      clock.monotonic,
    )
    this.lowPriorityReads = createLowPriorityReadGate(undefined, undefined, clock)
    const diagnostics = () => this.diagnostics
    // Links, presence and recovery need one another. `PeerRecovery` takes the finished links and
    // presence, so those two get arrow functions that look up `this.recovery` and `this.catalog`
    // only when called. Passing `this.recovery.request` directly would fail here, as the field is
    // still undefined.
    this.links = new DeviceLinks(state, {
      identity: () => ({ controllerName: deviceName, appVersion }),
      diagnostics,
      onSessionsSubscribed: (id) => this.readAliases(id),
      onTopicsReleased: suspendRemoteProjectAliasesForReleasedTopics,
      onWelcomeAgain: (id) => this.recovery.request(id),
    })
    this.presence = new DevicePresence(
      state,
      {
        recover: (id) => this.recovery.request(id),
        cancelRecovery: (id) => this.recovery.cancel(id),
        wakeCatalog: (id) => this.catalog.wake(id),
        cancelCatalog: (id) => this.catalog.cancel(id),
      },
      clock,
    )
    this.recovery = new PeerRecovery({ state, links: this.links, presence: this.presence, diagnostics, clock })
    this.directory = new DeviceDirectory(
      state,
      this.presence,
      {
        // Encoding both parts as an array keeps them apart: "ab" with "c" and "a" with "bc" would
        // be the same text if simply joined, but give different keys here.
        key: () => JSON.stringify([options.owner.accountKey, DEVICE_LINK_API_BASE_URL]),
        fetch: () =>
          options.apiFetch<unknown>(DEVICE_DIRECTORY_PATH, {
            baseUrl: DEVICE_LINK_API_BASE_URL,
            timeoutMs: DEVICE_DIRECTORY_TIMEOUT_MS,
          }),
      },
      clock,
    )
    // Catalog reads take the same path as calls from the screens, with its client check, but are
    // marked as background work.
    const read: DeviceInvoke = (id, channel, args = []) => this.invoke(id, channel, args, { background: true })
    this.catalog = createDeviceCatalogRefresh({
      // All six conditions must hold, so one reason is enough to keep quiet: a computer within
      // reach that is listed in `unresponsiveDevicesStore` is passed over, and while the app is in
      // the background no computer may be read.
      canRead: (id) =>
        state.isCurrent(this.client) &&
        !state.isBackground &&
        !state.isUnavailable(id) &&
        state.isWithinReach(this.client, id) &&
        !unresponsiveDevicesStore.has(id) &&
        !revokedDevicesStore.has(id),
      connectionEpoch: (id) => state.connectionEpoch(id),
      readProviders: (id) => read(id, HOST.listProviders.channel),
      readCapabilities: (id, agentKind) => read(id, HOST.getCapabilities.channel, [agentKind]),
      clock,
    })
    this.connections = new ConnectionEvents({
      state,
      links: this.links,
      presence: this.presence,
      recovery: this.recovery,
      cancelCatalog: (id) => this.catalog.cancel(id),
    })
    this.network = new NetworkPath({
      read: options.readNetwork,
      isAppActive: options.isAppActive,
      // Only the main connection counts here; the state of a separate cross-account connection is
      // not asked for.
      isMainOnline: () => this.client.getStatus() === 'online',
      restartConnections: () => this.client.restartConnections('network-path-changed'),
      notifyNetworkChanged: (urgent) => this.client.notifyNetworkChanged({ urgent }),
    })
    this.background = createBackgroundConnection({
      releaseTopics: () => this.links.releaseHeavyTopics(this.client),
      isBackground: () => state.isBackground,
      graceMs: BACKGROUND_GRACE_MS,
      releaseWaitMs: BACKGROUND_RELEASE_WAIT_MS,
      suspendMs: BACKGROUND_SUSPEND_MS,
      stop: () => this.client.stop(),
      // Goes through the runtime's own `connect`, not `client.start`, so that coming back to the
      // app cannot reconnect a device that was removed from the account.
      connect: () => this.connect(),
      report: (event) => log('debug', 'lifecycle', 'background connection', { ...event }),
      clock,
    })
    this.operations = this.createOperations()
  }

  start(): void {
    const { client, state } = this
    const { owner, deviceId, apiFetch, clock = systemClock } = this.options
    // Comes first because `requireClient` compares this field with its own client; until it is
    // set, operations that need the client fail with `NOT_CONNECTED`.
    state.client = client
    setRemoteProjectAliasesAccount(owner.accountId || null, owner.generation)
    this.diagnostics?.foreground()
    const handlers = createFrameHandlers({
      state,
      presence: this.presence,
      recovery: this.recovery,
      catalog: this.catalog,
      dataOwnerId: owner.accountId || null,
      // Reads prompted by a frame pass `invalidate`; those after a subscription, a session list or
      // a return to the app leave it false.
      readAliases: (deviceId) => this.readAliases(deviceId, true),
    })
    // Listeners are in place before `client.start()` further down, so the first status and the
    // first frames are not missed.
    this.unsubscribe = [
      client.onStatusChange((status) => this.handleStatus(status)),
      client.onSeparateCrossAccountStatus((status) => this.connections.onSeparateStatus(client, status)),
      client.onScopedStatus((connection, status) => this.connections.onScopedStatus(client, connection, status)),
      client.onConnectionIssue((connectionIssue) => {
        // Any newer issue, null included, replaces a refusal that is still waiting; without this
        // an old refusal could be published over a connection that has since recovered.
        clock.clearTimeout(this.refusal)
        if (connectionIssue?.kind !== 'auth-failed' || getActiveSelfHostedRelay()) {
          state.publish({ connectionIssue })
          return
        }
        // The relay only refuses. Asking the service renews a token that lapsed, or ends the session for good; "signed
        // out" is told when neither has happened for a while.
        this.directory.read(client).catch(() => undefined)
        // A successful directory read does not end this wait by itself. Only the next
        // connection-issue event or `stop` does.
        this.refusal = clock.setTimeout(() => state.publish({ connectionIssue }), REFUSAL_PATIENCE_MS)
      }),
      client.onPresenceChanged((record) => this.presence.apply(client, record)),
      client.onPeerRouteStateChanged(({ deviceId, state }) => {
        // `state` is the route's state here and hides the `ProviderState` of the same name outside
        // this callback.
        if (state !== 'offline') return
        this.presence.noteRouteLost(client, deviceId)
        this.connections.onLinkLost(client, deviceId)
      }),
      client.onPeerTransportReset(({ deviceId }) => this.connections.onLinkLost(client, deviceId)),
      client.onStaleLink((deviceId) => this.connections.onStaleLink(client, deviceId)),
      this.recovery.followUnresponsive(),
      sessionConfirmed.add(() => {
        // Only a client that is still connecting is hurried along; in any other status a confirmed
        // session changes nothing here.
        if (client.getStatus() === 'connecting') client.connectAllNow('session', { keepInFlightAttempt: true })
      }),
      client.onFrame((frame) => {
        try {
          routeFrameMeasured(frame, handlers)
        } catch (error) {
          // It would come again and fail again, and everything behind it from that computer would wait for ever.
          log('warn', 'device-link', 'frame could not be routed', { kind: frame.kind, error: errorMessage(error) })
        }
      }),
      onRemoteResponseEvidence((deviceId) => this.presence.noteResponse(deviceId)),
    ]
    // Without an account there is nobody whose computers could be reached.
    if (owner.accountKey) client.start()
    // What each feature's `connect` returns joins `unsubscribe`, so `stop` ends the features
    // together with the listeners, before the client itself is stopped.
    if (owner.accountKey && deviceId) {
      const context = { apiFetch, deviceId }
      for (const { connect } of linkFeatures())
        if (connect) this.unsubscribe.push(connect(client, this.clientOptions, context))
    }
    this.network.refresh()
    this.completeMembership()
  }

  /**
   * Runs at start and at each return from the background, which is also the only retry: a failure
   * is just logged, and nothing waits for the outcome.
   */
  private completeMembership(): void {
    const { deviceId, deviceName, getAccessToken, owner } = this.options
    if (!deviceId || !owner.accountKey) return
    completeMobileSkeinMembership({ deviceId, deviceName, getAccessToken }).catch((error) =>
      log('debug', 'device-link', 'no place in the peer network yet', { code: errorCode(error) }),
    )
  }

  stop(): void {
    const { client, state } = this
    this.diagnostics?.background()
    this.diagnostics = null
    this.network.stop()
    ;(this.options.clock ?? systemClock).clearTimeout(this.refusal)
    this.background.dispose()
    // Listeners go before `client.stop()`, so status changes caused by stopping no longer reach
    // `handleStatus` and cannot set off directory reads or recovery on a state that is being
    // emptied.
    for (const end of this.unsubscribe) end()
    this.unsubscribe = []
    this.catalog.dispose()
    client.stop()
    this.directory.clear()
    this.recovery.clear()
    this.presence.clear()
    state.openLinks.clear()
    state.acknowledgements.clear()
    state.openIntents.clear()
    state.suppressed.clear()
    state.isBackground = false
    state.client = null
    state.reset()
  }

  handleAppState(appState: 'active' | 'background'): void {
    const { client, state } = this
    noteAppLifecycleState(appState)
    if (appState === 'background') {
      // A repeated report must not count as a second absence: it would raise
      // `backgroundGeneration` again and restart the background handling.
      if (state.isBackground) return
      this.diagnostics?.background()
      state.isBackground = true
      // The flag alone cannot show a trip out and back, since it is false both before and after;
      // the number differs, say 4 before and 5 after.
      state.backgroundGeneration += 1
      suspendRemoteProjectAliases()
      this.recovery.pause()
      this.background.background()
      return
    }
    // Taken before the flag is cleared below. A repeated 'active' still refreshes the network and
    // requests recovery, but skips the membership and the alias reads.
    const wasBackground = state.isBackground
    this.network.refresh()
    if (wasBackground) this.completeMembership()
    this.diagnostics?.foreground()
    // Has to fall before the steps below: alias reads count as current only while it is false, and
    // the background connection asks for it too.
    state.isBackground = false
    this.background.active()
    if (client.getStatus() === 'online') client.notifyNetworkChanged({ urgent: true })
    this.connections.recoverPendingReplies(client, client)
    this.recovery.requestAll()
    if (!wasBackground) return
    // Makes up for `suspendRemoteProjectAliases` on the way out. Only computers with a `sessions`
    // topic are asked.
    for (const deviceId of state.topics.deviceIds()) {
      if (state.topics.hasTopic(deviceId, 'sessions')) this.readAliases(deviceId)
    }
  }

  /** The user has turned to this window. */
  handleFrontWindow(): void {
    // In the background nothing is done, as the return to the app connects by way of
    // `background.active()`.
    if (!this.state.isBackground) this.connect()
  }

  handleNetwork(notice: NetworkNotice): void {
    this.network.handle(notice)
  }

  /**
   * An arrow function in a field, so `this` survives when it is handed out as `operations.invoke`.
   * The alias read after a session list is not awaited and does not delay the result.
   */
  private invoke: DeviceInvoke = async <Result>(
    deviceId: string,
    channel: string,
    args: unknown[] = [],
    options?: DeviceInvokeOptions,
  ) => {
    const { state, links, lowPriorityReads } = this
    const parts = { state, links, lowPriorityReads }
    const result = await invokeOnDevice<Result>(parts, this.requireClient(), deviceId, channel, args, options)
    // A list of sessions is shown with the names that the computer gives their projects.
    if (channel === 'local-db:sessions:list') this.readAliases(deviceId)
    return result
  }

  /**
   * The first test fails before `start`, after `stop`, or if the state holds another client; the
   * second catches an account or route change while this runtime is still running.
   */
  private requireClient(): LinkClient {
    if (this.state.client !== this.client || !this.options.isScopeCurrent())
      throw new DeviceLinkError('NOT_CONNECTED', 'no device link for this account')
    return this.client
  }

  private connect(): void {
    // A phone that was removed from the account stays out until somebody adds it again.
    if (!this.options.owner.accountKey || this.state.published.get().connectionIssue?.kind === 'device-removed') return
    // The background connection may have stopped the client, so it is started before connections
    // are asked for. `handleFrontWindow` can get here with the client running, so `start` must
    // bear being called again.
    this.client.start()
    this.client.connectAllNow('foreground')
  }

  private handleStatus(status: ReturnType<LinkClient['getStatus']>): void {
    this.connections.onMainStatus(this.client, status)
    if (status !== 'online') return
    this.network.noteOnline()
    // Each time the main connection comes online the list is read. A failure is dropped, as the
    // next time online asks again.
    this.directory.read(this.client).catch(() => undefined)
  }

  private readAliases(deviceId: string, invalidate = false): void {
    const { state } = this
    // Remembered so that a late answer can be recognised: asked in epoch 7 and answered in epoch
    // 8, it no longer counts as current.
    const epoch = state.connectionEpoch(deviceId)
    void refreshRemoteProjectAliases(
      deviceId,
      // Right after a connection such reads are refused for a moment, and nothing else would ask again.
      () =>
        withTransientRemoteRetry(() => this.invoke(deviceId, HOST.getProjectAliases.channel, [], { background: true })),
      () => this.options.isScopeCurrent() && state.connectionEpoch(deviceId) === epoch && !state.isBackground,
      invalidate,
    )
  }

  private createOperations(): DeviceLinkOperations {
    const { links, state } = this
    return {
      ...knownOperations(state),
      // `async` turns the error that `requireClient` throws into a rejected promise, so callers
      // have one way of failing to handle.
      readDeviceList: async (options) => this.directory.read(this.requireClient(), options),
      openLink: async (deviceId) => links.open(this.requireClient(), deviceId),
      reopenLink: async (deviceId) => links.open(this.requireClient(), deviceId, { refreshSettled: true }),
      // Returns no promise, so it uses the client directly; going through `requireClient` could
      // throw straight into a caller that is only cleaning up.
      closeLink: (deviceId) => links.close(this.client, deviceId),
      invoke: this.invoke,
      subscribe: async (owner, deviceId, topics) => links.subscribe(this.requireClient(), owner, deviceId, topics),
      // Passes the client as it stands, null after `stop`, where `subscribe` would reject: a
      // screen may leave later than the runtime ends.
      unsubscribe: (owner, deviceId, topics) => links.unsubscribe(state.client, owner, deviceId, topics),
    }
  }
}
