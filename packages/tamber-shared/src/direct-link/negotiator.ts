/*
 * Leads a peer from its first signal to an attached direct path and, when that ends, to a new try.
 * ready or an incoming offer leads to start, which creates an attempt and sends its description as
 * a signal; once the session opens, attach hands over the path. After a failure the offering side
 * tries again with a growing delay, and the answering side forgets the peer. Without a free slot
 * the peer queues in the pool and starts again from there. Timers and promises can outlive the
 * records they were made for, so they check identity before they act.
 */
import type { Clock } from '../clock.ts'
import { DIRECT_LINK_IDLE_MS, DirectCapacityError, DirectCapacityPool } from './capacity-pool.ts'
import {
  createDirectPeer,
  type DirectAttempt,
  type DirectOffer,
  type DirectPeer,
  negotiationRole,
  reasonOfClose,
  reasonOfError,
  retryDelayMs,
} from './negotiation-state.ts'
import { DIRECT_LINK_MAX_SDP, parseDirectSignal } from './signal.ts'
import type {
  DirectLinkNegotiatorDeps,
  DirectPath,
  DirectPeerKind,
  DirectRuntimeConnection,
  DirectRuntimeEvents,
} from './types.ts'

/**
 * Time for one attempt to open. On the answering side it runs from the arrival of the offer, so a
 * wait for a slot uses it up too.
 */
export const DIRECT_LINK_TIMEOUT_MS = 15_000
const MAX_PEERS = 256
const REPORT_INTERVAL_MS = 60_000
const IDLE_CHECK_MS = 60_000
/**
 * A path has to stand this long before earlier failures are forgotten, so one that opens and soon
 * drops keeps its growing delay.
 */
const SUCCESS_MS = 60_000

/**
 * Gets direct paths to stand, one attempt at a time for each peer. The relay carries everything until then and again
 * afterwards, so nothing that fails here ever reaches a caller.
 */
export class DirectLinkNegotiator {
  private readonly deps: DirectLinkNegotiatorDeps
  private readonly clock: Clock
  private readonly random: () => number
  private readonly peers = new Map<string, DirectPeer>()
  private readonly ownPool = new DirectCapacityPool()

  constructor(deps: DirectLinkNegotiatorDeps, clock: Clock, random: () => number = Math.random) {
    this.deps = deps
    this.clock = clock
    this.random = random
  }

  /**
   * When the runtime brings a pool, no slot is taken in this class, and the pool serves here for
   * waiting, idle checks and reports.
   */
  get capacity(): DirectCapacityPool {
    return this.deps.runtime.capacity ?? this.ownPool
  }
  kind(peer: string): DirectPeerKind {
    return this.deps.kind?.(peer) ?? 'device'
  }

  /** The peer's link could have a direct path now. */
  ready(address: string): void {
    if (!this.deps.streams(address) || !this.maySignal(address) || this.role(address) !== 'offers') return
    const peer = this.track(address)
    if (peer && !peer.attempt && !peer.retry && !peer.waiting) this.start(peer)
  }

  /**
   * On the offering side, a peer that was forgotten, for instance after idleness, gets its next
   * try from here.
   */
  activity(address: string): void {
    const peer = this.peers.get(address)
    if (peer) peer.touched = this.clock.now()
    else this.ready(address)
  }

  receive(address: string, value: unknown): void {
    const signal = parseDirectSignal(value)
    const streams = this.deps.streams(address)
    if (!signal || !streams || !this.maySignal(address)) return
    // The sender names the streams from its own end, so they are compared crosswise; a signal
    // meant for an older link is dropped.
    if (signal.stream !== streams.remote || signal.targetStream !== streams.local) return
    if (signal.action === 'offer') {
      if (this.role(address) !== 'answers') return
      const peer = this.track(address)
      if (!peer || peer.attempt || peer.waiting) return
      peer.offerExpiresAt = this.clock.now() + DIRECT_LINK_TIMEOUT_MS
      this.start(peer, signal as DirectOffer)
      return
    }
    const peer = this.peers.get(address)
    const attempt = peer?.attempt
    // An id that fits no current attempt is a late signal and has no effect, unless it closes an
    // offer still waiting for a slot. A close from the peer is not answered with another close.
    if (peer && attempt?.id === signal.id) {
      if (signal.action === 'close') this.fail(peer, attempt, 'channel-closed', false)
      else if (this.role(address) === 'offers')
        attempt.session.answer(signal.sdp).catch(() => this.fail(peer, attempt, 'runtime-failed'))
    } else if (signal.action === 'close' && peer?.waiting?.offer?.id === signal.id) this.forget(address)
  }

