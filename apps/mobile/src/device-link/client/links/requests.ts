import { type DeviceLinkEnvelope, isPeerResetRetryableRead } from 'tamber-shared/envelope'
import { INVOKE_TIMEOUT } from 'tamber-shared/protocol'
import type { Timer } from '@/lib/clock'
import type { ClientParts } from '../client-parts'
import { DeviceLinkError } from '../device-link-error'

export type AwaitedKind = 'invoke-result' | 'link-accept'
type Addressed = DeviceLinkEnvelope & { id: string; dst: string }

/** A request that waits for its answer. */
export interface PendingRequest {
  readonly id: string
  readonly dst: string
  readonly expectKind: AwaitedKind
  readonly linkGeneration: number
  /** The peer, when the request travels on the numbered stream and so survives a new relay connection. */
  reliableDst?: string
  /** A link-open, to be written again when its receiver lost the first one with its signing session. */
  relayLinkRetry?: { session: object; envelope: DeviceLinkEnvelope }
  /** Sends a pure read once more; used at most once. */
  retryAfterPeerReset?: () => void
  /** Some of it may have reached the peer: from now on a failure says so. */
  hasWritten: boolean
  noteFirstWrite(): void
  /** Ends the request when its time is up. Timers may come late after the device slept. */
  expireIfOverdue(): boolean
  resolve(answer: DeviceLinkEnvelope): void
  reject(error: unknown): void
}

export class Requests {
  private readonly parts: ClientParts
  private readonly pending = new Map<string, PendingRequest>()
  private readonly answerSizes = new WeakMap<DeviceLinkEnvelope, number>()

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  get size(): number {
    return this.pending.size
  }

  find(id: string): PendingRequest | undefined {
    return this.pending.get(id)
  }

  to(peer: string): PendingRequest[] {
    return [...this.pending.values()].filter((request) => request.dst === peer)
  }

  /** Sends the envelope and waits for the answer of the given kind from exactly its receiver. */
  send(
    envelope: Addressed,
    expectKind: AwaitedKind,
    timeoutMs: number,
    signal?: AbortSignal,
  ): Promise<DeviceLinkEnvelope> {
    return new Promise((resolve, reject) => {
      const request = this.register(envelope, expectKind, timeoutMs, resolve, reject, signal)
      try {
        if (expectKind === 'link-accept') this.parts.relay.sendRoutedEnvelope(envelope, request.linkGeneration)
        else if (this.parts.sends.sendPeerEnvelope(envelope)) request.reliableDst = envelope.dst
      } catch (error) {
        this.parts.routes.settle(envelope.dst, envelope.id)
        request.reject(error)
      }
    })
  }

  /** The request that this envelope answers. Only its own receiver may answer it. */
  answered(envelope: DeviceLinkEnvelope): PendingRequest | undefined {
    const request = envelope.id === undefined ? undefined : this.pending.get(envelope.id)
    return request?.expectKind === envelope.kind && request.dst === envelope.src ? request : undefined
  }

  /** How long the answer's text was, for whoever asks why a request was slow. */
  noteAnswerSize(answer: DeviceLinkEnvelope, length: number): void {
    this.answerSizes.set(answer, length)
  }
  answerSize(answer: DeviceLinkEnvelope): number | undefined {
    return this.answerSizes.get(answer)
  }

  /** The relay connection is gone: only what the numbered streams hold, and what still has a way, goes on waiting. */
  failNonReliablePending(error: DeviceLinkError): void {
    const hasOtherWay = (peer: string) => this.parts.direct.hasRetainedDirectPathReadOnly(peer)
    this.parts.scheduler.clear(error, hasOtherWay)
    for (const request of [...this.pending.values()]) {
      if (request.reliableDst !== undefined && (request.hasWritten || hasOtherWay(request.dst))) continue
      // Out of the map first: the entry's last write must not count as one of the request.
      this.pending.delete(request.id)
      if (request.reliableDst !== undefined) this.parts.sends.dropReliablePendingForRequest(request.dst, request.id)
      request.reject(error)
    }
  }

  failAll(error: DeviceLinkError): void {
    this.parts.scheduler.clear(error)
    for (const request of [...this.pending.values()]) request.reject(error)
  }

  failReliable(peer: string, error: DeviceLinkError): void {
    for (const request of this.to(peer)) if (request.reliableDst === peer) request.reject(error)
  }

