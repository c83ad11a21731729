/*
 * Keeps one socket to the relay alive and tells the rest of the client whether it is online. An
 * attempt fetches a token, opens a socket, says hello and counts as online once the relay's
 * acknowledgement arrives. A lost socket goes through handleDisconnect, which schedules the next
 * attempt unless the client is stopped or its device was removed. Token and socket arrive
 * asynchronously, so each attempt takes a new epoch number, and callbacks of an older one leave
 * the state alone. Failure counts and the current issue live in the shared health part and so
 * outlast a single attempt.
 */
import type { HelloAckPayload } from 'tamber-shared/envelope'
import { PROTOCOL_VERSION } from 'tamber-shared/protocol'
import { withDeadline } from '@/lib/abort'
import type { Timer } from '@/lib/clock'
import type { ClientParts } from '../client-parts'
import type { ConnectNowOptions, DeviceLinkSocket, DeviceLinkStatus } from '../client-types'
import { DeviceLinkError } from '../device-link-error'
import {
  CLOSE_CONGESTED,
  CLOSE_DEVICE_REMOVED,
  CLOSE_REPLACED,
  classifyConnectionIssue,
  computeReconnectDelayMs,
} from './reconnect-policy'

const CLOSE_NORMAL = 1000
const CLOSE_GIVEN_UP = 1006
/** A slow network gets more time for the handshake after each one that failed, up to this factor. */
const MAX_HANDSHAKE_FACTOR = 4
/**
 * After one of these verdicts direct paths to peers are not kept over the disconnect; after any
 * other loss they may be.
 */
const PATH_ENDING_ISSUES = ['auth-failed', 'device-removed', 'replaced', 'version-mismatch']

/** The life of the one socket to the relay: every attempt has its epoch, and what outlives its epoch changes nothing. */
export class RelayConnection {
  private readonly parts: ClientParts
  status: DeviceLinkStatus = 'stopped'
  isStopped = true
  /**
   * Raised by every attempt, by dropping the socket and by stopping, each time before the old
   * socket is closed, so that its close event finds itself outdated.
   */
  epoch = 0
  socket: DeviceLinkSocket | null = null
  selfDeviceId: string | null = null
  /**
   * Replaced by each acknowledgement but not emptied on a disconnect, so between connections it
   * still describes the relay that answered last.
   */
  private serverCapabilities = new Set<string>()
  private onlineSinceAt: number | null = null
  private attemptDeadlineWallAt = 0
  private lastSocketError: string | null = null
  private reconnectTimer: Timer | null = null
  private handshakeTimer: Timer | null = null

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  get isOnline(): boolean {
    return this.status === 'online'
  }
  get isReconnectScheduled(): boolean {
    return this.reconnectTimer !== null
  }
  hasServerCapability(name: string): boolean {
    return this.serverCapabilities.has(name)
  }

  /** The owner's explicit wish: it also ends the state in which a removed device stays quiet. */
  start(): void {
    if (!this.isStopped) return
    // Must come before connectNow, which refuses to run while the device-removed issue stands.
    this.parts.health.setIssue(null)
    this.connectNow('start')
  }

  connectNow(reason = 'connect-now', options: ConnectNowOptions = {}): void {
    const { clock, health, log } = this.parts
    if (health.issue?.kind === 'device-removed' || this.isOnline) return
    // Status is also 'connecting' during a backoff wait, hence the timer test. An attempt past its
    // deadline is replaced even if its timeout has not run yet.
    if (
      options.keepInFlightAttempt &&
      this.status === 'connecting' &&
      !this.reconnectTimer &&
      clock.now() < this.attemptDeadlineWallAt
    ) {
      log.debug(`connectNow(${reason}) kept in-flight connect attempt`)
      return
    }
    // Starting from stopped forgets the congestion streak; otherwise a pending cool-down holds
    // unless the caller overrides it.
    if (this.isStopped) health.congestionCloseStreak = 0
    else if (health.isCongested && this.reconnectTimer && !options.overrideCongestionCooldown) {
      log.debug(`connectNow(${reason}) parked: congestion cool-down active (streak=${health.congestionCloseStreak})`)
      return
    }
    this.isStopped = false
    // Only the plain backoff starts over; a congestion streak whose cool-down was overridden still
    // counts towards the next wait.
    health.reconnectAttempt = 0
    void this.connect(reason)
  }

  /** A new attempt at once; a live socket is given up for it. */
  restart(reason: string): void {
    // Unlike connectNow it leaves the attempt count alone, and connect does nothing when the
    // client is stopped.
    void this.connect(reason)
  }

