/*
 * Scrolls a list until an anchored row stands where it should, with at most one try per frame,
 * because the offset it needs can shift while rows are being measured. begin only stores the wish.
 * requestCorrection starts the loop, which asks for frame after frame until the offset fits or the
 * limits run out. Both ways end in onSettled, while stop drops the wish without it.
 */
import type { Clock } from '@/lib/clock'
import type { Frames } from './frames'
import { type MobileHistoryAnchor, resolveMobileHistoryAnchorOffset } from './history-anchor'
import { MOBILE_ANCHOR_VERIFY_TOLERANCE } from './scroll-decisions'

const RESTORE_MS = 1500
/** A busy phone may need longer than that to draw the rows at all. */
const MIN_FRAMES = 10
const MAX_CORRECTIONS = 20

interface PlaceRestoringHost {
  layout(): Parameters<typeof resolveMobileHistoryAnchorOffset>[1] | null
  offsetY(): number
  mayPosition(): boolean
  scrollTo(offsetY: number): void
  /** The row is in its place, or cannot come there. */
  onSettled(): void
  clock: Clock
  frames: Frames
}

/** Brings a row to its place on screen, and again while the rows around it are still being measured. */
export class PlaceRestoring {
  private readonly host: PlaceRestoringHost
  private wanted: { anchor: MobileHistoryAnchor; expires: number; frames: number; corrections: number } | null = null
  private frame: number | null = null

  constructor(host: PlaceRestoringHost) {
    this.host = host
  }

  get isActive(): boolean {
    return this.wanted !== null
  }

  begin(anchor: MobileHistoryAnchor): void {
    this.wanted = { anchor, expires: this.host.clock.now() + RESTORE_MS, frames: 0, corrections: 0 }
  }
  stop(): void {
    this.wanted = null
  }
  dispose(): void {
    if (this.frame !== null) this.host.frames.cancel(this.frame)
  }

  /**
   * Stays silent while nothing is wanted or the target can't be worked out yet.
   */
  finishOnArrival(): void {
    const target = this.target()
    if (target === undefined || Math.abs(this.host.offsetY() - target) > MOBILE_ANCHOR_VERIFY_TOLERANCE) return
    this.settle()
  }

  requestCorrection(): void {
    const { host } = this
    // One frame at a time: calls made while one is pending add nothing.
    if (!host.mayPosition() || !this.wanted || this.frame !== null) return
    this.frame = host.frames.request(() => {
      this.frame = null
      const { wanted } = this
      // Things may have changed since the frame was requested. The loop ends here, and a wish that
      // remains needs another requestCorrection to go on.
      if (!wanted || !host.mayPosition()) return
      // Both limits must be passed: after 2000 ms with 4 earlier frames it goes on, after 1600 ms
      // with 10 it gives up.
      const isLate = host.clock.now() > wanted.expires && wanted.frames >= MIN_FRAMES
      wanted.frames++
      if (isLate || wanted.corrections >= MAX_CORRECTIONS) {
        this.settle()
        return
      }
      const target = this.target()
      if (target !== undefined) {
        wanted.corrections++
        host.scrollTo(target)
        this.finishOnArrival()
      }
      this.requestCorrection()
    })
  }

  private settle(): void {
    this.wanted = null
    this.host.onSettled()
  }

  private target(): number | undefined {
    const layout = this.wanted && this.host.layout()
    return this.wanted && layout ? resolveMobileHistoryAnchorOffset(this.wanted.anchor, layout) : undefined
  }
}
