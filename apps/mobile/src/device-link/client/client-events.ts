/*
 * Passes the events of one connection on to their listeners and keeps a failing listener from
 * stopping the rest. Plain notifications are wrapped when a handler is added, so whoever emits
 * them needs no care. Frames and stale links have their own loops, because there the handlers'
 * results decide what the caller is told. Failures in either way end up in the same log.
 */
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { Listeners } from '@/lib/listeners'
import type {
  ConnectionIssue,
  DeviceLinkLogger,
  DeviceLinkStatus,
  FrameHandler,
  PeerPathChange,
  PeerRouteState,
  PeerStreamAccepted,
  PeerTransportReset,
  PresenceHandler,
  StaleLinkHandler,
} from './client-types'

/**
 * Puts the catch around each handler as it is added, so the inherited way of calling them stays as
 * it is.
 */
class LoggedListeners<Args extends unknown[]> extends Listeners<Args> {
  private readonly log: DeviceLinkLogger
  private readonly failure: string

  constructor(log: DeviceLinkLogger, failure: string) {
    super()
    this.log = log
    this.failure = failure
  }

  /**
   * Each call makes a new wrapper, so the function to remove a handler has to be the returned one;
   * the base class never sees the handler itself.
   */
  override add(handler: (...args: Args) => void): () => void {
    return super.add((...args) => {
      try {
        handler(...args)
      } catch (error) {
        this.log.error(this.failure, error)
      }
    })
  }
}

/** Who wants to hear what. A handler that fails is logged and never keeps the others from their turn. */
export class ClientEvents {
  private readonly log: DeviceLinkLogger
  readonly status: Listeners<[DeviceLinkStatus]>
  readonly issue: Listeners<[ConnectionIssue | null]>
  readonly presence: Listeners<Parameters<PresenceHandler>>
  readonly streamAccepted: Listeners<[PeerStreamAccepted]>
  readonly routeState: Listeners<[PeerRouteState]>
  readonly transportReset: Listeners<[PeerTransportReset]>
  readonly path: Listeners<[PeerPathChange]>
  /**
   * These two are plain Listeners without the logging wrapper, which would swallow the results and
   * failures that the emit methods below evaluate.
   */
  private readonly frame = new Listeners<Parameters<FrameHandler>, ReturnType<FrameHandler>>()
  private readonly staleLink = new Listeners<Parameters<StaleLinkHandler>, unknown>()

  constructor(log: DeviceLinkLogger) {
    this.log = log
    this.status = new LoggedListeners(log, 'status handler threw')
    this.issue = new LoggedListeners(log, 'connection issue handler threw')
    this.presence = new LoggedListeners(log, 'presence handler threw')
    this.streamAccepted = new LoggedListeners(log, 'peer stream handler threw')
    this.routeState = new LoggedListeners(log, 'device-link peer route state handler failed')
    this.transportReset = new LoggedListeners(log, 'device-link peer transport reset handler failed')
    this.path = new LoggedListeners(log, 'peer path handler threw')
  }

  onFrame(handler: FrameHandler): () => void {
    return this.frame.add(handler)
  }

  onStaleLink(handler: StaleLinkHandler): () => void {
    return this.staleLink.add(handler)
  }

  get hasStaleLinkHandlers(): boolean {
    return this.staleLink.size > 0
  }

  /** Whether any handler did something about the peer's missing link. */
  emitStaleLink(peer: string): boolean {
    let acted = false
    for (const handle of this.staleLink.calls()) {
      try {
        // Only an explicit false means that nothing was done. A handler that returns nothing
        // counts as having acted; one that throws leaves the answer as it was.
        if (handle(peer) !== false) acted = true
      } catch (error) {
        this.log.error('reliable-frame-before-link handler threw', error)
      }
    }
    return acted
  }

  /** One handler after the other, each after the promise of the one before. The answer is whether none failed. */
  emitFrame(envelope: DeviceLinkEnvelope): boolean | Promise<boolean> {
    // Runs without a promise for as long as the handlers return none, so with synchronous handlers
    // alone the caller gets a plain boolean at once.
    const handlers = this.frame.calls()
    let delivered = true
    for (let at = 0; at < handlers.length; at++) {
      try {
        const waiting = handlers[at]?.(envelope)
        // Hands over at the first promise. With three handlers of which the second is
        // asynchronous, the rest is slice(2): the third runs only after the second has settled.
        if (waiting) return this.emitRest(envelope, handlers.slice(at + 1), waiting, delivered)
      } catch (error) {
        this.log.error('frame handler threw', error)
        // A failure is remembered and the loop goes on; the remaining handlers still get the
        // frame, and the answer is false.
        delivered = false
      }
    }
    return delivered
  }

  /**
   * Carries the earlier result along, so a failure before the first promise still makes the final
   * answer false.
   */
  private async emitRest(
    envelope: DeviceLinkEnvelope,
    rest: FrameHandler[],
    first: Promise<void>,
    deliveredSoFar: boolean,
  ): Promise<boolean> {
    let delivered = deliveredSoFar
    // Calling the handler inside the try catches both what it throws at once and what its promise
    // rejects with.
    const settle = async (run: () => void | Promise<void>) => {
      try {
        await run()
      } catch (error) {
        this.log.error('frame handler threw', error)
        delivered = false
      }
    }
    // This handler is already running, so it is only awaited and not called a second time.
    await settle(() => first)
    for (const handle of rest) await settle(() => handle(envelope))
    return delivered
  }
}