  /** Gives up a socket that no longer carries anything, as if it had closed. */
  dropRelayConnection(reason: string): void {
    const { socket } = this
    this.socket = null
    // The new epoch silences the socket's own close event, so handleDisconnect runs once, by the
    // call below.
    this.epoch++
    giveUp(socket)
    this.handleDisconnect(CLOSE_GIVEN_UP, reason)
  }

  waitUntilOnline(timeoutMs: number): Promise<void> {
    if (this.isOnline) return Promise.resolve()
    if (this.isStopped) return Promise.reject(new DeviceLinkError('NOT_CONNECTED', 'client stopped'))
    return new Promise((resolve, reject) => {
      const { clock, events } = this.parts
      const finish = (settle: () => void) => {
        unsubscribe()
        clock.clearTimeout(timer)
        settle()
      }
      const fail = (message: string) => finish(() => reject(new DeviceLinkError('NOT_CONNECTED', message)))
      const unsubscribe = events.status.add((status) => {
        if (status === 'online') finish(resolve)
        else if (status === 'stopped') fail('client stopped')
      })
      const timer = clock.setTimeout(() => fail(`not online within ${timeoutMs}ms`), timeoutMs)
      // Comes last because finish reads the timer and the subscription, which have to exist before
      // a status can change. During a congestion cool-down the call is parked, and the promise may
      // run into its timeout.
      if (this.reconnectTimer) this.connectNow('wait-until-online')
    })
  }

  stopConnection(): void {
    const { bodies, direct, directDiagnostics, health, inboundChannels } = this.parts
    const { legacy, links, log, peers, presence, requests, transfers } = this.parts
    bodies.clear()
    transfers.clear()
    inboundChannels.clear()
    if (this.isStopped) return
    // Set before the requests are failed, so that a scheduleReconnect or restart called from now
    // on does nothing.
    this.isStopped = true
    const duration = this.describeOnlineTime()
    directDiagnostics.clear()
    this.clearTimers()
    requests.failAll(new DeviceLinkError('NOT_CONNECTED', 'client stopped'))
    direct.stop()
    peers.clearPeerTransport()
    this.parts.writer.resetBudgets()
    links.forgetOffers()
    legacy.reset()
    presence.drop()
    const { socket } = this
    this.socket = null
    this.epoch++
    closeOrTerminate(socket, 'client stopped')
    log.info(`device-link stopped by host (onlineForMs=${duration})`)
    this.onlineSinceAt = null
    health.reset()
    this.parts.stalls.flush()
    this.setStatus('stopped')
  }

  /** The relay has accepted this device. */
  handleHelloAck(ack: HelloAckPayload): void {
    // A second acknowledgement, or one that comes after the socket was given up, is ignored.
    if (this.isStopped || !this.socket || this.isOnline) return
    const { clock, health, heartbeat, log, presence } = this.parts
    if (ack.serverProtocolVersion !== PROTOCOL_VERSION)
      log.warn(`relay speaks protocol version ${ack.serverProtocolVersion}, this client ${PROTOCOL_VERSION}`)
    clock.clearTimeout(this.handshakeTimer)
    this.handshakeTimer = null
    this.onlineSinceAt = clock.now()
    this.selfDeviceId = ack.deviceId
    this.serverCapabilities = new Set(Array.isArray(ack.capabilities) ? ack.capabilities : [])
    health.handshakeTimeoutStreak = 0
    // Whatever kept this device out is over; "unstable" is earned back by lasting.
    if (health.issue && health.issue.kind !== 'unstable') health.setIssue(null)
    heartbeat.startHeartbeat()
    health.noteOnline()
    this.setStatus('online')
    presence.flushPendingPresence()
  }

