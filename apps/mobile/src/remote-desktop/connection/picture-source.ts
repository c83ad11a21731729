/*
 * Delivers the computer's picture, either as live video through the media object or as JPEG stills
 * fetched one by one, and publishes transport figures for both. The flag isVideoLive decides
 * between the two: while it is set, stills are neither requested nor passed on, and the figures
 * come from the video's own reports. A viewing starts with begin, which also starts the count for
 * the stills. A restart drops the media and falls back to stills until video is reported live
 * again. Answers that arrive late are checked against the session's current lease before they
 * count.
 */
import { isRemoteDesktopCursor, MAX_FRAME_CHARS, type RemoteDesktopLease } from 'tamber-shared/remote-desktop/protocol'
import { errorCode, errorMessage } from '@/lib/coded-error'
import { createStore, type ReadableStore } from '@/lib/store'
import type { ViewerNews } from '../viewer/viewer-messages'
import { RemoteDesktopViewerMedia } from '../viewing/viewer-media'
import type { ConnectionParts, VideoQuality } from './desktop-state'

/**
 * A null rate or latency means that there is no current figure, which is different from zero. The
 * field at is the clock time at which the figures were taken.
 */
export interface NetworkStats {
  transport: 'screenshots' | 'video' | 'direct' | 'relay'
  bytesPerSecond: number | null
  latencyMs: number | null
  at: number
}

/** Figures from before this say nothing of now. */
const FRESH_MS = 5_000

interface PictureSourceOptions {
  onFailure: (error: unknown) => void
  /** The picture has come, so whatever was wrong has passed. */
  onPicture: () => void
}

/** How the computer's picture and sound come: as live video where that works, else as still pictures. */
export class PictureSource {
  readonly stats: ReadableStore<NetworkStats | null>
  private readonly measured = createStore<NetworkStats | null>(null)
  private readonly parts: ConnectionParts
  private readonly options: PictureSourceOptions
  private readonly media: RemoteDesktopViewerMedia
  private isVideoLive = false
  private hasSoundFailed = false
  /**
   * The lease whose still is being fetched. It holds the lease rather than a flag, so that a new
   * viewing can ask at once while the old request is still open.
   */
  private framingFor: string | null = null
  /**
   * Tally of the stills: bytes received since the start of the interval, then the latency and
   * arrival time of the latest one. While at is 0, no still has come yet.
   */
  private counted = { since: 0, bytes: 0, latencyMs: 0, at: 0 }

  constructor(parts: ConnectionParts, options: PictureSourceOptions) {
    this.parts = parts
    this.options = options
    this.stats = this.measured
    const { deps, session, state } = parts
    this.media = new RemoteDesktopViewerMedia({
      // Read anew on each call, so a changed quality or sound wish is seen without building the
      // media object again. Null when there is no viewing or its capabilities are not known.
      current: () => {
        const { lease } = session
        const { capabilities, quality } = state.get()
        return lease && capabilities ? { lease, capabilities, settings: { fps: 30, quality, audio: this.audio } } : null
      },
      ...{ send: deps.post, request: deps.request, loadIce: deps.loadIce },
      onOfferFailure: (error) => this.goOnWithoutSound(error),
    })
  }

  /** The page begins to show a viewing. */
  begin({ lease: epoch, display: { width, height } }: RemoteDesktopLease): void {
    const { deps, state, clock } = this.parts
    const trickleIce = state.get().capabilities?.trickleIce === true
    const reshapes = deps.subject?.handoff !== undefined || deps.subject?.screen !== undefined
    // With at back at 0, measure publishes nothing until the first still of this viewing has
    // arrived.
    this.counted = { since: clock.now(), bytes: 0, latencyMs: 0, at: 0 }
    deps.post({ type: 'init', epoch, width, height, trickleIce, reshapes, audio: this.audio })
  }
  /**
   * Clears what belongs to one viewing without posting to the page or changing the status. A sound
   * failure is forgotten too, so the next viewing tries sound again.
   */
  reset(): void {
    this.media.reset()
    this.isVideoLive = false
    this.hasSoundFailed = false
    this.measured.set(null)
  }
  /** The video comes anew, in another size or with other wishes. */
  restart(size?: { width: number; height: number; restore: boolean }): void {
    if (!this.parts.session.lease) return
    this.media.reset()
    // Lets pollFrame work again, so stills can fill the gap until the video is back.
    this.setVideoLive(false)
    this.parts.deps.post({ type: 'videoSettings', audio: this.audio, ...size })
  }

  /** In force at once. */
  setQuality(quality: VideoQuality): void {
    // Has to be stored before the restart, because the media object reads the quality from the
    // state.
    this.parts.state.set((state) => ({ ...state, quality }))
    this.restart()
  }
  /** The choice was stored before. */
  changeSound(): void {
    // Cleared before the restart, since the audio getter stays false as long as the failure is
    // noted.
    this.hasSoundFailed = false
    this.parts.state.set((state) => ({ ...state, notice: null }))
    this.restart()
  }