  /** Ends all that concerns the peer, without a word to it. */
  forget(address: string): void {
    const peer = this.peers.get(address)
    if (!peer) return
    // With the record go the failure count and the report times: a peer that returns starts at the
    // shortest delay.
    this.peers.delete(address)
    this.clock.clearTimeout(peer.retry)
    this.endWait(peer)
    const { attempt } = peer
    peer.attempt = null
    if (attempt) this.end(attempt)
  }

  clear(): void {
    for (const address of [...this.peers.keys()]) this.forget(address)
  }

  private maySignal(address: string): boolean {
    return this.deps.canSignal?.(address) !== false
  }

  private role(address: string): 'offers' | 'answers' | null {
    const { identity, peerDeviceId } = this.deps
    return negotiationRole(identity(), peerDeviceId ? peerDeviceId(address) : address)
  }

  private track(address: string): DirectPeer | null {
    const known = this.peers.get(address)
    if (known) return known
    const peer = createDirectPeer(address, this.clock.now())
    if (!this.makeRoom()) {
      this.report(peer, 'queue-full')
      return null
    }
    this.peers.set(address, peer)
    return peer
  }

  private makeRoom(): boolean {
    if (this.peers.size < MAX_PEERS) return true
    // The map runs in order of insertion, so the peer tracked longest goes first among those
    // without an attempt and untouched for five minutes. One place is enough, since track adds
    // one.
    for (const [address, peer] of this.peers) {
      if (peer.attempt || !this.isQuiet(peer)) continue
      this.forget(address)
      return true
    }
    return false
  }

  private isKnown(peer: DirectPeer): boolean {
    // Compares the record, not the address: after forget, the same address can hold a new record,
    // which old timers and promises must leave alone.
    return this.peers.get(peer.address) === peer
  }
  private isQuiet({ touched }: DirectPeer): boolean {
    return this.clock.now() - touched >= DIRECT_LINK_IDLE_MS
  }
  private isIdle(peer: DirectPeer): boolean {
    return this.isQuiet(peer) && this.deps.isBusy?.(peer.address) !== true
  }
  /** A new link of the peer leaves older attempts without effect. */
  private isCurrent(peer: DirectPeer, attempt: DirectAttempt): boolean {
    const streams = this.deps.streams(peer.address)
    return (
      this.isKnown(peer) &&
      peer.attempt === attempt &&
      streams?.local === attempt.localStream &&
      streams.remote === attempt.remoteStream
    )
  }

  private start(peer: DirectPeer, offer: DirectOffer | null = null): void {
    const { address } = peer
    const isAllowed = this.isKnown(peer) && this.deps.streams(address) !== null && this.maySignal(address)
    const isTooLate = offer !== null && this.clock.now() >= peer.offerExpiresAt
    if (!isAllowed || this.isIdle(peer) || isTooLate) {
      if (this.isKnown(peer)) this.forget(address)
      return
    }
    if (peer.attempt || peer.waiting) return
    const attempt = this.createAttempt(peer, offer)
    if (!attempt) return
    const description = offer ? attempt.session.accept(offer.sdp) : attempt.session.offer()
    description
      .then((sdp) => {
        // The description arrives later; if the attempt ended or the link changed meanwhile, it
        // must not go out.
        if (!this.isCurrent(peer, attempt)) return
        // parseDirectSignal at the other end would drop a longer one, so the attempt fails now and
        // not at its timeout.
        if (sdp.length > DIRECT_LINK_MAX_SDP) throw new Error('DIRECT_SDP_TOO_LARGE')
        const { id, localStream: stream, remoteStream: targetStream } = attempt
        this.deps.signal(address, { action: offer ? 'answer' : 'offer', id, stream, targetStream, sdp })
      })
      .catch((error) => this.handleFailedStep(peer, attempt, offer, error))
  }

