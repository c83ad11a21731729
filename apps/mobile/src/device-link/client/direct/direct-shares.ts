import { createRequestId } from 'tamber-shared/envelope'
import { PROVIDER_SHARE_DIRECT_SIGNAL_CAPABILITY } from 'tamber-shared/protocol'
import { isProviderSharePeer } from '@/labels/computers/scoped-peers'
import type { ClientParts } from '../client-parts'
import { type DeviceDeadline, isAhead, startDeadline } from './device-deadline'
import { PROVIDER_SHARE_DIRECT_LEASE_MS } from './direct-limits'

const MAX_SIGNALS = 16_384
const SIGNAL_MS = 120_000

/** What lets a peer of a provider share use a direct path: a lease, for as long as somebody renews it. */
export class DirectShares {
  private readonly parts: ClientParts
  private readonly leases = new Map<string, DeviceDeadline>()
  /** The phone's own name in each share: the only address under which the peer may write to it. */
  private readonly localAddresses = new Map<string, string>()
  private readonly signals = new Map<string, { dst: string; expiresAt: number }>()

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  noteLocalAddress(peer: string, address: string | undefined): void {
    if (address !== undefined && isProviderSharePeer(peer)) this.localAddresses.set(peer, address)
  }

  /** Counts only under a lease. */
  localAddress(peer: string): string | undefined {
    return this.hasProviderShareDirectLease(peer) ? this.localAddresses.get(peer) : undefined
  }

  hasProviderShareDirectLease(peer: string): boolean {
    const lease = this.leases.get(peer)
    if (isAhead(lease, this.parts.clock)) return true
    if (lease) this.endLease(peer)
    return false
  }

  hasLeaseReadOnly(peer: string): boolean {
    return isAhead(this.leases.get(peer), this.parts.clock)
  }

  issueProviderShareDirectLease(peer: string): void {
    if (!isProviderSharePeer(peer) || !this.localAddresses.has(peer) || !this.parts.direct.isSupported(peer)) return
    this.endLease(peer)
    const { clock, direct } = this.parts
    this.leases.set(
      peer,
      startDeadline(clock, PROVIDER_SHARE_DIRECT_LEASE_MS, () => {
        this.endLease(peer)
        direct.detachDirectPath(peer, 'not-eligible')
      }),
    )
  }

  endLease(peer: string): void {
    this.parts.clock.clearTimeout(this.leases.get(peer)?.timer)
    this.leases.delete(peer)
  }

  forget(peer: string): void {
    this.endLease(peer)
    this.localAddresses.delete(peer)
  }

  /** The id under which a signal to the peer may go out; null when it may not. Undefined: it needs none. */
  signalId(peer: string): string | undefined | null {
    const now = this.parts.clock.monotonic()
    for (const [id, { expiresAt }] of this.signals) {
      if (expiresAt > now) break
      this.signals.delete(id)
    }
    if (!isProviderSharePeer(peer)) return undefined
    if (!this.parts.connection.hasServerCapability(PROVIDER_SHARE_DIRECT_SIGNAL_CAPABILITY)) return null
    if (this.signals.size >= MAX_SIGNALS) return null
    const id = createRequestId()
    this.signals.set(id, { dst: peer, expiresAt: now + SIGNAL_MS })
    return id
  }

  forgetSignal(id: string | undefined): void {
    if (id !== undefined) this.signals.delete(id)
  }

  forgetSignals(): void {
    this.signals.clear()
  }

  clear(): void {
    for (const peer of [...this.leases.keys()]) this.endLease(peer)
    this.localAddresses.clear()
    this.signals.clear()
  }
}
