/*
 * Keeps signed control frames back from a peer that cannot verify them yet, and runs the handshake
 * that makes it ready. `hold` and `start` open one challenge per peer, which probes at once and
 * then on a timer; when a response finds the peer ready, `receive` flushes the held frames in
 * order. A challenge also ends when the signing session changes or the request time is up. The
 * `frames` and `bytes` totals span all peers, so a frame that leaves a challenge must pass through
 * `release` exactly once.
 */
import {
  createRequestId,
  type DeviceLinkEnvelope,
  isUnlinkedLegacyEnvelope,
  RELAY_AUTH_CHANNEL,
} from 'tamber-shared/envelope'
import { MAX_FRAME_BYTES, PROTOCOL_VERSION } from 'tamber-shared/protocol'
import { type RelayAuthHandshake, relayAuthHandshake } from 'tamber-shared/relay-auth'
import { byteLength } from 'tamber-shared/reliable-frames'
import type { Timer } from '@/lib/clock'
import type { ClientParts } from '../client-parts'
import type { FrameAuth } from '../client-types'
import { DeviceLinkError } from '../device-link-error'
import type { PendingRequest } from '../links/requests'

const MAX_CHALLENGES = 32
const MAX_FRAMES = 256
const MAX_BYTES = 2 * MAX_FRAME_BYTES
const PROBE_GAP_MS = 100
const REJECTION_LOG_MS = 60_000

interface HeldFrame {
  env: DeviceLinkEnvelope
  bytes: number
  /**
   * The request registered under the frame's id when it was held. It is compared with the one
   * registered later, so that a finished or replaced request is left alone.
   */
  pending: PendingRequest | undefined
}
interface RelayChallenge {
  /**
   * The signer this challenge was opened under, compared by reference.
   */
  session: object
  id: string
  startedAt: number
  startedMonotonicAt: number
  lastProbeAt: number
  timer: Timer | null
  frames: Map<string, HeldFrame>
}

export const isRelayAuthHandshake = (envelope: DeviceLinkEnvelope) => relayAuthHandshake(envelope) !== null

const handshakeMessage = (peer: string, id: string, type: RelayAuthHandshake): DeviceLinkEnvelope => ({
  v: PROTOCOL_VERSION,
  kind: 'push',
  id,
  dst: peer,
  payload: { channel: RELAY_AUTH_CHANNEL, payload: { type } },
})

/** Holds control frames to a peer that could not verify them yet, and gets it ready for them. */
export class RelayChallenges {
  private readonly parts: ClientParts
  private readonly challenges = new Map<string, RelayChallenge>()
  private frames = 0
  private bytes = 0
  private rejections = 0
  private rejectionsLoggedAt = Number.NEGATIVE_INFINITY

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  /** The identity that signs now; entries queued under another one are void. */
  get signingSession(): object | null {
    return this.parts.options.frameAuth?.()?.peerChallenge?.session ?? null
  }

  /** Whether signed frames may be written to the peer now; when not, the peer is asked. */
  isReadyFor(peer: string): boolean {
    const auth = this.parts.options.frameAuth?.()
    // Without a peer challenge there is no handshake to wait for.
    if (!auth?.peerChallenge || auth.peerChallenge.state(peer) === 'ready') return true
    this.start(peer, auth)
    return false
  }

  /** Keeps a frame until its receiver is ready. With `wait` off it is only probed for, and not kept. */
  hold(env: DeviceLinkEnvelope, wire: DeviceLinkEnvelope, auth: FrameAuth, wait: boolean): void {
    const peer = env.dst as string
    // The size is measured on `wire`, but `env` is what is kept, because the flush hands it to
    // `sendEnvelope` afresh.
    const bytes = byteLength(JSON.stringify(wire))
    if (bytes > MAX_FRAME_BYTES)
      throw new DeviceLinkError('PAYLOAD_TOO_LARGE', 'frame exceeds relay authentication budget')
    const challenge = this.ensureRelayChallenge(peer, auth)
    const key = `${env.kind}:${env.id ?? ''}`
    // A repeat of the same kind and id is neither stored nor counted again, but still prompts a
    // probe.
    if (wait && !challenge.frames.has(key)) {
      // Checked before anything is added, so a refused frame leaves both totals as they were. The
      // challenge stays and its timer goes on probing.
      if (this.frames >= MAX_FRAMES || this.bytes + bytes > MAX_BYTES) throw queueFull()
      const pending = env.id === undefined ? undefined : this.parts.requests.find(env.id)
      challenge.frames.set(key, { env, bytes, pending })
      this.frames++
      this.bytes += bytes
    }
    this.probe(peer, challenge)
  }

