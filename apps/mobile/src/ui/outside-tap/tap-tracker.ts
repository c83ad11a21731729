import type { ScreenTouch, ScreenTouchWatcher } from '@/platform/touch/screen-touches-types'

export const OUTSIDE_TAP_SLOP = 8
export const OUTSIDE_TAP_MAX_MS = 500

export interface OutsideTapTarget {
  contains(x: number, y: number): boolean
  onOutsideTap(): void
}

/** Tells a tap from a drag, a long press and a pinch, and tells those who were not under it. */
export class TapTracker implements ScreenTouchWatcher {
  private readonly targets = new Set<OutsideTapTarget>()
  private touch: { x: number; y: number; at: number; moved: boolean } | null = null

  register(target: OutsideTapTarget): () => void {
    this.targets.add(target)
    return () => void this.targets.delete(target)
  }

  start({ pageX, pageY, timestamp, fingers }: ScreenTouch): void {
    if (fingers > 1 && this.touch) this.touch.moved = true
    else this.touch = { x: pageX, y: pageY, at: timestamp, moved: fingers > 1 }
  }

  move(point: ScreenTouch): void {
    if (this.touch && this.distance(point) > OUTSIDE_TAP_SLOP) this.touch.moved = true
  }

  end(point: ScreenTouch): void {
    if (point.fingers > 0) return
    const touch = this.touch
    const isTap =
      touch &&
      !touch.moved &&
      this.distance(point) <= OUTSIDE_TAP_SLOP &&
      point.timestamp - touch.at <= OUTSIDE_TAP_MAX_MS
    this.touch = null
    if (!isTap) return
    // A copy: a target may leave, or another join, while these are told.
    for (const target of [...this.targets]) if (!target.contains(touch.x, touch.y)) target.onOutsideTap()
  }

  cancel(): void {
    this.touch = null
  }

  private distance({ pageX, pageY }: ScreenTouch): number {
    return this.touch ? Math.hypot(pageX - this.touch.x, pageY - this.touch.y) : 0
  }
}
