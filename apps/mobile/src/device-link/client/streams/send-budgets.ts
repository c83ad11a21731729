const WINDOW_MS = 250
const UNITS_PER_WINDOW = 8

/** An allowance of units per quarter second, shared by turns between the peers that want to send. */
export class CongestionSendBudget {
  private window = -1
  private spent = 0
  private turn = -1
  private readonly byPeer = new Map<string, number>()

  reset(): void {
    this.window = -1
    this.spent = 0
    this.turn = -1
    this.byPeer.clear()
  }

  canTake(peer: string, cost: number, readyPeers: readonly string[], now: number): boolean {
    this.enterWindow(Math.floor(now / WINDOW_MS))
    const peers = readyPeers.length || 1
    const index = Math.max(0, readyPeers.indexOf(peer))
    const place = ((((index - this.turn) % peers) + peers) % peers) as number
    if (place >= UNITS_PER_WINDOW) return false
    const share = Math.max(1, Math.floor(UNITS_PER_WINDOW / Math.min(UNITS_PER_WINDOW, peers)))
    const own = this.byPeer.get(peer) ?? 0
    // More than a share goes out whole, or it never would: the excess is paid off in the windows that follow.
    if (cost > share) return place === 0 && own === 0 && this.spent < UNITS_PER_WINDOW
    return this.spent + cost <= UNITS_PER_WINDOW && own + cost <= share
  }

  take(peer: string, cost: number, readyPeers: readonly string[], now: number): boolean {
    if (!this.canTake(peer, cost, readyPeers, now)) return false
    this.spent += cost
    this.byPeer.set(peer, (this.byPeer.get(peer) ?? 0) + cost)
    return true
  }

  refund(peer: string, cost: number): void {
    this.spent = Math.max(0, this.spent - cost)
    this.byPeer.set(peer, Math.max(0, (this.byPeer.get(peer) ?? 0) - cost))
  }

  private enterWindow(window: number): void {
    if (window === this.window) return
    const passed = this.window >= 0 && window > this.window ? window - this.window : 0
    this.spent = passed > 0 ? Math.max(0, this.spent - UNITS_PER_WINDOW * passed) : 0
    if (this.spent < UNITS_PER_WINDOW) this.turn++
    this.window = window
    this.byPeer.clear()
  }
}