  /** Makes sure that a handshake with the peer is under way; there may be no room for one more. */
  start(peer: string, auth: FrameAuth): void {
    try {
      this.probe(peer, this.ensureRelayChallenge(peer, auth))
    } catch {
      // Whoever needs the peer asks again.
    }
  }

  ensureRelayChallenge(peer: string, auth: FrameAuth): RelayChallenge {
    const session = auth.peerChallenge?.session ?? auth
    // A challenge of an earlier signer ends first, and the requests behind its frames are
    // rejected. For a peer without a challenge this finds nothing to clear.
    if (this.challenges.get(peer)?.session !== session) this.clearRelayChallenge(peer, identityChanged())
    const known = this.challenges.get(peer)
    if (known) return known
    if (this.challenges.size >= MAX_CHALLENGES) throw queueFull()
    const { clock } = this.parts
    const challenge: RelayChallenge = {
      session,
      id: createRequestId(),
      startedAt: clock.now(),
      startedMonotonicAt: clock.monotonic(),
      lastProbeAt: Number.NEGATIVE_INFINITY,
      timer: null,
      frames: new Map(),
    }
    this.challenges.set(peer, challenge)
    this.armRetry(peer, challenge)
    return challenge
  }

  /** Drops the challenge. With an error, whoever waits for an answer to one of its frames gets it. */
  clearRelayChallenge(peer: string, error?: DeviceLinkError): RelayChallenge | undefined {
    const challenge = this.challenges.get(peer)
    if (!challenge) return undefined
    // Taken out of the map before anyone is rejected, so that whatever a rejection sets off finds
    // no challenge here. The challenge's own `frames` map stays filled, because the flush still
    // walks it.
    this.challenges.delete(peer)
    this.parts.clock.clearTimeout(challenge.timer)
    for (const frame of challenge.frames.values()) {
      this.release(frame)
      if (error) this.fail(peer, frame, error)
    }
    return challenge
  }

  clearAll(): void {
    // No error is passed, so the requests behind the frames are not rejected here.
    for (const peer of [...this.challenges.keys()]) this.clearRelayChallenge(peer)
  }

  /** The peer became ready: its frames go out in the order in which they came. */
  flushRelayChallenge(peer: string, auth: FrameAuth): void {
    const challenge = this.challenges.get(peer)
    if (!challenge) return
    if (challenge.session !== auth.peerChallenge?.session) {
      this.clearRelayChallenge(peer, identityChanged())
      return
    }
    // Comes before the first write: the timer and the totals are given up, the requests stay
    // pending, and a frame that had to be held again would go into a new challenge, not into the
    // map being walked.
    this.clearRelayChallenge(peer)
    for (const frame of challenge.frames.values()) {
      const { env, pending } = frame
      // A request that was settled or ran out of time while its frame waited must not reach the
      // peer any more.
      if (pending && (!this.isCurrent(env, pending) || pending.expireIfOverdue())) continue
      try {
        if (this.parts.relay.sendEnvelope(env)) pending?.noteFirstWrite()
      } catch (error) {
        // A failed write rejects its own request, and the loop goes on with the next frame.
        const known = error instanceof DeviceLinkError
        this.fail(peer, frame, known ? error : new DeviceLinkError('NOT_CONNECTED', 'socket write failed'))
      }
    }
    // Comes after the held frames, so that these keep their place ahead of what is retried.
    this.parts.retries.retryPending(peer, { onlyUnsent: true })
  }

  /** The phone closed its link: what still waits to be written for it must never go out. */
  cancelRelayQueuedControl(peer: string): void {
    const challenge = this.challenges.get(peer)
    if (!challenge) return
    for (const [key, frame] of [...challenge.frames]) {
      // These frames do not depend on the link being closed, so they stay queued; the challenge
      // itself stays too.
      if (isUnlinkedLegacyEnvelope(frame.env)) continue
      challenge.frames.delete(key)
      this.release(frame)
      this.parts.routes.settle(peer, frame.env.id)
      if (frame.pending && this.isCurrent(frame.env, frame.pending))
        frame.pending.reject(new DeviceLinkError('LINK_NOT_OPEN', 'control link closed before socket write'))
    }
  }

  /** Handshake messages end here. */
  receive(peer: string, envelope: DeviceLinkEnvelope, auth: FrameAuth): boolean {
    // False leaves the frame to the caller. True swallows it, also when a response comes while the
    // peer is not ready yet; the timer then keeps probing.
    const handshake = auth.peerChallenge ? relayAuthHandshake(envelope) : null
    if (!handshake) return false
    if (handshake === 'request') {
      try {
        this.parts.relay.sendEnvelope(handshakeMessage(peer, envelope.id as string, 'response'))
      } catch {
        // The peer asks again.
      }
      this.recoverRelayLinkOpen(peer, auth)
    } else if (auth.peerChallenge?.state(peer) === 'ready') this.flushRelayChallenge(peer, auth)
    return true
  }

