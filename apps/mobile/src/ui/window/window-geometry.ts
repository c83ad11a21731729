/*
 * Works out which parts of a window are free for controls and headers, given its insets, folds and
 * cameras. The safe rectangle comes first; a fold splits it in two, dialogs take the second part,
 * and cameras then cut pieces off that. With a keyboard open, the same steps may be run again for
 * the part above the fold. The header functions instead look for regions in the top trailing
 * corner and decide whether a row fits beside them. Everything is calculated from the arguments,
 * and no window passed in is changed.
 */
import { navigationChrome, spacing } from '@/theme/tokens'

export interface WindowRect {
  x: number
  y: number
  width: number
  height: number
}

/** A part of the window that a fold or a camera takes. */
export interface WindowRegion extends WindowRect {
  kind: 'division' | 'occlusion'
}

export interface AdaptiveWindow {
  width: number
  height: number
  insets: { top: number; right: number; bottom: number; left: number }
  regularWidth: boolean
  regularHeight: boolean
  /** "none", or the edge at which the window has a system bar of its own. */
  barEdge: string
  regions: WindowRegion[]
  reservedRegionsSupported: boolean
}

export interface WindowDivision {
  axis: 'vertical' | 'horizontal'
  first: WindowRect
  second: WindowRect
}

export interface TopRowPlacement {
  top: number
  left: number
  right: number
  /** The row stands in the status bar's band. */
  sharedStatusRow: boolean
}

/** A fold must cross this share of the window to divide it. */
const DIVIDING_SHARE = 0.8
/** Below this height a region above the keyboard holds no dialog. */
const USABLE_HEIGHT = 140

/**
 * A NaN would make later comparisons false without any error, so broken regions are sorted out
 * before they are measured.
 */
const isFinitePlace = (rect: WindowRect) => [rect.x, rect.y, rect.width, rect.height].every(Number.isFinite)
const area = (rect: WindowRect) => rect.width * rect.height
const hasArea = (rect: WindowRect) => isFinitePlace(rect) && rect.width > 0 && rect.height > 0
/**
 * Length shared by two spans: zero when they only touch, negative when they lie apart. Spans 0 to
 * 100 and 90 to 120 share 10.
 */
const overlap = (a: number, aSize: number, b: number, bSize: number) => Math.min(a + aSize, b + bSize) - Math.max(a, b)
const overlaps = (a: WindowRect, b: WindowRect) =>
  overlap(a.x, a.width, b.x, b.width) > 0 && overlap(a.y, a.height, b.y, b.height) > 0

/**
 * Insets larger than the window give a size of 0, not a negative one.
 */
export function safeWindowRect({ width, height, insets }: AdaptiveWindow): WindowRect {
  return {
    x: insets.left,
    y: insets.top,
    width: Math.max(0, width - insets.left - insets.right),
    height: Math.max(0, height - insets.top - insets.bottom),
  }
}

/** The two parts that a fold or hinge leaves of the window. */
export function windowDivision(window: AdaptiveWindow): WindowDivision | null {
  const safe = safeWindowRect(window)
  // The first region that divides the window decides; later folds are not looked at.
  for (const region of window.regions) {
    // A width or height of 0 is let through, since a hinge may take no room and still divide the
    // window.
    if (region.kind !== 'division' || !isFinitePlace(region) || region.width < 0 || region.height < 0) continue
    const right = region.x + region.width
    const bottom = region.y + region.height
    const crossesHeight = overlap(region.y, region.height, safe.y, safe.height) >= DIVIDING_SHARE * safe.height
    // Both comparisons are strict, so there is something left on each side. A fold at x = 400, 20
    // wide, in a safe width of 800 gives parts of 400 and 380.
    if (region.height > 0 && crossesHeight && region.x > safe.x && right < safe.x + safe.width) {
      return {
        axis: 'vertical',
        first: { ...safe, width: region.x - safe.x },
        second: { ...safe, x: right, width: safe.x + safe.width - right },
      }
    }
    const crossesWidth = overlap(region.x, region.width, safe.x, safe.width) >= DIVIDING_SHARE * safe.width
    if (region.width > 0 && crossesWidth && region.y > safe.y && bottom < safe.y + safe.height) {
      return {
        axis: 'horizontal',
        first: { ...safe, height: region.y - safe.y },
        second: { ...safe, y: bottom, height: safe.y + safe.height - bottom },
      }
    }
  }
  return null
}

/** The largest piece of the rectangle that none of the regions touches. */
export function avoidReservedRegions(rect: WindowRect, regions: WindowRegion[]): WindowRect {
  // Each region cuts the piece that the ones before it left, so their order can matter. One that
  // no longer overlaps that piece costs nothing, and with no overlap at all the rectangle itself
  // is returned.
  let free = rect
  for (const region of regions) if (hasArea(region) && overlaps(free, region)) free = largestPieceBeside(free, region)
  return free
}

/**
 * Compares four strips: above and below at full width, left and right at full height. Only a
 * strictly larger one replaces the choice so far, so equals go to the earlier in that order. A
 * strip with no room has size 0, which also covers a region that reaches past the rectangle.
 */