  private createAttempt(peer: DirectPeer, offer: DirectOffer | null): DirectAttempt | null {
    const { address } = peer
    const { runtime } = this.deps
    const streams = this.deps.streams(address)
    if (!streams) return null
    const id = offer?.id ?? this.deps.id()
    const kind = this.kind(address)
    // Built without its session because the events given to runtime.create already refer to the
    // attempt.
    const attempt: Omit<DirectAttempt, 'session'> & { session?: DirectRuntimeConnection } = {
      id,
      localStream: streams.local,
      remoteStream: streams.remote,
      opened: false,
      release: null,
      timer: null,
      idleTimer: null,
      handle: null,
    }
    try {
      if (!runtime.capacity) attempt.release = this.ownPool.acquire(id, kind)
      attempt.session = runtime.create(id, this.eventsOf(peer, attempt as DirectAttempt), { kind })
    } catch (error) {
      // Frees the slot when acquire worked but create threw; after a refused acquire, release is
      // still null.
      attempt.release?.()
      if (error instanceof DirectCapacityError) this.waitForSlot(peer, offer)
      else {
        this.report(peer, 'runtime-unavailable')
        this.retry(peer)
      }
      return null
    }
    const created = attempt as DirectAttempt
    // Until this line the attempt is not the peer's, so events raised inside create are ignored.
    peer.attempt = created
    // An offer that came at 0 and got its slot at 6,000 ms leaves 9,000 ms to open.
    const timeoutMs = offer ? Math.max(1, peer.offerExpiresAt - this.clock.now()) : DIRECT_LINK_TIMEOUT_MS
    created.timer = this.clock.setTimeout(() => {
      if (this.isCurrent(peer, created)) this.fail(peer, created, 'negotiation-timeout')
    }, timeoutMs)
    return created
  }

  private eventsOf(peer: DirectPeer, attempt: DirectAttempt): DirectRuntimeEvents {
    const whileCurrent =
      <Args extends unknown[]>(handle: (...args: Args) => void) =>
      (...args: Args) => {
        if (this.isCurrent(peer, attempt)) handle(...args)
      }
    return {
      open: whileCurrent(() => {
        if (!attempt.opened) this.open(peer, attempt)
      }),
      message: whileCurrent((text: string) => {
        peer.touched = this.clock.now()
        attempt.handle?.receive(text)
      }),
      drained: whileCurrent(() => attempt.handle?.drained()),
      closed: whileCurrent((reason?: string) => this.fail(peer, attempt, reason ?? 'channel-closed')),
    }
  }

  private open(peer: DirectPeer, attempt: DirectAttempt): void {
    const { session } = attempt
    this.clock.clearTimeout(attempt.timer)
    attempt.opened = true
    this.report(peer, 'connected')
    // Reuses the field of the timeout cleared above, so end stops whichever of the two is running.
    attempt.timer = this.clock.setTimeout(() => {
      if (this.isCurrent(peer, attempt)) peer.failures = 0
    }, SUCCESS_MS)
    const path: DirectPath = {
      send: (text) => {
        peer.touched = this.clock.now()
        session.send(text)
      },
      get bufferedAmount() {
        return session.bufferedAmount
      },
      close: (reason) => this.fail(peer, attempt, reasonOfClose(reason)),
    }
    attempt.handle = this.deps.attach(peer.address, path)
    if (peer.attempt === attempt) this.watchIdleness(peer, attempt)
  }

  /** A quiet path costs nothing until somebody else needs its slot. */
  private watchIdleness(peer: DirectPeer, attempt: DirectAttempt): void {
    attempt.idleTimer = this.clock.setTimeout(() => {
      if (!this.isCurrent(peer, attempt)) return
      const isWanted = this.capacity.needsSlotFrom(this.kind(peer.address))
      // Rechecked every minute until all three hold: a waiter would gain, the peer is idle and
      // nothing is left to send.
      if (!isWanted || !this.isIdle(peer) || attempt.session.bufferedAmount > 0) {
        this.watchIdleness(peer, attempt)
        return
      }
      this.report(peer, 'idle-retired')
      // forget and not fail, so that no retry takes the slot back.
      this.forget(peer.address)
      this.sendClose(peer, attempt)
    }, IDLE_CHECK_MS)
  }

  private handleFailedStep(peer: DirectPeer, attempt: DirectAttempt, offer: DirectOffer | null, error: unknown): void {
    // A runtime may refuse the slot as late as in offer or accept. That counts as waiting, not as
    // failure: no close is sent and the delay does not grow.
    if (error instanceof DirectCapacityError && this.isCurrent(peer, attempt)) {
      peer.attempt = null
      this.end(attempt)
      this.waitForSlot(peer, offer)
      return
    }
    this.fail(peer, attempt, reasonOfError(error))
  }

