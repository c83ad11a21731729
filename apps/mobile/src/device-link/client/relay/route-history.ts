import { DeviceLinkError } from '../device-link-error'

const MAX_IDS_PER_PEER = 1_024
const MAX_IDS = 16_384
const MAX_GENERATIONS = 256

interface Routing {
  linkGeneration: number
  count: number
}

/** For each peer and request id, the link generations under which it was sent, oldest first. Touched by every message. */
class RoutingTable {
  readonly peers = new Map<string, Map<string, Routing[]>>()
  private ids = 0

  get size(): number {
    return this.ids
  }
  of(peer: string, id: string): Routing[] | undefined {
    return this.peers.get(peer)?.get(id)
  }
  idsOf(peer: string): Map<string, Routing[]> {
    let known = this.peers.get(peer)
    if (!known) {
      known = new Map()
      this.peers.set(peer, known)
    }
    return known
  }
  /** Makes the id the newest of its peer. */
  set(peer: string, id: string, routings: Routing[]): void {
    this.delete(peer, id)
    this.add(this.idsOf(peer), id, routings)
  }
  /** The same for an id that the peer does not have yet. */
  add(ids: Map<string, Routing[]>, id: string, routings: Routing[]): void {
    ids.set(id, routings)
    this.ids++
  }
  delete(peer: string, id: string): void {
    if (this.ids === 0) return
    const known = this.peers.get(peer)
    if (!known?.delete(id)) return
    this.ids--
    if (known.size === 0) this.peers.delete(peer)
  }
  clear(): void {
    this.peers.clear()
    this.ids = 0
  }
}

/** Remembers under which link each frame was routed, so that a late refusal is not taken for one of the current link. */
export class RouteHistory {
  private readonly inFlight = new RoutingTable()
  private readonly settled = new RoutingTable()

  remember(id: string, peer: string, linkGeneration: number): void {
    const ids = this.inFlight.idsOf(peer)
    const known = ids.get(id)
    if (!known) {
      if (ids.size >= MAX_IDS_PER_PEER || this.inFlight.size >= MAX_IDS)
        throw new DeviceLinkError('BACKPRESSURE', `route attempt history is full for peer ${peer.slice(0, 8)}`)
      this.inFlight.add(ids, id, [{ linkGeneration, count: 1 }])
      return
    }
    const last = known[known.length - 1]
    if (last?.linkGeneration === linkGeneration) last.count++
    else if (known.length < MAX_GENERATIONS) known.push({ linkGeneration, count: 1 })
    else throw new DeviceLinkError('BACKPRESSURE', `route generation history is full for peer ${peer.slice(0, 8)}`)
  }

  /** Takes back what `remember` noted for a frame that was not sent after all. */
  rollBack(id: string, peer: string, linkGeneration: number): void {
    const known = this.inFlight.of(peer, id)
    const last = known?.[known.length - 1]
    if (!known || last?.linkGeneration !== linkGeneration) return
    if (--last.count === 0) known.pop()
    if (known.length === 0) this.inFlight.delete(peer, id)
  }

  /** The outcome of the id is known; refusals may still be on their way. */
  settle(peer: string, id: string | undefined): void {
    if (id === undefined) return
    const routings = this.inFlight.of(peer, id)
    if (!routings) return
    this.inFlight.delete(peer, id)
    const merged = this.settled.of(peer, id) ?? []
    for (const routing of routings) {
      const last = merged[merged.length - 1]
      if (last?.linkGeneration === routing.linkGeneration) last.count += routing.count
      else merged.push(routing)
    }
    this.settled.set(peer, id, merged.slice(-MAX_GENERATIONS))
    this.trim(peer)
  }

  /** The peer has it: nothing about this id can come back any more. */
  forget(peer: string, id: string | undefined): void {
    if (id === undefined) return
    this.inFlight.delete(peer, id)
    this.settled.delete(peer, id)
  }

  /** The generation of the oldest routing of this id that no answer has claimed yet. */
  consume(id: string, peer?: string): number | undefined {
    for (const table of [this.settled, this.inFlight]) {
      const owner = peer ?? [...table.peers].find(([, ids]) => ids.has(id))?.[0]
      const routings = owner === undefined ? undefined : table.of(owner, id)
      const first = routings?.[0]
      if (owner === undefined || !routings || !first) continue
      if (--first.count === 0) routings.shift()
      if (routings.length === 0) table.delete(owner, id)
      return first.linkGeneration
    }
    return undefined
  }

  discardBefore(peer: string, linkGeneration: number): void {
    for (const table of [this.inFlight, this.settled]) {
      for (const [id, routings] of [...(table.peers.get(peer) ?? [])]) {
        const kept = routings.filter((routing) => routing.linkGeneration >= linkGeneration)
        if (kept.length === 0) table.delete(peer, id)
        else if (kept.length < routings.length) routings.splice(0, routings.length, ...kept)
      }
    }
  }

  clear(): void {
    this.inFlight.clear()
    this.settled.clear()
  }

  private trim(peer: string): void {
    while (this.settled.idsOf(peer).size > MAX_IDS_PER_PEER) this.dropOldestSettled(peer)
    while (this.settled.size > MAX_IDS) this.dropOldestSettled(this.settled.peers.keys().next().value as string)
  }

  private dropOldestSettled(peer: string): void {
    this.settled.delete(peer, this.settled.peers.get(peer)?.keys().next().value as string)
  }
}
