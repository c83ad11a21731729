/*
 * Turns what the transport code learns about a peer into events, and stamps route and reset events
 * with the connection's current epoch. The two maps it keeps exist only to hold back repeats: one
 * by epoch and link generation, the other by time. Both last until `clear`.
 */
import type { ClientParts } from '../client-parts'

const STALE_LINK_INTERVAL_MS = 30_000

/** Tells the owner what happened to a peer's route, without saying the same thing twice. */
export class PeerNotices {
  private readonly parts: ClientParts
  private readonly offline = new Map<string, { connectionEpoch: number; linkGeneration: number }>()
  private readonly staleLinkAt = new Map<string, number>()

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  routeOnline(deviceId: string, linkGeneration: number): void {
    const connectionEpoch = this.parts.connection.epoch
    this.parts.events.routeState.emit({ deviceId, state: 'online', connectionEpoch, linkGeneration })
  }

  notifyPeerRouteOffline(deviceId: string, linkGeneration: number): void {
    const connectionEpoch = this.parts.connection.epoch
    const last = this.offline.get(deviceId)
    // Going online leaves this memory alone, so a further offline notice needs a new epoch or a
    // new link generation.
    if (last?.connectionEpoch === connectionEpoch && last.linkGeneration === linkGeneration) return
    this.offline.set(deviceId, { connectionEpoch, linkGeneration })
    this.parts.events.routeState.emit({ deviceId, state: 'offline', connectionEpoch, linkGeneration })
  }

  notifyPeerTransportReset(deviceId: string, seq: number, linkGeneration: number): void {
    const connectionEpoch = this.parts.connection.epoch
    this.parts.events.transportReset.emit({ deviceId, reason: 'ack-timeout', connectionEpoch, linkGeneration, seq })
  }

  /** The peer believes in a link that the phone does not have: somebody should open one. */
  notifyReliableFrameBeforeLink(peer: string): void {
    const { clock, events } = this.parts
    const now = clock.monotonic()
    const last = this.staleLinkAt.get(peer)
    // A notice sent at 10_000 keeps the peer quiet up to 39_999; at 40_000 the next one passes.
    if (!events.hasStaleLinkHandlers || (last !== undefined && now - last < STALE_LINK_INTERVAL_MS)) return
    // Stamped only when the emit reports success, so a notice that nobody took does not start the
    // interval.
    if (events.emitStaleLink(peer)) this.staleLinkAt.set(peer, now)
  }

  clear(): void {
    this.offline.clear()
    this.staleLinkAt.clear()
  }
}
