/*
 * Stands in for the relay connection so that a test decides what happens on it. Calls made by the
 * code under test are recorded in sent, opened and calls, while the test sets the status and emits
 * presence, route changes, resets and frames to whoever listens. An invoke stays open until reply
 * gives a value or the test settles its entry in sent. The status begins as 'stopped' and has to
 * be set to 'online' before links count as ready.
 */
import type { DeviceLinkEnvelope, LinkAcceptPayload, PresenceChangedPayload } from 'tamber-shared/envelope'
import { Listeners } from '@/lib/listeners'
import type {
  ConnectionIssue,
  DeviceLinkStatus,
  FrameHandler,
  InvokeOptions,
  InvokeRequest,
  InvokeResult,
  PeerRouteState,
  PeerTransportReset,
} from '../../client/client-types'
import { DeviceLinkError } from '../../client/device-link-error'
import type { LinkClient } from '../connection/link-client'

/**
 * A recorded call with the means to settle it. The first of answer, refuse and fail decides; later
 * ones have no effect.
 */
export interface SentInvoke {
  deviceId: string
  channel: string
  args: unknown[]
  answer: (result: unknown) => void
  refuse: (code: string) => void
  fail: (error: Error) => void
}

/** For tests: a relay connection and its computers in the test's hand. */
export class FakeLinkClient implements LinkClient {
  /** Every call that went out, oldest first. */
  readonly sent: SentInvoke[] = []
  /**
   * Includes attempts that acceptLink goes on to reject.
   */
  readonly opened: string[] = []
  /**
   * Control calls as short texts in their order, such as 'stop' or 'close pc'.
   */
  readonly calls: string[] = []
  /** Answers at once where it gives a value; other calls wait for the test. */
  reply: (channel: string, args: unknown[], deviceId: string) => unknown = () => undefined
  /**
   * A test replaces this with a rejecting function to let the opening of a link fail.
   */
  acceptLink: (deviceId: string) => Promise<LinkAcceptPayload> = async () => ({
    appVersion: '1.0.0',
    allowlistHash: '',
    capabilities: [],
  })
  /**
   * Filled by the test: a device id in here makes hasPendingRequestsTo true.
   */
  readonly pendingTo = new Set<string>()
  readonly directPaths = new Set<string>()
  private status: DeviceLinkStatus = 'stopped'
  private readonly statuses = new Listeners<[DeviceLinkStatus]>()
  private readonly presences = new Listeners<[PresenceChangedPayload]>()
  private readonly routes = new Listeners<[PeerRouteState]>()
  private readonly resets = new Listeners<[PeerTransportReset]>()
  /**
   * Links count as up unless listed here, so a device that was never opened is ready while the
   * client is online.
   */
  private readonly downLinks = new Set<string>()
  private readonly frames = new Set<FrameHandler>()

  sentTo(channel: string): SentInvoke[] {
    return this.sent.filter((invoke) => invoke.channel === channel)
  }
  setStatus(status: DeviceLinkStatus): void {
    // Stored before the event goes out, so a listener that calls getStatus sees the new value.
    this.status = status
    this.statuses.emit(status)
  }
  presence(deviceId: string, online: boolean, remoteControlEnabled?: boolean): void {
    this.presences.emit({ deviceId, online, remoteControlEnabled })
  }
  loseDirectPath(deviceId: string): void {
    // Removed first, so that hasOfflineDirectPath already says false when listeners hear of it.
    this.directPaths.delete(deviceId)
    this.routes.emit({ deviceId, state: 'offline', connectionEpoch: 1, linkGeneration: 1 })
  }
  /** The computer acknowledged nothing for too long. */
  resetTransport(deviceId: string): void {
    // The link stays down until a later openLink is accepted.
    this.downLinks.add(deviceId)
    this.resets.emit({ deviceId, reason: 'ack-timeout', connectionEpoch: 1, linkGeneration: 1, seq: 1 })
  }
  push(src: string, channel: string, payload: unknown, extra: object = {}): void {
    // Extra fields are spread last and could replace channel or payload.
    this.receive({ v: 1, kind: 'push', src, payload: { channel, payload, ...extra } })
  }
  closeFrom(src: string, reason: string): void {
    this.receive({ v: 1, kind: 'link-close', src, payload: { reason } })
  }
  private receive(frame: DeviceLinkEnvelope): void {
    // Handlers are started in the order they were added, and their promises are not awaited.
    for (const handler of this.frames) void handler(frame)
  }