  failLinkOpen(peer: string, error: DeviceLinkError): void {
    for (const request of this.to(peer)) {
      if (request.expectKind !== 'link-accept') continue
      this.parts.routes.settle(peer, request.id)
      request.reject(error)
    }
  }

  /** The peer runs anew and knows nothing of what an earlier run acknowledged: answers to that will never come. */
  endForgotten(peer: string): void {
    const queue = [...(this.parts.peers.find(peer)?.pending.values() ?? [])]
    const unacknowledged = new Set(queue.map(({ envelope }) => envelope.id))
    for (const request of this.to(peer)) {
      if (request.reliableDst !== peer || unacknowledged.has(request.id)) continue
      const retry = request.retryAfterPeerReset
      request.retryAfterPeerReset = undefined
      if (retry) retry()
      else request.reject(new DeviceLinkError('NOT_CONNECTED', 'the computer started anew before it answered'))
    }
  }

  retryReadRequestsAfterPeerReset(peer: string, seq: number): void {
    const name = `dst=${peer.slice(0, 8)} seq=${seq}`
    const retryable = this.to(peer).filter((request) => request.retryAfterPeerReset)
    if (retryable.length === 0) this.parts.log.debug(`device-link peer-reset no retryable read request ${name}`)
    for (const request of retryable) {
      this.parts.log.info(`device-link peer-reset fast-fail read request ${name} action=retry-once`)
      const retry = request.retryAfterPeerReset
      request.retryAfterPeerReset = undefined
      retry?.()
    }
  }

  private register(
    envelope: Addressed,
    expectKind: AwaitedKind,
    timeoutMs: number,
    resolve: (answer: DeviceLinkEnvelope) => void,
    reject: (error: unknown) => void,
    signal?: AbortSignal,
  ): PendingRequest {
    const { clock, challenges, peers } = this.parts
    const { id, dst } = envelope
    const wallDeadline = clock.now() + timeoutMs
    const monotonicDeadline = clock.monotonic() + timeoutMs
    let timer: Timer | null = null
    let isSettled = false
    const settle = (finish: () => void) => {
      if (isSettled) return
      isSettled = true
      clock.clearTimeout(timer)
      signal?.removeEventListener('abort', cancel)
      if (this.pending.get(id) === request) this.pending.delete(id)
      finish()
    }
    const giveUp = (error: DeviceLinkError) => {
      if (isSettled) return
      this.pending.delete(id)
      this.parts.routes.settle(dst, id)
      if (request.reliableDst !== undefined) this.parts.sends.dropReliablePendingForRequest(dst, id)
      request.reject(error)
    }
    const expire = () => giveUp(new DeviceLinkError(INVOKE_TIMEOUT, `no ${expectKind} within ${timeoutMs}ms`))
    const cancel = () => giveUp(new DeviceLinkError('CANCELLED', 'given up by whoever asked'))
    const request: PendingRequest = {
      id,
      dst,
      expectKind,
      linkGeneration: peers.find(dst)?.linkGeneration ?? 0,
      hasWritten: false,
      noteFirstWrite: () => {
        request.hasWritten = true
      },
      expireIfOverdue: () => {
        if (clock.now() < wallDeadline && clock.monotonic() < monotonicDeadline) return false
        expire()
        return true
      },
      resolve: (answer) => settle(() => resolve(answer)),
      reject: (error) => settle(() => reject(request.hasWritten ? inFlight(error) : error)),
    }
    timer = clock.setTimeout(expire, timeoutMs)
    signal?.addEventListener('abort', cancel)
    const session = expectKind === 'link-accept' ? challenges.signingSession : null
    if (session) request.relayLinkRetry = { session, envelope }
    if (isPeerResetRetryableRead(envelope)) request.retryAfterPeerReset = () => this.sendReadAgain(request, envelope)
    this.pending.set(id, request)
    return request
  }

  /** The read's first copy gives up its number, so that nothing behind it waits for both. */
  private sendReadAgain(request: PendingRequest, envelope: Addressed): void {
    this.parts.sends.dropReliablePendingForRequest(request.dst, request.id)
    try {
      request.reliableDst = this.parts.sends.sendPeerEnvelope(envelope) ? request.dst : undefined
    } catch (error) {
      request.reject(error)
    }
  }
}

/** A copy of its own for each request: one error may end several, of which only some were written. */
function inFlight(error: unknown): unknown {
  if (!(error instanceof DeviceLinkError)) return error
  const own = new DeviceLinkError(error.code, error.message)
  own.inFlight = true
  return own
}
