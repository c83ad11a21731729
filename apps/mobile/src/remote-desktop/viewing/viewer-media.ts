/*
 * Relays the page's `iceConfig`, `offer` and `ice` messages to the ICE loader or the computer and
 * sends the results back. `handle` checks the epoch against the current lease and builds an
 * Attempt, whose isLive is asked again before a reply goes out, since lease, attempt or generation
 * may have changed during the wait. `iceConfig` and `offer` make their attempt the current one,
 * whereas `ice` has to match it.
 */
import type { RemoteDesktopCapabilities, RemoteDesktopLease } from 'tamber-shared/remote-desktop/protocol'
import {
  isDesktopAttemptId,
  isDesktopIceCursor,
  MAX_SDP_CHARS,
  parseDesktopIceCandidates,
  parseDesktopIceReply,
  type RemoteDesktopVideoSettings,
  remoteDesktopVideoSettingsWire,
} from 'tamber-shared/remote-desktop/video-path'
import { CodedError, errorCode, errorMessage } from '@/lib/coded-error'
import type { ViewerCommand } from '../viewer/viewer-messages'
import type { DesktopIceServer } from './ice-servers'
import type { DesktopRequester } from './viewer-session'

interface CurrentViewing {
  lease: RemoteDesktopLease
  capabilities: RemoteDesktopCapabilities
  settings: RemoteDesktopVideoSettings
}
export interface ViewerMediaDeps {
  current: () => CurrentViewing | null
  send: (command: ViewerCommand) => void
  request: DesktopRequester
  loadIce: (attemptId: string) => Promise<DesktopIceServer[]>
  onAttempt?: (attemptId: string) => void
  onOfferStart?: (lease: RemoteDesktopLease) => void
  onOfferSettled?: (lease: RemoteDesktopLease) => void
  /** Not called when the computer merely was not ready yet. */
  onOfferFailure?: (error: unknown) => void
}

interface Attempt extends CurrentViewing {
  attemptId: string
  isLive: () => boolean
}

/** Another attempt at the same viewing would end the same way. */
const FINAL = [
  ...['DESKTOP_AUDIO_UNAVAILABLE', 'DESKTOP_SCREEN_PERMISSION_REQUIRED', 'DESKTOP_DISABLED'],
  ...['DESKTOP_STOPPED', 'DESKTOP_LEASE_EXPIRED'],
]

/** Carries what viewer page and computer have to tell each other before video flows between them. */
export class RemoteDesktopViewerMedia {
  private readonly deps: ViewerMediaDeps
  private attempt: string | null = null
  /**
   * Counted up by reset, so that work begun earlier stays dead even if the same attempt id comes
   * again.
   */
  private generation = 0

  constructor(deps: ViewerMediaDeps) {
    this.deps = deps
  }

  get attemptId(): string | null {
    return this.attempt
  }
  matches(attemptId: unknown): boolean {
    return this.attempt !== null && this.attempt === attemptId
  }
  /** Whatever is still on its way reaches the page no more. */
  reset(): void {
    this.attempt = null
    this.generation += 1
  }

  /** False for messages that are not about video. */
  async handle(message: Record<string, unknown>): Promise<boolean> {
    const { type, epoch, attemptId } = message
    if (type !== 'iceConfig' && type !== 'offer' && type !== 'ice') return false
    const viewing = this.deps.current()
    // Still true, because the message is about video: one with a stale epoch or a malformed id is
    // used up here without a reply.
    if (!viewing || epoch !== viewing.lease.lease || !isDesktopAttemptId(attemptId)) return true
    if (type !== 'ice') {
      this.attempt = attemptId
      this.deps.onAttempt?.(attemptId)
    }
    // Copied on arrival, so that isLive can compare it with the field's later value.
    const { generation } = this
    const isLive = () =>
      generation === this.generation &&
      this.attempt === attemptId &&
      this.deps.current()?.lease.lease === viewing.lease.lease
    const attempt = { ...viewing, attemptId, isLive }
    if (type === 'iceConfig') await this.sendServers(attempt)
    else if (type === 'offer') await this.carryOffer(attempt, message.sdp)
    else await this.exchange(attempt, message)
    return true
  }