  private async connect(reason: string): Promise<void> {
    const { clock, legacy, log, options, probe, requests, timing } = this.parts
    if (this.isStopped) return
    probe.cancel()
    this.clearReconnectTimer()
    legacy.reset()
    // Allows for both phases, by default 15 s for the token and at first 15 s for the handshake;
    // armHandshakeTimeout sets it anew once there is a socket.
    this.attemptDeadlineWallAt = clock.now() + timing.getTokenTimeoutMs + this.handshakeTimeoutMs
    this.setStatus('connecting')
    const epoch = ++this.epoch
    // Asked after each await: if attempt 5 still waits for its token when attempt 6 begins, 5
    // returns without scheduling anything.
    const isStale = () => this.isStopped || this.epoch !== epoch
    this.lastSocketError = null
    log.debug(`connecting (reason=${reason})`)
    this.discardLiveSocket(reason, requests.size)

    let token: string | null | undefined
    try {
      const timedOut = () => new Error('getToken timed out')
      // Calling getToken inside then() turns a synchronous throw into a rejection. Failure and
      // deadline both leave the token undefined, which leads to the same backoff as a null token.
      token = await withDeadline(
        Promise.resolve().then(() => options.getToken()),
        timing.getTokenTimeoutMs,
        clock,
        timedOut,
      )
    } catch (error) {
      if (!isStale()) log.warn('getToken failed', error)
    }
    if (isStale()) return
    if (!token) {
      this.scheduleReconnect()
      return
    }
    let socket: DeviceLinkSocket
    try {
      const scheme = options.authorizationScheme ?? 'Bearer'
      const authorization = `${typeof scheme === 'function' ? scheme() : scheme} ${token}`
      socket = await options.createWebSocket(options.getWsUrl(), { authorization })
    } catch (error) {
      if (isStale()) log.debug('stale createWebSocket rejection ignored')
      else {
        log.warn('createWebSocket failed', error)
        this.scheduleReconnect()
      }
      return
    }
    if (isStale()) {
      // This socket will not be kept, and an event emitter of Node's kind throws on an 'error'
      // without a listener, so one is attached before closing.
      socket.on('error', () => {})
      try {
        socket.close()
      } catch {
        log.debug('closing orphan websocket failed')
      }
      return
    }
    this.socket = socket
    this.parts.writer.resetLocalPressure()
    // Armed already here, so that a socket that never opens is given up too; 'open' arms it again
    // to give the hello its full time.
    this.armHandshakeTimeout(epoch)
    this.listen(socket, epoch)
  }

  private listen(socket: DeviceLinkSocket, epoch: number): void {
    const { log, options, pipeline, relay } = this.parts
    const isCurrent = () => this.epoch === epoch
    socket.on('open', () => {
      if (!isCurrent()) return
      // Only an explicit false forbids. The epoch stays current, so the resulting close event is
      // handled as an ordinary loss with backoff.
      if (options.transportAllowed?.() === false) {
        socket.close(CLOSE_NORMAL, 'transport disabled by host policy')
        return
      }
      this.armHandshakeTimeout(epoch)
      try {
        relay.sendEnvelope({ v: PROTOCOL_VERSION, kind: 'hello', payload: options.getHello?.() ?? {} })
      } catch (error) {
        log.warn('hello failed', error)
      }
    })
    socket.on('message', (data) => {
      if (!isCurrent()) return
      try {
        pipeline.handleMessage(typeof data === 'string' ? data : String(data))
      } catch (error) {
        log.error('device-link inbound frame failed', error)
      }
    })
    socket.on('close', (code, reason) => {
      if (isCurrent()) this.handleDisconnect(code, reasonText(reason))
    })
    socket.on('error', (error) => {
      if (!isCurrent()) return
      // Kept for the close event, whose code and reason may not say that the relay answered 401.
      this.lastSocketError = error?.message ?? null
      log.warn('relay connection error', this.lastSocketError)
    })
  }

  private handleDisconnect(code: number | undefined, reason: string): void {
    const { clock, health, log, requests } = this.parts
    // Null marks a connection that never got online, which is not the same as 0; a clock set back
    // cannot make the time negative.
    const onlineForMs = this.onlineSinceAt === null ? null : Math.max(0, clock.now() - this.onlineSinceAt)
    log.info(
      `device-link disconnected (code=${code ?? 'n/a'}, reason=${reason || 'n/a'}, onlineForMs=${onlineForMs ?? 'never-online'})`,
    )
    if (!this.isStopped) health.noteDisconnect(onlineForMs, code, reason)
    this.onlineSinceAt = null
    this.clearTimers()
    this.socket = null
    const kind = classifyConnectionIssue(code, reason, this.lastSocketError)
    this.resetLinkState(!kind || !PATH_ENDING_ISSUES.includes(kind))
    requests.failNonReliablePending(new DeviceLinkError('NOT_CONNECTED', 'relay connection lost'))
    if (this.isStopped) return
    if (code === CLOSE_DEVICE_REMOVED) {
      this.stopConnection()
      // Set after stopping, since stopConnection resets health; the issue left here is what makes
      // connectNow return at once.
      health.setIssue({ kind: 'device-removed', closeCode: code, at: clock.now() })
      return
    }
    if (code === CLOSE_REPLACED)
      log.warn(`relay replaced this device connection; keeping reconnect backoff warm${reason ? ` (${reason})` : ''}`)
    if (code === CLOSE_CONGESTED) {
      // Raised before scheduleReconnect reads it, so the first congested close already waits at
      // least 3,500 ms with the default timing.
      const streak = ++health.congestionCloseStreak
      log.warn(
        `relay signalled congestion (close=1013${reason ? `, ${reason}` : ''}); reconnect cool-down engaged (streak=${streak})`,
      )
    }
    const detail = reason || this.lastSocketError || undefined
    if (kind) health.setIssue({ kind, closeCode: code, detail, at: clock.now() })
    this.scheduleReconnect()
  }