  /**
   * The flag changes in any case, the visible status only during a viewing, so a late call cannot
   * show an ended one as live.
   */
  setVideoLive(isLive: boolean): void {
    const { session, state } = this.parts
    this.isVideoLive = isLive
    if (session.lease) state.set((now) => ({ ...now, status: isLive ? 'live' : 'compatibility' }))
  }
  handleMedia(news: ViewerNews): void {
    void this.media.handle({ ...news }).catch(this.options.onFailure)
  }
  noteVideo({ transport, bytesPerSecond, latencyMs }: Extract<ViewerNews, { type: 'networkStats' }>): void {
    // A report that comes after the video has stopped is dropped, or it would pass for the figures
    // of the stills.
    if (this.isVideoLive) this.measured.set({ transport, bytesPerSecond, latencyMs, at: this.parts.clock.now() })
  }

  /** Once a second. */
  measure(): void {
    if (!this.parts.session.lease) return
    const now = this.parts.clock.now()
    const last = this.measured.get()
    if (this.isVideoLive) {
      // Figures taken at 10,000 are blanked once the clock passes 15,000. The null check keeps
      // this from writing to the store again every second.
      if (last && last.bytesPerSecond !== null && now - last.at > FRESH_MS)
        this.measured.set({ ...last, bytesPerSecond: null, latencyMs: null })
      return
    }
    const { since, bytes, latencyMs, at } = this.counted
    // Nothing to report before the first still, and an interval of no length would divide by zero.
    if (at === 0 || now <= since) return
    const isFresh = now - at <= FRESH_MS
    // 30,000 bytes in 1,500 ms give 20,000 bytes per second.
    const bytesPerSecond = (bytes * 1_000) / (now - since)
    this.measured.set({ transport: 'screenshots', bytesPerSecond, latencyMs: isFresh ? latencyMs : null, at: now })
    // Only the bytes start again from zero. Latency and arrival time carry over, so a quiet
    // interval shows a rate of 0 but keeps its latency while that is fresh.
    this.counted = { since: now, bytes: 0, latencyMs, at }
  }

  /** One still picture at a time, and none while there is video. */
  async pollFrame(): Promise<void> {
    const { session, deps, state, clock } = this.parts
    const { lease } = session
    if (!lease || this.isVideoLive || this.framingFor === lease.lease) return
    this.framingFor = lease.lease
    const cursorOverlay = state.get().capabilities?.cursorOverlay === true
    const askedAt = clock.now()
    try {
      const reply = await deps.request({ op: 'frame', lease: lease.lease, cursorOverlay })
      const { jpeg, cursor } = (reply ?? {}) as { jpeg?: unknown; cursor?: unknown }
      // A reply without a usable picture is passed over without an error, and a later call may ask
      // again.
      const isPicture = typeof jpeg === 'string' && jpeg.length <= MAX_FRAME_CHARS
      // The viewing may have changed or video may have begun during the request, and then this
      // still is out of date.
      if (session.lease === lease && !this.isVideoLive && isPicture) {
        this.options.onPicture()
        const now = clock.now()
        // Four base64 characters carry three bytes, so 40,000 characters count as 30,000 bytes.
        // The start of the interval stays as it was.
        Object.assign(this.counted, {
          bytes: this.counted.bytes + (jpeg.length * 3) / 4,
          latencyMs: now - askedAt,
          at: now,
        })
        // An unrecognised cursor is left out of the message while the picture still goes through.
        // Null is a valid answer and is passed on.
        const known = cursor === null || isRemoteDesktopCursor(cursor)
        deps.post({ type: 'frame', jpeg, ...(known && { cursor }) })
      }
    } catch (error) {
      if (session.lease === lease) this.options.onFailure(error)
    }
    // A newer viewing may have put its own lease here meanwhile, and that must stay.
    if (this.framingFor === lease.lease) this.framingFor = null
  }

  /**
   * Needs all three: a computer that offers sound, a user who wants it, and no failure since the
   * last reset or change of the sound setting.
   */
  private get audio(): boolean {
    const { deps, state } = this.parts
    return state.get().capabilities?.systemAudio === true && deps.preferences().audio && !this.hasSoundFailed
  }

  /** A computer that cannot record its sound still has a moving picture. */
  private goOnWithoutSound(error: unknown): void {
    // The code may stand in the error's code or only in its message, so both are searched. With
    // sound already off there is nothing to give up, which also prevents repeated restarts.
    if (!`${errorCode(error)} ${errorMessage(error)}`.includes('DESKTOP_AUDIO_UNAVAILABLE') || !this.audio) return
    // Set before the restart, which posts the audio wish and would otherwise ask for sound again.
    this.hasSoundFailed = true
    this.parts.state.set((state) => ({ ...state, notice: 'audioUnavailable' }))
    this.restart()
  }
}