  private fail(peer: DirectPeer, attempt: DirectAttempt, reason: string, tellPeer = true): void {
    if (!this.isKnown(peer) || peer.attempt !== attempt) return
    peer.attempt = null
    this.report(peer, reason)
    this.end(attempt)
    if (tellPeer) this.sendClose(peer, attempt)
    this.retry(peer)
  }

  /** The attempt is no longer anybody's: what closing it sets off finds nothing to fail. */
  private end(attempt: DirectAttempt): void {
    this.clock.clearTimeout(attempt.timer)
    this.clock.clearTimeout(attempt.idleTimer)
    // The pool serves its queue in a microtask, so a waiter starts after the session below is
    // closed.
    attempt.release?.()
    attempt.handle?.closed()
    attempt.session.close()
  }

  private sendClose(
    { address }: DirectPeer,
    { id, localStream: stream, remoteStream: targetStream }: DirectAttempt,
  ): void {
    try {
      this.deps.signal(address, { action: 'close', id, stream, targetStream })
    } catch {
      // The peer finds its channel closed.
    }
  }

  private retry(peer: DirectPeer): void {
    if (!this.isKnown(peer) || peer.retry) return
    const { address } = peer
    // The answering side keeps nothing: the next offer makes a new record.
    if (this.isIdle(peer) || !this.deps.streams(address) || this.role(address) !== 'offers') {
      this.forget(address)
      return
    }
    // The first delay is 4 to 5 seconds, the second 8 to 10, and from the fifth on 48 to 60.
    peer.retry = this.clock.setTimeout(
      () => {
        // Cleared before start, since a leftover value would block ready and any later retry.
        peer.retry = null
        if (this.isKnown(peer)) this.start(peer)
      },
      retryDelayMs(peer.failures++, this.random()),
    )
  }

  private waitForSlot(peer: DirectPeer, offer: DirectOffer | null): void {
    if (!this.isKnown(peer) || peer.waiting) return
    const { address } = peer
    const waiting: NonNullable<DirectPeer['waiting']> = { cancel: () => {}, timer: null, offer }
    try {
      // The pool calls back in a later microtask, by which time peer.waiting is set below.
      waiting.cancel = this.capacity.wait(this.kind(address), () => {
        if (!this.isKnown(peer) || peer.waiting !== waiting) return
        this.endWait(peer)
        const streams = this.deps.streams(address)
        // An offer is good for the streams it names alone; an own offer takes the current ones in
        // createAttempt.
        const isForThisLink = !offer || (offer.targetStream === streams?.local && offer.stream === streams.remote)
        if (isForThisLink) this.start(peer, offer)
        else this.forget(address)
      })
    } catch {
      this.report(peer, 'queue-full')
      this.forget(address)
      return
    }
    peer.waiting = waiting
    this.limitWait(peer, offer ? peer.offerExpiresAt - this.clock.now() : this.msUntilQuiet(peer))
    this.report(peer, 'capacity-full')
  }

  private msUntilQuiet({ touched }: DirectPeer): number {
    return touched + DIRECT_LINK_IDLE_MS - this.clock.now()
  }

  private limitWait(peer: DirectPeer, ms: number): void {
    const { waiting } = peer
    if (!waiting) return
    waiting.timer = this.clock.setTimeout(
      () => {
        if (!this.isKnown(peer) || peer.waiting !== waiting) return
        const isBusy = this.deps.isBusy?.(peer.address) === true
        // Activity during the wait for an own offer moves its end: begun at 0 and touched at
        // 200,000 ms, it goes on until 500,000.
        if (waiting.offer || (!isBusy && this.isQuiet(peer))) this.forget(peer.address)
        else this.limitWait(peer, isBusy ? IDLE_CHECK_MS : this.msUntilQuiet(peer))
      },
      Math.max(1, ms),
    )
  }

  private endWait(peer: DirectPeer): void {
    const { waiting } = peer
    // Emptied first because start refuses a peer that still waits; cancelling a waiter already
    // served does nothing.
    peer.waiting = null
    this.clock.clearTimeout(waiting?.timer)
    waiting?.cancel()
  }

  private report(peer: DirectPeer, reason: string): void {
    const now = this.clock.now()
    const last = peer.reportedAt.get(reason)
    if (last !== undefined && now - last < REPORT_INTERVAL_MS) return
    peer.reportedAt.set(reason, now)
    try {
      this.deps.diagnostic?.(peer.address, { reason, kind: this.kind(peer.address), ...this.capacity.snapshot() })
    } catch {
      // Nobody's path depends on who listens.
    }
  }
}