  async invoke(
    deviceId: string,
    { channel, args }: InvokeRequest,
    _timeoutMs?: number,
    options?: InvokeOptions,
  ): Promise<InvokeResult> {
    // Runs before the call is recorded. If it throws, the invoke rejects and nothing appears in
    // sent.
    options?.preSend?.()
    return new Promise((resolve, reject) => {
      const invoke: SentInvoke = {
        deviceId,
        channel,
        args,
        answer: (result) => resolve({ ok: true, result }),
        // A refusal is a regular result with ok false, unlike fail, which rejects. The code 'BUSY'
        // gives the message '[BUSY] refused'.
        refuse: (code) => resolve({ ok: false, error: { code, message: `[${code}] refused` } }),
        fail: reject,
      }
      this.sent.push(invoke)
      // Asked after recording, so calls answered at once are in sent too. An Error rejects and
      // undefined leaves the call open, while null, false and 0 count as answers.
      const result = this.reply(channel, args, deviceId)
      if (result instanceof Error) invoke.fail(result)
      else if (result !== undefined) invoke.answer(result)
    })
  }
  openLink(deviceId: string): Promise<LinkAcceptPayload> {
    this.opened.push(deviceId)
    const accept = this.acceptLink(deviceId)
    // The empty second handler quiets this side chain only; the caller still gets the rejection
    // from the returned promise.
    accept.then(
      () => this.downLinks.delete(deviceId),
      () => {},
    )
    return accept
  }

  start(): void {
    // Goes no further than 'connecting'; the test itself moves the status to 'online'.
    if (this.status === 'stopped') this.setStatus('connecting')
  }
  stop(): void {
    this.calls.push('stop')
    // A repeated stop is noted in calls again but emits no second status change.
    if (this.status !== 'stopped') this.setStatus('stopped')
  }
  getStatus = (): DeviceLinkStatus => this.status
  hasServerCapability = (): boolean => true
  async waitUntilOnline(): Promise<void> {
    // Does not wait in spite of its name: it rejects at once unless the status is 'online'.
    if (this.status !== 'online') throw new DeviceLinkError('NOT_CONNECTED', 'not online')
  }
  hasOfflineDirectPath = (deviceId: string): boolean => this.directPaths.has(deviceId)
  onStatusChange = (handler: (status: DeviceLinkStatus) => void) => this.statuses.add(handler)
  onConnectionIssue = (_handler: (issue: ConnectionIssue | null) => void) => () => {}
  onFrame(handler: FrameHandler): () => void {
    this.frames.add(handler)
    // Discards the boolean from delete, as the caller expects a function without a result.
    return () => void this.frames.delete(handler)
  }
  onPresenceChanged = (handler: (payload: PresenceChangedPayload) => void) => this.presences.add(handler)
  onPeerRouteStateChanged = (handler: (state: PeerRouteState) => void) => this.routes.add(handler)
  onPeerTransportReset = (handler: (reset: PeerTransportReset) => void) => this.resets.add(handler)
  onStaleLink = () => () => {}
  onSeparateCrossAccountStatus = () => () => {}
  onScopedStatus = () => () => {}
  registerScopedConnection = () => () => {}
  /**
   * One client serves whichever connection is asked for, and there is none across accounts.
   */
  connectionFor = () => this
  crossAccountConnection = () => null
  hasOnlineConnection = (): boolean => this.status === 'online'
  /**
   * Without a reason the entry reads 'connect undefined'.
   */
  connectAllNow = (reason?: string): void => void this.calls.push(`connect ${reason}`)
  restartConnections = (reason: string): void => void this.calls.push(`restart ${reason}`)
  notifyNetworkChanged = (): void => void this.calls.push('network changed')
  closeLink = (deviceId: string): void => void this.calls.push(`close ${deviceId}`)
  /**
   * Needs both: going offline makes every link unready, but leaves the set of downed links as it
   * was.
   */
  isLinkReady = (deviceId: string): boolean => this.status === 'online' && !this.downLinks.has(deviceId)
  isOutboundExplicitlyClosed = (): boolean => false
  hasPendingRequestsTo = (deviceId: string): boolean => this.pendingTo.has(deviceId)
  noteRemoteControlEnabled(): void {}
  noteRemoteControlDisabled(): void {}
}
