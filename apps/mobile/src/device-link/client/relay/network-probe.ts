/*
 * Turns hints about a changed network into at most one check at a time. After a settling wait it
 * pings over the existing socket; any valid frame confirms the connection, and silence until the
 * timer ends restarts it. When the client is offline with a reconnect scheduled, it connects at
 * once instead. One timer stands for the wait and the other for the running probe.
 */
import type { Timer } from '@/lib/clock'
import type { ClientParts } from '../client-parts'
import type { NetworkChangeOptions } from '../client-types'

const SETTLE_MS = 500
const MIN_WAIT_MS = 15_000
const QUIET_AFTER_CONFIRMATION_MS = 3_000

/** After a change of network, asks the relay once whether the old socket still carries anything. */
export class NetworkProbe {
  private readonly parts: ClientParts
  private changeTimer: Timer | null = null
  private probeTimer: Timer | null = null
  private hintedAt = 0
  private startedAt = 0
  private nextAllowedAt = 0

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  get isPending(): boolean {
    return this.changeTimer !== null || this.probeTimer !== null
  }

  notifyChanged({ urgent = false }: NetworkChangeOptions = {}): void {
    const { clock, connection } = this.parts
    if (connection.isStopped || this.probeTimer) return
    // The hint time moves on even if a wait is already running, so the check asks for a frame
    // newer than the latest hint. The wait itself is not extended, and a burst of hints cannot put
    // the check off.
    this.hintedAt = clock.monotonic()
    if (this.changeTimer && !urgent) return
    clock.clearTimeout(this.changeTimer)
    // After a confirmation at 10,000 the next check is allowed from 13,000: a hint at 11,000 waits
    // 2,000 ms, one at 14,000 only the 500 ms for settling.
    const wait = urgent ? 0 : Math.max(SETTLE_MS, this.nextAllowedAt - this.hintedAt)
    this.changeTimer = clock.setTimeout(() => {
      this.changeTimer = null
      this.check()
    }, wait)
  }

  /** Any valid frame proves the path. */
  noteInbound(): void {
    if (!this.probeTimer) return
    const now = this.parts.clock.monotonic()
    this.parts.clock.clearTimeout(this.probeTimer)
    this.probeTimer = null
    this.nextAllowedAt = now + QUIET_AFTER_CONFIRMATION_MS
    this.parts.log.debug(`network probe confirmed relay activity (elapsedMs=${Math.round(now - this.startedAt)})`)
  }

  cancel(): void {
    this.parts.clock.clearTimeout(this.changeTimer)
    this.parts.clock.clearTimeout(this.probeTimer)
    this.changeTimer = null
    this.probeTimer = null
  }

  private check(): void {
    const { clock, connection, heartbeat, log, timing } = this.parts
    if (connection.isStopped) return
    if (!connection.isOnline) {
      if (connection.isReconnectScheduled) connection.connectNow('network-change')
      return
    }
    // Something has arrived since the last hint, so the socket has already proved itself and no
    // ping is needed.
    if (heartbeat.lastInboundAt > this.hintedAt) return
    const { epoch, socket } = connection
    this.startedAt = clock.monotonic()
    this.probeTimer = clock.setTimeout(
      () => {
        this.probeTimer = null
        // The verdict is only about the socket that was probed, not about one that has replaced it
        // meanwhile.
        if (connection.isStopped || connection.epoch !== epoch || connection.socket !== socket) return
        log.info(`network probe timed out (elapsedMs=${Math.round(clock.monotonic() - this.startedAt)})`)
        connection.restart('network-probe-timeout')
      },
      Math.max(MIN_WAIT_MS, timing.handshakeTimeoutMs),
    )
    try {
      heartbeat.sendPing()
    } catch {
      // The timer is already running, so a failed send still ends in either an inbound frame or a
      // restart.
      log.debug('network probe send deferred; waiting for inbound activity')
    }
  }
}
