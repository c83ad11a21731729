/*
 * Keeps at most one presence record and sends it when the connection is online. A later set
 * replaces a record still waiting, so older ones are skipped and not queued. Both set and the
 * retry timer go through flushPendingPresence.
 */
import type { PresenceRecord } from 'tamber-shared/envelope'
import { PROTOCOL_VERSION } from 'tamber-shared/protocol'
import type { Timer } from '@/lib/clock'
import { errorCode } from '@/lib/coded-error'
import type { ClientParts } from '../client-parts'

/** Tells the relay what this device says of itself; only the latest word counts. */
export class PresenceUpdates {
  private readonly parts: ClientParts
  private pending: PresenceRecord | null = null
  private retryTimer: Timer | null = null

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  set(presence: PresenceRecord): void {
    this.pending = presence
    this.flushPendingPresence()
  }

  flushPendingPresence(): void {
    const presence = this.pending
    if (!presence || !this.parts.connection.isOnline) return
    try {
      this.parts.relay.sendEnvelope({ v: PROTOCOL_VERSION, kind: 'presence-set', payload: presence })
      // Only the record that was just sent is cleared; a newer one set in the meantime would stay
      // pending.
      if (this.pending === presence) this.pending = null
    } catch (error) {
      const code = errorCode(error)
      // Backpressure keeps the record for another try, a lost connection discards it, and any
      // other error goes to the caller.
      if (code === 'BACKPRESSURE') this.schedulePresenceRetry()
      else if (code === 'NOT_CONNECTED') this.pending = null
      else throw error
    }
  }

  /** The connection that it was meant for is over; the next `hello` says it anew. */
  drop(): void {
    // A retry timer may still be running; it will find nothing pending and send nothing.
    this.pending = null
  }

  clearTimer(): void {
    this.parts.clock.clearTimeout(this.retryTimer)
    this.retryTimer = null
  }

  private schedulePresenceRetry(): void {
    // One timer is enough, since it sends whatever record is pending when it fires.
    if (this.retryTimer || !this.pending) return
    this.retryTimer = this.parts.clock.setTimeout(() => {
      this.retryTimer = null
      this.flushPendingPresence()
    }, this.parts.timing.presenceRetryIntervalMs)
  }
}
