import type { DeviceLinkEnvelope, InvokeResultPayload } from 'tamber-shared/envelope'
import { isRecord } from 'tamber-shared/is-record'

const MAX_PENDING_REPLIES = 10_000

export interface LegacyPeerRules {
  /** What the peer's link offer or acceptance says about the connection it wants; nothing when it says nothing. */
  prefersPrimary?: (payload: unknown, peerId: string) => boolean | undefined
  /** Announced by peers that want the primary connection. */
  primaryCapability?: string
}
/** How a request that may not pass is turned away, on the connection it came from. */
export interface LegacyRefusals {
  answer(peerId: string, requestId: string, result: InvokeResultPayload): void
  closeLink(peerId: string, reason: string): void
}

/** What the phone learned of the devices that speak over the legacy connection. */
export class LegacyPeers {
  private readonly rules: LegacyPeerRules
  private readonly refusals: LegacyRefusals
  private readonly routes = new Set<string>()
  private readonly preferPrimary = new Set<string>()
  private readonly replies = new Set<string>()
  /** Several listeners see the same frame; it is judged once. */
  private readonly observed = new WeakSet<object>()
  private readonly blocked = new WeakSet<object>()

  constructor(rules: LegacyPeerRules, refusals: LegacyRefusals) {
    this.rules = rules
    this.refusals = refusals
  }

  isRouted(peerId: string): boolean {
    return this.routes.has(peerId)
  }
  wantsPrimary(peerId: string): boolean {
    return this.preferPrimary.has(peerId)
  }

  /** Notes which connection the peer wants, by its link offer or acceptance; true for the primary one. */
  settle(peerId: string, payload: unknown): boolean {
    const capabilities = isRecord(payload) ? payload.capabilities : undefined
    const { primaryCapability, prefersPrimary } = this.rules
    const announces = Array.isArray(capabilities) && !!primaryCapability && capabilities.includes(primaryCapability)
    const wantsPrimary = prefersPrimary?.(payload, peerId) ?? announces
    const [joined, left] = wantsPrimary ? [this.preferPrimary, this.routes] : [this.routes, this.preferPrimary]
    joined.add(peerId)
    left.delete(peerId)
    return wantsPrimary
  }

  /** Whether a frame of a plain device may pass. A device that moved to the encrypted road is not served on this one. */
  admits(frame: DeviceLinkEnvelope, src: string): boolean {
    if (this.observed.has(frame)) return !this.blocked.has(frame)
    this.observed.add(frame)
    const isAdmitted = this.screen(frame, src)
    if (!isAdmitted) this.blocked.add(frame)
    return isAdmitted
  }

  private screen({ kind, id, payload }: DeviceLinkEnvelope, src: string): boolean {
    // Also whoever begins without a link: one frame on this road must not draw a device of the encrypted one onto it.
    const isKnown = this.routes.has(src) || this.preferPrimary.has(src)
    if (kind === 'link-open' || !isKnown) this.settle(src, payload)
    if (this.preferPrimary.has(src) && (kind === 'invoke' || kind === 'push')) {
      if (kind === 'invoke') this.refuse(src, id, 'CHANNEL_NOT_ALLOWED', 'Encrypted transport required')
      return false
    }
    if (id !== undefined && (kind === 'link-open' || kind === 'invoke')) {
      if (this.replies.size >= MAX_PENDING_REPLIES) {
        if (kind === 'invoke') this.refuse(src, id, 'BACKPRESSURE', 'Too many pending requests')
        else this.refusals.closeLink(src, 'transport-timeout')
        return false
      }
      this.replies.add(replyKey(src, id))
    }
    if (kind === 'link-close') this.forgetReplies(src)
    return true
  }

  private refuse(peerId: string, requestId: string | undefined, code: string, message: string): void {
    if (requestId !== undefined) this.refusals.answer(peerId, requestId, { ok: false, error: { code, message } })
  }

  /** True once for a request that came over the legacy connection: its answer goes back the same way. */
  takeReply(peerId: string, requestId: string): boolean {
    return this.replies.delete(replyKey(peerId, requestId))
  }

  /** Nobody waits for answers over a closed link. */
  forgetReplies(peerId: string): void {
    for (const key of this.replies) if (key.startsWith(replyKey(peerId, ''))) this.replies.delete(key)
  }

  clear(): void {
    this.routes.clear()
    this.preferPrimary.clear()
    this.replies.clear()
  }
}

function replyKey(peerId: string, requestId: string): string {
  return `${peerId}\0${requestId}`
}
