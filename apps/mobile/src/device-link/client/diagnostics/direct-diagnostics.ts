/*
 * Logs direct path events at most once a minute for each pair of peer and reason, as long as the
 * peer stays in the cache. The peer appears only as a shortened hash, which is computed on its
 * first event and then reused.
 */
import { digestOf } from 'tamber-shared/digest'
import type { DirectLinkDiagnostic } from 'tamber-shared/direct-link/types'
import type { Clock } from '@/lib/clock'
import { LruCache } from '@/lib/lru-cache'
import type { DeviceLinkLogger } from '../client-types'

const MAX_PEERS = 256
const INTERVAL_MS = 60_000
const HASH_LABEL = 'zephyn-direct-peer:'

/** Why direct paths come and go, by a hash that tells peers apart and names none. */
export class DirectDiagnostics {
  private readonly log: DeviceLinkLogger
  private readonly clock: Clock
  private readonly peers = new LruCache<string, { hash: string; loggedAt: Map<string, number> }>({
    maxEntries: MAX_PEERS,
  })

  constructor(log: DeviceLinkLogger, clock: Clock) {
    this.log = log
    this.clock = clock
  }

  logDirectDiagnostic(
    peer: string,
    { reason, kind, active, limit, queued, device, share, reserved }: DirectLinkDiagnostic,
  ): void {
    let known = this.peers.peek(peer)
    const now = this.clock.now()
    const last = known?.loggedAt.get(reason)
    // Another reason for the same peer is not held back: after "a" at 0, "a" at 59_999 is dropped
    // while "b" is logged. This returns before the time is stored, so dropped events do not
    // lengthen the wait.
    if (last !== undefined && now - last < INTERVAL_MS) return
    if (!known) {
      const hash = digestOf(HASH_LABEL + peer).slice(0, 16)
      known = { hash, loggedAt: new Map() }
      this.peers.set(peer, known)
    }
    known.loggedAt.set(reason, now)
    this.log.info(
      `direct transport reason=${reason} peerHash=${known.hash} kind=${kind} active=${active} limit=${limit} queued=${queued} device=${device} share=${share} reserved=${reserved}`,
    )
  }

  clear(): void {
    this.peers.clear()
  }
}
