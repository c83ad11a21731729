import type { Clock } from '../../clock.ts'
import type { DeviceLinkEnvelope } from '../../envelope.ts'

const MAX_REQUESTS = 10_000
const KEPT_MS = 900_000

interface SentRequest {
  peer: string
  at: number
  frame: DeviceLinkEnvelope
}

/** Requests that still may be answered, so that an error counts only when it comes from whoever was asked. */
export class SentRequests {
  private readonly sent = new Map<string, SentRequest>()
  private readonly clock: Clock

  constructor(clock: Clock) {
    this.clock = clock
  }

  /** False when too many wait already. */
  remember(peer: string, frame: DeviceLinkEnvelope): boolean {
    const { id, kind } = frame
    if (!id || (kind !== 'invoke' && kind !== 'link-open')) return true
    const at = this.clock.monotonic()
    // They stand in the order in which they were sent.
    for (const [earlier, request] of this.sent) {
      if (at - request.at <= KEPT_MS) break
      this.sent.delete(earlier)
    }
    if (this.sent.size >= MAX_REQUESTS) return false
    this.sent.delete(id)
    this.sent.set(id, { peer, at, frame })
    return true
  }
  forget(id: string | undefined): void {
    if (id) this.sent.delete(id)
  }
  sentTo(peer: string, id: string | undefined): DeviceLinkEnvelope | null {
    const request = id ? this.sent.get(id) : undefined
    return request?.peer === peer ? request.frame : null
  }
  /** The links that a device was asked for and has not accepted, once. */
  takeLinkOpens(peer: string): DeviceLinkEnvelope[] {
    const open = [...this.sent.values()].filter(
      (request) => request.peer === peer && request.frame.kind === 'link-open',
    )
    for (const { frame } of open) this.forget(frame.id)
    return open.map(({ frame }) => frame)
  }
  clear(): void {
    this.sent.clear()
  }
}
