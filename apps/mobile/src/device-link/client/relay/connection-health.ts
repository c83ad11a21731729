import type { Timer } from '@/lib/clock'
import type { ClientParts } from '../client-parts'
import type { ConnectionIssue } from '../client-types'
import { CLOSE_REPLACED, congestionResetOf } from './reconnect-policy'

const UNSTABLE_AFTER = 3
/** After a connection that stood, however shortly, the next attempt follows within four seconds. */
const ATTEMPTS_AFTER_ONLINE = 2

/** What past connections say about the next one: how long to wait for it, and what a person should know. */
export class ConnectionHealth {
  private readonly parts: ClientParts
  reconnectAttempt = 0
  congestionCloseStreak = 0
  handshakeTimeoutStreak = 0
  private shortLivedStreak = 0
  /** Two programs under one name put each other out: only longer and longer pauses end that. */
  private wasReplaced = false
  private stableTimer: Timer | null = null
  private congestionTimer: Timer | null = null
  private current: ConnectionIssue | null = null

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  get issue(): ConnectionIssue | null {
    return this.current
  }

  get isCongested(): boolean {
    return this.congestionCloseStreak > 0
  }

  /** Another record of the same kind is no news. */
  setIssue(issue: ConnectionIssue | null): void {
    const isNews = issue?.kind !== this.current?.kind
    this.current = issue
    if (isNews) this.parts.events.issue.emit(issue)
  }

  /** Only a connection that lasts earns back all that the short ones cost. */
  noteOnline(): void {
    const { clock, timing } = this.parts
    this.clearTimers()
    if (!this.wasReplaced) this.reconnectAttempt = Math.min(this.reconnectAttempt, ATTEMPTS_AFTER_ONLINE)
    this.stableTimer = clock.setTimeout(() => {
      if (!this.parts.connection.isOnline) return
      this.reconnectAttempt = 0
      this.wasReplaced = false
      this.shortLivedStreak = 0
      if (this.current?.kind === 'unstable') this.setIssue(null)
    }, timing.reconnectStableResetMs)
    if (!this.isCongested) return
    this.congestionTimer = clock.setTimeout(() => {
      if (this.parts.connection.isOnline) this.congestionCloseStreak = 0
    }, congestionResetOf(timing))
  }

  noteDisconnect(onlineForMs: number | null, code: number | undefined, reason: string): void {
    if (code === CLOSE_REPLACED) this.wasReplaced = true
    if (onlineForMs === null) return
    if (onlineForMs >= this.parts.timing.reconnectStableResetMs) {
      this.shortLivedStreak = 0
      return
    }
    const streak = ++this.shortLivedStreak
    if (streak < UNSTABLE_AFTER) return
    this.parts.log.warn(
      `device-link keeps dropping after handshake (${streak} in a row, lastOnlineForMs=${onlineForMs}, code=${code ?? 'n/a'})`,
    )
    this.setIssue({
      kind: 'unstable',
      closeCode: code,
      detail: `${streak} short-lived connections; last ${onlineForMs}ms${reason ? ` (${reason})` : ''}`,
      at: this.parts.clock.now(),
    })
  }

  /** The owner ended the connection: nothing of its past counts for the next one. */
  reset(): void {
    this.handshakeTimeoutStreak = 0
    this.shortLivedStreak = 0
    this.setIssue(null)
  }

  clearTimers(): void {
    const { clock } = this.parts
    clock.clearTimeout(this.stableTimer)
    clock.clearTimeout(this.congestionTimer)
    this.stableTimer = null
    this.congestionTimer = null
  }
}
