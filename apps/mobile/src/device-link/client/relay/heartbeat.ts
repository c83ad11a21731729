/*
 * Pings the relay at a fixed interval and drops the connection when nothing has come in for too
 * long. Any valid frame reported through noteInbound ends the silence; a pong by itself only
 * yields the round-trip time. The network probe shares sendPing and lastInboundAt.
 */
import { PROTOCOL_VERSION } from 'tamber-shared/protocol'
import { every } from '@/lib/clock'
import type { ClientParts } from '../client-parts'

/** Notices a relay that went silent while the socket still looks open. */
export class Heartbeat {
  private readonly parts: ClientParts
  private stopTicking: (() => void) | null = null
  private misses = 0
  private lastPingSentAt: number | null = null
  /** Monotonic time of the last valid frame of any kind, and of the last one from another device. */
  lastInboundAt = 0
  lastPeerInboundAt = 0
  lastRelayRttMs: number | null = null

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  startHeartbeat(): void {
    this.stop()
    const { clock, timing } = this.parts
    // Silence is counted from here, so time that passed before this start cannot condemn the new
    // connection.
    this.lastInboundAt = clock.monotonic()
    this.stopTicking = every(timing.pingIntervalMs, () => this.tick(), clock)
  }

  stop(): void {
    this.stopTicking?.()
    this.stopTicking = null
    this.misses = 0
    this.lastPingSentAt = null
    this.lastRelayRttMs = null
  }

  noteInbound(isFromPeer: boolean): void {
    this.lastInboundAt = this.parts.clock.monotonic()
    if (isFromPeer) this.lastPeerInboundAt = this.lastInboundAt
  }

  notePong(): void {
    // Only the first pong after a ping is timed, and it is measured from the latest ping sent.
    if (this.lastPingSentAt === null) return
    this.lastRelayRttMs = this.parts.clock.monotonic() - this.lastPingSentAt
    this.lastPingSentAt = null
  }

  sendPing(): void {
    this.parts.relay.sendEnvelope({ v: PROTOCOL_VERSION, kind: 'ping' })
    this.lastPingSentAt = this.parts.clock.monotonic()
  }

  private tick(): void {
    const { clock, connection, log, timing } = this.parts
    if (!connection.isOnline) return
    const idleMs = clock.monotonic() - this.lastInboundAt
    if (idleMs <= timing.pingIntervalMs) this.misses = 0
    this.misses++
    // With an interval of 10 s, a limit of 2 and the last frame at 0 s, the ticks at 10, 20 and 30
    // s bring misses to 1, 2 and 3, and the third drops the connection. The idle time is tested
    // too, because delayed ticks that run close together raise the count without real silence.
    if (this.misses > timing.pongMissLimit && idleMs >= timing.pingIntervalMs * (timing.pongMissLimit + 1)) {
      log.warn(`heartbeat lost, forcing reconnect (misses=${this.misses}, idleForMs=${Math.round(idleMs)})`)
      connection.dropRelayConnection('heartbeat lost')
      return
    }
    try {
      this.sendPing()
    } catch {
      // The silence decides, not one ping.
    }
  }
}