  /** What was agreed over the lost connection is void until links are opened again. */
  private resetLinkState(mayKeepDirectPaths: boolean): void {
    const { legacy, links, peers, presence, routes, shares } = this.parts
    presence.drop()
    routes.clear()
    shares.forgetSignals()
    peers.resetForReconnect(mayKeepDirectPaths)
    links.forgetOffers()
    legacy.reset()
  }

  /**
   * Serves the case where this side replaces a live socket: health is not told of a disconnect,
   * and direct paths may stay.
   */
  private discardLiveSocket(reason: string, pending: number): void {
    const { socket } = this
    if (!socket) return
    this.socket = null
    this.parts.log.info(
      `discarding live socket for reconnect (reason=${reason}, pending=${pending}, onlineForMs=${this.describeOnlineTime()})`,
    )
    this.onlineSinceAt = null
    this.clearTimers()
    closeOrTerminate(socket, 'reconnecting')
    this.resetLinkState(true)
    this.parts.requests.failNonReliablePending(new DeviceLinkError('NOT_CONNECTED', `connection restarted (${reason})`))
  }

  private scheduleReconnect(): void {
    if (this.isStopped || this.reconnectTimer) return
    const { clock, health, log, random, timing } = this.parts
    const { congestionCloseStreak, reconnectAttempt: attempt } = health
    const delay = computeReconnectDelayMs({ ...timing, attempt, congestionCloseStreak, random: random() })
    // Counted after the delay was worked out, so the first wait uses attempt 0, the base delay,
    // although the log below says 1.
    health.reconnectAttempt++
    this.reconnectTimer = clock.setTimeout(() => {
      this.reconnectTimer = null
      void this.connect('backoff-reconnect')
    }, delay)
    this.setStatus('connecting')
    log.debug(
      `scheduling device-link reconnect in ${delay}ms (attempt=${health.reconnectAttempt}, congestionStreak=${congestionCloseStreak})`,
    )
  }

  private get handshakeTimeoutMs(): number {
    const { health, timing } = this.parts
    // With the default 15 s, failed handshakes in a row give 15, 30, 60 and again 60 s; an
    // acknowledgement sets the streak back to 0.
    return timing.handshakeTimeoutMs * Math.min(MAX_HANDSHAKE_FACTOR, 2 ** health.handshakeTimeoutStreak)
  }

  private armHandshakeTimeout(epoch: number): void {
    const { clock, health, log } = this.parts
    clock.clearTimeout(this.handshakeTimer)
    const timeoutMs = this.handshakeTimeoutMs
    this.attemptDeadlineWallAt = clock.now() + timeoutMs
    this.handshakeTimer = clock.setTimeout(() => {
      this.handshakeTimer = null
      if (this.isStopped || this.epoch !== epoch || this.isOnline) return
      const streak = ++health.handshakeTimeoutStreak
      log.warn(`handshake not completed within ${timeoutMs}ms, forcing reconnect (streak=${streak})`)
      this.dropRelayConnection('handshake timeout')
    }, timeoutMs)
  }

  private setStatus(status: DeviceLinkStatus): void {
    if (this.status === status) return
    this.status = status
    this.parts.events.status.emit(status)
  }

  private describeOnlineTime(): string {
    if (this.onlineSinceAt === null) return 'never-online'
    return String(Math.max(0, this.parts.clock.now() - this.onlineSinceAt))
  }

  private clearReconnectTimer(): void {
    this.parts.clock.clearTimeout(this.reconnectTimer)
    // Has to be null again: scheduleReconnect returns while a handle is held, so a stale one would
    // stop all further backoff.
    this.reconnectTimer = null
  }

  private clearTimers(): void {
    const { challenges, clock, health, heartbeat, presence, probe } = this.parts
    probe.cancel()
    challenges.clearAll()
    this.clearReconnectTimer()
    health.clearTimers()
    clock.clearTimeout(this.handshakeTimer)
    this.handshakeTimer = null
    heartbeat.stop()
    presence.clearTimer()
  }
}

function closeOrTerminate(socket: DeviceLinkSocket | null, reason: string): void {
  try {
    socket?.close(CLOSE_NORMAL, reason)
  } catch {
    giveUp(socket)
  }
}

function giveUp(socket: DeviceLinkSocket | null): void {
  try {
    if (socket?.terminate) socket.terminate()
    else socket?.close()
  } catch {
    // It is forgotten either way.
  }
}

function reasonText(reason: unknown): string {
  if (typeof reason === 'string') return reason
  if (reason === null || reason === undefined) return ''
  // A Node Buffer becomes its text, a plain object only '[object Object]', which counts as no
  // reason.
  const text = String(reason)
  return text === '[object Object]' ? '' : text
}