  private reply({ isLive, lease, attemptId }: Attempt, command: ViewerCommand): void {
    // Object.assign writes epoch and attemptId into the command itself, so callers pass a fresh
    // object each time.
    if (isLive()) this.deps.send(Object.assign(command, { epoch: lease.lease, attemptId }))
  }

  private async sendServers(attempt: Attempt): Promise<void> {
    try {
      const iceServers = await this.deps.loadIce(attempt.attemptId)
      this.reply(attempt, { type: 'iceConfig', iceServers })
    } catch (error) {
      // A failed load rejects `handle` only while its attempt is live; after that nobody waits for
      // the servers.
      if (attempt.isLive()) throw error
    }
  }

  private async carryOffer(attempt: Attempt, sdp: unknown): Promise<void> {
    // Returns before onOfferStart, so an unfit sdp causes neither a start nor a settled call.
    if (typeof sdp !== 'string' || sdp.length > MAX_SDP_CHARS) return
    const { lease, capabilities, settings, attemptId } = attempt
    const { deps } = this
    deps.onOfferStart?.(lease)
    try {
      const answer = await deps.request(
        {
          op: 'offer',
          lease: lease.lease,
          sdp,
          ...(capabilities.trickleIce && { attemptId }),
          cursorOverlay: capabilities.cursorOverlay === true,
          ...(capabilities.videoSettings && { settings: remoteDesktopVideoSettingsWire(settings) }),
        },
        requireLive(attempt),
      )
      this.reply(attempt, { type: 'answer', sdp: String((answer as { sdp?: unknown } | null)?.sdp ?? '') })
    } catch (error) {
      // Code and message are searched as one text, so a known code is found in either. A pending
      // capture is told to the page but kept from onOfferFailure, and `retry` is false only for
      // the codes in FINAL.
      const text = `${errorCode(error)} ${errorMessage(error)}`
      const capturePending = text.includes('DESKTOP_CAPTURE_PENDING')
      this.reply(attempt, { type: 'fallback', retry: !FINAL.some((code) => text.includes(code)), capturePending })
      if (attempt.isLive() && !capturePending) deps.onOfferFailure?.(error)
    } finally {
      // Runs whether the offer was answered or failed, and also for an attempt that is no longer
      // live.
      deps.onOfferSettled?.(lease)
    }
  }

  private async exchange(attempt: Attempt, message: Record<string, unknown>): Promise<void> {
    const { after, exchangeId, candidates } = message
    const { lease, capabilities, attemptId } = attempt
    const isValid = isDesktopIceCursor(after) && Number.isSafeInteger(exchangeId)
    // Nothing goes back to the page in these cases, unlike a request that fails, which is answered
    // with `error`.
    if (!this.matches(attemptId) || !capabilities.trickleIce || !isValid) return
    const exchange = { type: 'ice', exchangeId: exchangeId as number } as const
    try {
      const request = {
        ...({ op: 'ice', lease: lease.lease, attemptId, after } as const),
        candidates: parseDesktopIceCandidates(candidates),
      }
      const reply = parseDesktopIceReply(await this.deps.request(request, requireLive(attempt)))
      // A reply that names another attempt is dropped, not turned into an error.
      if (reply.attemptId === attemptId)
        this.reply(attempt, { ...exchange, next: reply.next, complete: reply.complete, candidates: reply.candidates })
    } catch {
      this.reply(attempt, { ...exchange, error: true })
    }
  }
}

const requireLive =
  ({ isLive }: Attempt) =>
  () => {
    // Handed to the requester as a check. If it makes the request fail, the catch in carryOffer or
    // exchange takes over, and `reply` then stays silent because the attempt is dead.
    if (!isLive()) throw new CodedError('DESKTOP_VIDEO_STOPPED')
  }
