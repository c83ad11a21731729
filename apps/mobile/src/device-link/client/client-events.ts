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

type Handler<Args extends unknown[]> = (...args: Args) => unknown

/** Who wants to hear what. A handler that fails is logged and never keeps the others from their turn. */
export class ClientEvents {
  private readonly log: DeviceLinkLogger
  readonly status = new Listeners<[DeviceLinkStatus]>()
  readonly issue = new Listeners<[ConnectionIssue | null]>()
  readonly presence = new Listeners<Parameters<PresenceHandler>>()
  readonly streamAccepted = new Listeners<[PeerStreamAccepted]>()
  readonly routeState = new Listeners<[PeerRouteState]>()
  readonly transportReset = new Listeners<[PeerTransportReset]>()
  readonly path = new Listeners<[PeerPathChange]>()
  private readonly frameHandlers = new Set<{ call: FrameHandler }>()
  private readonly staleLinkHandlers = new Set<{ call: StaleLinkHandler }>()

  constructor(log: DeviceLinkLogger) {
    this.log = log
  }

  subscribe<Args extends unknown[]>(to: Listeners<Args>, handler: Handler<Args>, failure: string): () => void {
    return to.add((...args) => {
      try {
        handler(...args)
      } catch (error) {
        this.log.error(failure, error)
      }
    })
  }

  onFrame(handler: FrameHandler): () => void {
    return register(this.frameHandlers, handler)
  }

  onStaleLink(handler: StaleLinkHandler): () => void {
    return register(this.staleLinkHandlers, handler)
  }

  get hasStaleLinkHandlers(): boolean {
    return this.staleLinkHandlers.size > 0
  }

  /** Whether any handler did something about the peer's missing link. */
  emitStaleLink(peer: string): boolean {
    let acted = false
    for (const handler of [...this.staleLinkHandlers]) {
      try {
        if (handler.call(peer) !== false) acted = true
      } catch (error) {
        this.log.error('reliable-frame-before-link handler threw', error)
      }
    }
    return acted
  }

  /** One handler after the other, each after the promise of the one before. The answer is whether none failed. */
  emitFrame(envelope: DeviceLinkEnvelope): boolean | Promise<boolean> {
    const handlers = [...this.frameHandlers]
    let delivered = true
    for (let at = 0; at < handlers.length; at++) {
      try {
        const waiting = handlers[at]?.call(envelope)
        if (waiting) return this.emitRest(envelope, handlers.slice(at + 1), waiting, delivered)
      } catch (error) {
        this.log.error('frame handler threw', error)
        delivered = false
      }
    }
    return delivered
  }

  private async emitRest(
    envelope: DeviceLinkEnvelope,
    rest: { call: FrameHandler }[],
    first: Promise<void>,
    deliveredSoFar: boolean,
  ): Promise<boolean> {
    let delivered = deliveredSoFar
    const settle = async (run: () => void | Promise<void>) => {
      try {
        await run()
      } catch (error) {
        this.log.error('frame handler threw', error)
        delivered = false
      }
    }
    await settle(() => first)
    for (const handler of rest) await settle(() => handler.call(envelope))
    return delivered
  }
}

function register<Call>(handlers: Set<{ call: Call }>, call: Call): () => void {
  const entry = { call }
  handlers.add(entry)
  return () => void handlers.delete(entry)
}