  /**
   * The count covers the refusals since the last log line. The first one is logged with count=1;
   * if 999 more follow within the minute they are silent, and the next one after it is logged with
   * count=1000.
   */
  noteRejectedSignature(peer: string, kind: string): void {
    const now = this.parts.clock.monotonic()
    this.rejections++
    if (now - this.rejectionsLoggedAt < REJECTION_LOG_MS) return
    this.parts.log.warn(
      `dropping device-link frame without a valid device signature src=${peer.slice(0, 8)} kind=${kind} count=${this.rejections}`,
    )
    this.rejectionsLoggedAt = now
    this.rejections = 0
  }

  /** A peer that starts its handshake anew has lost the link-opens written to it before. */
  private recoverRelayLinkOpen(peer: string, auth: FrameAuth): void {
    const { peerChallenge } = auth
    if (!peerChallenge || peerChallenge.state(peer) === 'ready') return
    for (const pending of this.parts.requests.to(peer)) {
      const retry = pending.relayLinkRetry
      // Only a link-open that was already written can have been lost; one that has run out of time
      // is not sent again.
      if (!retry || !pending.hasWritten || pending.expireIfOverdue()) continue
      // The envelope belongs to an earlier signer, so its request is ended instead of being
      // repeated.
      if (retry.session !== peerChallenge.session) {
        this.parts.routes.settle(peer, retry.envelope.id)
        pending.reject(identityChanged())
        continue
      }
      try {
        this.parts.relay.sendRoutedEnvelope(retry.envelope, pending.linkGeneration)
      } catch {
        // Its time-out decides.
      }
    }
  }

  private armRetry(peer: string, challenge: RelayChallenge): void {
    const { clock, timing, options } = this.parts
    // Keeps the period between 100 and 1_000 ms: 50 becomes 100, and 5_000 becomes 1_000. The
    // floor equals PROBE_GAP_MS, so successive ticks are not too close together to probe.
    const period = Math.min(1_000, Math.max(100, timing.transportRetryIntervalMs))
    challenge.timer = clock.setTimeout(() => {
      if (this.challenges.get(peer) !== challenge) return
      // The clock that moved further counts, so a wall clock set back or a monotonic clock that
      // stood still does not prolong the wait while the other runs on.
      const waited = Math.max(clock.now() - challenge.startedAt, clock.monotonic() - challenge.startedMonotonicAt)
      if (options.frameAuth?.()?.peerChallenge?.session !== challenge.session)
        this.clearRelayChallenge(peer, identityChanged())
      else if (waited >= timing.requestTimeoutMs)
        this.clearRelayChallenge(
          peer,
          new DeviceLinkError('BACKPRESSURE', 'relay authentication timed out before socket write'),
        )
      else {
        this.probe(peer, challenge)
        // Sending may have ended or replaced this challenge; arming again would then keep a timer
        // running for one that is gone.
        if (this.challenges.get(peer) === challenge) this.armRetry(peer, challenge)
      }
    }, period)
  }

  private probe(peer: string, challenge: RelayChallenge): void {
    const now = this.parts.clock.monotonic()
    // Several frames held in one burst cause one probe. The initial negative infinity lets the
    // first probe through.
    if (now - challenge.lastProbeAt < PROBE_GAP_MS) return
    challenge.lastProbeAt = now
    try {
      this.parts.relay.sendEnvelope(handshakeMessage(peer, challenge.id, 'request'))
    } catch {
      // The next tick asks again.
    }
  }

  private isCurrent(env: DeviceLinkEnvelope, pending: PendingRequest): boolean {
    return env.id !== undefined && this.parts.requests.find(env.id) === pending
  }

  private release(frame: HeldFrame): void {
    this.frames--
    this.bytes -= frame.bytes
  }

  private fail(peer: string, { env, pending }: HeldFrame, error: DeviceLinkError): void {
    if (!pending || !this.isCurrent(env, pending)) return
    this.parts.routes.settle(peer, env.id)
    // Dropped before the rejection, so that no reliable copy of the request is left to go out once
    // its caller has heard of the failure.
    this.parts.sends.dropReliablePendingForRequest(peer, env.id as string)
    pending.reject(error)
  }
}

const queueFull = () => new DeviceLinkError('BACKPRESSURE', 'relay authentication queue is full')
const identityChanged = () => new DeviceLinkError('NOT_CONNECTED', 'relay signing identity changed')
