/**
 * Turns a window's height and top inset into two resting heights for a sheet, then follows a drag
 * and picks where the sheet settles. Both drag functions pass their heights through one rounding
 * helper, so they agree on whole points. They are worklets, and so is the helper, because they
 * call it.
 */
const DEFAULT_SCREEN_HEIGHT = 812
const MIN_SHEET_HEIGHT = 320
const MIN_TOP_GAP = 64
const GAP_BELOW_INSET = 12
const HALF_RATIO = 0.56
/** Dragged below this share of the half height, the sheet closes. */
export const CONTEXT_SHEET_DISMISS_RATIO = 0.62

export type ContextSheetSnap = 'half' | 'full'
export interface ContextSheetHeights {
  half: number
  full: number
}

export function computeContextSheetSnapHeights(window: {
  screenHeight: number
  safeAreaTopInset: number
}): ContextSheetHeights {
  const screen =
    window.screenHeight > 0 && Number.isFinite(window.screenHeight) ? window.screenHeight : DEFAULT_SCREEN_HEIGHT
  const top = window.safeAreaTopInset >= 0 && Number.isFinite(window.safeAreaTopInset) ? window.safeAreaTopInset : 0
  // An inset of 60 makes the gap 72 instead of 64. On a low screen the minimum wins: 300 gives
  // 320, more than the screen itself.
  const full = Math.max(MIN_SHEET_HEIGHT, Math.round(screen - Math.max(MIN_TOP_GAP, top + GAP_BELOW_INSET)))
  const half = Math.min(full, Math.max(MIN_SHEET_HEIGHT, Math.round(screen * HALF_RATIO)))
  return { half, full }
}

/**
 * Keeps 1 ≤ half ≤ full after rounding, whatever order the heights came in.
 */
function wholeHeights(heights: ContextSheetHeights): ContextSheetHeights {
  'worklet'
  const half = Math.max(1, Math.round(heights.half))
  return { half, full: Math.max(half, Math.round(heights.full)) }
}

export function applyContextSheetDrag(drag: {
  heights: ContextSheetHeights
  startHeight: number
  translationY: number
}): number {
  'worklet'
  const { full } = wholeHeights(drag.heights)
  return Math.min(full, Math.max(0, Math.round(drag.startHeight - drag.translationY)))
}

/** Where a sheet goes when it is let go; how fast it was moved does not matter. */
export function settleContextSheetDrag(drag: {
  draggedHeight: number
  heights: ContextSheetHeights
}): ContextSheetSnap | 'dismiss' {
  'worklet'
  const { half, full } = wholeHeights(drag.heights)
  if (drag.draggedHeight < half * CONTEXT_SHEET_DISMISS_RATIO) return 'dismiss'
  // Where both heights coincide, as at 320 and 320, a sheet that is not dismissed settles as full.
  if (full <= half || drag.draggedHeight >= (half + full) / 2) return 'full'
  return 'half'
}