function largestPieceBeside(rect: WindowRect, taken: WindowRect): WindowRect {
  const right = taken.x + taken.width
  const bottom = taken.y + taken.height
  const above = { ...rect, height: Math.max(0, taken.y - rect.y) }
  const below = { ...rect, y: bottom, height: Math.max(0, rect.y + rect.height - bottom) }
  const left = { ...rect, width: Math.max(0, taken.x - rect.x) }
  const beyond = { ...rect, x: right, width: Math.max(0, rect.x + rect.width - right) }
  let largest = above
  for (const piece of [below, left, beyond]) if (area(piece) > area(largest)) largest = piece
  return largest
}

/** Where dialogs and other controls may stand. */
export function controlRegion(window: AdaptiveWindow): WindowRect {
  // The second part is the lower one for a fold across and the right one for an upright fold.
  const free = windowDivision(window)?.second ?? safeWindowRect(window)
  return avoidReservedRegions(
    free,
    window.regions.filter((region) => region.kind === 'occlusion'),
  )
}

/**
 * Prefers the usual control region, cut off at the keyboard's top, and turns to the part above a
 * horizontal fold only when too little height is left.
 */
export function keyboardControlRegion(window: AdaptiveWindow, keyboardHeight: number): WindowRect {
  const limit = window.height - Math.max(0, keyboardHeight)
  // A region that starts below the keyboard's top gets height 0 and keeps its position.
  const clip = (rect: WindowRect) => ({ ...rect, height: Math.max(0, Math.min(rect.height, limit - rect.y)) })
  const region = clip(controlRegion(window))
  const division = windowDivision(window)
  // An upright fold offers no higher part to move to, so the clipped region stands however low it
  // is.
  if (region.height >= USABLE_HEIGHT || division?.axis !== 'horizontal') return region
  // The upper part is described as a window whose bottom inset reaches up to the fold: 1000 - 0 -
  // 490 = 510. The fold itself must be left out, and cameras stay in so that they are still
  // avoided.
  const upperPart: AdaptiveWindow = {
    ...window,
    insets: { ...window.insets, bottom: window.height - division.first.y - division.first.height },
    regions: window.regions.filter((entry) => entry.kind !== 'division'),
  }
  const upper = clip(controlRegion(upperPart))
  // When the upper part is no taller, controls stay where they were.
  return upper.height > region.height ? upper : region
}

/**
 * Only regions that start exactly at the top and reach the right edge count; a camera in the
 * middle does not.
 */
const trailingStatusRegions = (window: AdaptiveWindow) =>
  window.regions.filter(
    (region) => region.kind === 'occlusion' && region.y === 0 && region.x + region.width >= window.width,
  )

/** Places a row of header controls, beside the status icons where a wide window has room there. */
export function floatingTopRow(window: AdaptiveWindow, rowHeight: number): TopRowPlacement {
  const { insets, width } = window
  const left = insets.left + spacing.md
  const right = insets.right + spacing.md
  // With a bar edge reported, the row does not look for status regions and keeps at least the
  // medium spacing from the top.
  if (window.barEdge !== 'none') return { top: Math.max(insets.top, spacing.md), left, right, sharedStatusRow: false }
  const below: TopRowPlacement = { top: insets.top, left, right, sharedStatusRow: false }
  const status = trailingStatusRegions(window)
  // The row ends one medium spacing above the lower end of the top inset.
  const top = insets.top - rowHeight - spacing.md
  if (!window.reservedRegionsSupported || !window.regularWidth || status.length === 0 || top < spacing.md) return below
  // The margin is measured from the leftmost status region, so the row clears all of them.
  const sharedRight = Math.max(right, width - Math.min(...status.map((region) => region.x)) + spacing.sm)
  const row = { x: left, y: top, width: width - left - sharedRight, height: rowHeight }
  // The status regions are left out because the right margin already keeps clear of them.
  const blocked = window.regions.some((region) => !status.includes(region) && hasArea(region) && overlaps(region, row))
  // A row 44 high needs at least 220 of width, or it goes below the band.
  if (row.width < 5 * rowHeight || blocked) return below
  return { top, left, right: sharedRight, sharedStatusRow: true }
}

/**
 * A height of 0 counts as not sharing, as does a header that reaches a full navigation target
 * below the inset.
 */
const sharesStatusRow = (headerHeight: number, topInset: number) =>
  headerHeight > 0 && headerHeight < topInset + navigationChrome.target

/** The width that a header in the status bar's band keeps free for the status icons. */
export function sharedStatusRowTrailingReserve(window: AdaptiveWindow, headerHeight: number): number {
  if (!sharesStatusRow(headerHeight, window.insets.top)) return 0
  if (!window.reservedRegionsSupported || window.barEdge !== 'none') return 0
  const status = trailingStatusRegions(window)
  if (status.length === 0) return 0
  // A status region starting at 700 in a window 800 wide reserves 100 plus the large spacing.
  return Math.max(0, window.width - Math.min(...status.map((region) => region.x)) + spacing.lg)
}

/**
 * Returns undefined when the band is not shared, which keeps that case apart from a real top of 0.
 */
export function sharedStatusRowDrawerTop(headerHeight: number, topInset: number): number | undefined {
  if (!sharesStatusRow(headerHeight, topInset)) return undefined
  return Math.max(0, headerHeight - navigationChrome.target - spacing.md - spacing.lg)
}
