/*
 * Shares a limited number of connection slots between two kinds of peer and queues those who find
 * none. acquire takes a slot or throws; whoever is refused can call wait and gets one callback, in
 * which it has to call acquire itself. Freeing a slot, joining the queue and leaving it each ask
 * for a deferred pass, which takes the two kinds in turn where both can be served.
 */
import type { DirectPeerKind } from './types.ts'

export const DIRECT_LINK_MAX_PEERS = 16
export const DIRECT_LINK_DESKTOP_MAX_PEERS = 64
export const DIRECT_LINK_DESKTOP_RESERVED_PEERS = 8
export const DIRECT_LINK_IDLE_MS = 300_000
const MAX_WAITING = 256

/** No slot is free now: whoever gets this may wait for one. */
export class DirectCapacityError extends Error {
  readonly code: string
  constructor(code = 'DIRECT_CAPACITY_FULL') {
    super(code)
    this.name = 'DirectCapacityError'
    this.code = code
  }
}

export interface DirectCapacitySnapshot {
  active: number
  limit: number
  reserved: number
  queued: number
  device: number
  share: number
}
type Waiter = () => void

/** A fixed number of connections for two kinds of peer, of which neither can take all. */
export class DirectCapacityPool {
  readonly limit: number
  readonly reserved: number
  private readonly active = new Map<string, DirectPeerKind>()
  private readonly waiting = new Map<Waiter, DirectPeerKind>()
  /** Served first when both kinds wait. */
  private next: DirectPeerKind = 'device'
  private scheduled = false
  private serving: Waiter | null = null

  constructor(limit = DIRECT_LINK_MAX_PEERS, reserved = 0) {
    const areWhole = Number.isSafeInteger(limit) && Number.isSafeInteger(reserved)
    // Twice the reserve has to fit in the limit: 64 with 8 passes, 16 with 9 throws.
    if (!areWhole || limit < 1 || limit > DIRECT_LINK_DESKTOP_MAX_PEERS || reserved < 0 || 2 * reserved > limit)
      throw new Error('DIRECT_CAPACITY_INVALID')
    this.limit = limit
    this.reserved = reserved
  }

  snapshot(): DirectCapacitySnapshot {
    const { limit, reserved } = this
    const device = this.count('device')
    const active = this.active.size
    return { active, limit, reserved, queued: this.waiting.size, device, share: active - device }
  }

  available(kind: DirectPeerKind): boolean {
    // Each kind stops at limit minus reserved: with 64 and 8, a 57th device is refused even when
    // no share is connected.
    return this.active.size < this.limit && this.count(kind) < this.limit - this.reserved
  }

  /** Whether the end of one connection of this kind would let somebody in who waits. */
  needsSlotFrom(kind: DirectPeerKind): boolean {
    // With 64 and 8, full with 56 devices and 8 shares, a waiting device gains by the end of a
    // device (55 < 56) but not by that of a share (56 < 56 fails).
    return [...this.waiting.values()].some(
      (waiter) =>
        !this.available(waiter) &&
        this.active.size - 1 < this.limit &&
        this.count(waiter) - (waiter === kind ? 1 : 0) < this.limit - this.reserved,
    )
  }

  /** Takes a slot; the function that it gives frees it again. Nobody new passes a waiter who could be served. */
  acquire(id: string, kind: DirectPeerKind): () => void {
    if (this.active.has(id)) throw new Error('DIRECT_CONNECTION_EXISTS')
    // Not tested during a callback from serve, since the one being served would otherwise be
    // refused because of others still queued.
    const isOvertaking = !this.serving && [...this.waiting.values()].some((waiter) => this.available(waiter))
    if (!this.available(kind) || isOvertaking) throw new DirectCapacityError()
    this.active.set(id, kind)
    let isHeld = true
    return () => {
      // A second call does nothing: by then the id may belong to a newer connection.
      if (!isHeld) return
      isHeld = false
      this.active.delete(id)
      this.wake()
    }
  }

  wait(kind: DirectPeerKind, callback: () => void): () => void {
    if (this.waiting.size >= MAX_WAITING) throw new DirectCapacityError('DIRECT_QUEUE_FULL')
    const waiter = () => callback()
    this.waiting.set(waiter, kind)
    this.wake()
    return () => {
      if (this.waiting.delete(waiter)) this.wake()
    }
  }

  /** Serves the queue after the present event. */
  wake(): void {
    if (this.scheduled) return
    this.scheduled = true
    queueMicrotask(() => {
      // Reset before serving, so that a wake from inside a callback gets a pass of its own.
      this.scheduled = false
      this.serve()
    })
  }

  private serve(): void {
    // A fixed list: a callback that waits again joins the next pass, not this one, so the loop
    // ends.
    const candidates = [...this.waiting]
    for (;;) {
      const isServable = ([, kind]: [Waiter, DirectPeerKind]) => this.available(kind)
      const preferred = candidates.findIndex((entry) => entry[1] === this.next && isServable(entry))
      const at = preferred >= 0 ? preferred : candidates.findIndex(isServable)
      const [picked] = at >= 0 ? candidates.splice(at, 1) : []
      if (!picked) return
      const [waiter, kind] = picked
      // An earlier callback of this pass may have cancelled this wait.
      if (!this.waiting.delete(waiter)) continue
      this.next = kind === 'device' ? 'share' : 'device'
      this.serving = waiter
      try {
        waiter()
      } finally {
        this.serving = null
      }
    }
  }

  private count(kind: DirectPeerKind): number {
    let count = 0
    for (const active of this.active.values()) if (active === kind) count++
    return count
  }
}
