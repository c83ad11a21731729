import {
  type AdaptiveWindow,
  controlRegion,
  type WindowDivision,
  type WindowRect,
  windowDivision,
} from '@/ui/window/window-geometry'
import type { DeviceSkin } from './skins'

const MIN_SIDE = 160

/** The two halves of a phone that stands half open like a small laptop. */
export function foldDesktopRegion(window: AdaptiveWindow): WindowDivision | null {
  const division = window.width < window.height ? windowDivision(window) : null
  const isUsable = ({ width, height }: WindowRect) => Math.min(width, height) >= MIN_SIDE
  return division?.axis === 'horizontal' && isUsable(division.first) && isUsable(division.second) ? division : null
}

export interface FoldDesktopLayout {
  /** For the computer's picture. */
  media: WindowRect
  controls: WindowRect
}

/** What something at the lower edge covers, such as the phone's keyboard, is left to it. */
export function foldDesktopLayout(window: AdaptiveWindow, coveredBottom = 0): FoldDesktopLayout | null {
  const division = foldDesktopRegion(window)
  if (!division) return null
  const limit = window.height - Math.max(0, coveredBottom)
  const above = (rect: WindowRect, least: number) => ({
    ...rect,
    height: Math.max(least, Math.min(rect.height, limit - rect.y)),
  })
  return { media: above(division.first, 1), controls: above(controlRegion(window), 0) }
}

interface Parts {
  x: number
  y: number
  width: number
  height: number
}
const drawnAt = (x: number, y: number, width: number, height: number): Parts => ({
  ...{ x: x / 1536, y: y / 1024, width: width / 1536, height: height / 1024 },
})

/** Where the window for the screen lies in the picture of each case. */
export const DISPLAY_OPENINGS: Record<Exclude<DeviceSkin, 'macbook'>, Parts> = {
  classic: drawnAt(170, 144, 1197, 617),
  compact: drawnAt(70, 67, 1398, 781),
  edge: drawnAt(67, 68, 1404, 886),
  macii: { x: 0.072, y: 0.082, width: 0.856, height: 0.73 },
  powerbook: { x: 0.08, y: 0.11, width: 0.84, height: 0.765 },
  thinkpad: { x: 0.07, y: 0.107, width: 0.86, height: 0.805 },
}
const VIEWPORTS: Record<Exclude<DeviceSkin, 'macbook'>, Parts> = {
  ...DISPLAY_OPENINGS,
  classic: { x: 0.065, y: 0.08, width: 0.87, height: 0.76 },
  compact: { x: 0.04, y: 0.065, width: 0.92, height: 0.8 },
  edge: { x: 0.025, y: 0.05, width: 0.95, height: 0.9 },
}
const FLAT_ASPECT = 1.54

/** The place of the computer's screen within its drawn case. */
export function retroDesktopViewport(
  region: WindowRect,
  skin: DeviceSkin = 'classic',
  bounds: WindowRect = region,
  aspect?: number,
): WindowRect {
  if (skin === 'macbook') return { ...region, height: Math.min(region.height, region.width / FLAT_ASPECT) }
  const opening = VIEWPORTS[skin]
  const left = Math.max(bounds.x, region.x + opening.x * region.width)
  const top = Math.max(bounds.y, region.y + opening.y * region.height)
  const right = Math.min(bounds.x + bounds.width, region.x + (opening.x + opening.width) * region.width)
  const bottom = Math.min(bounds.y + bounds.height, region.y + (opening.y + opening.height) * region.height)
  const free = { x: left, y: top, width: Math.max(0, right - left), height: Math.max(0, bottom - top) }
  if (!aspect || !Number.isFinite(aspect) || aspect < 0) return free
  const width = Math.min(free.width, free.height * aspect)
  const height = width / aspect
  return { x: free.x + (free.width - width) / 2, y: free.y + (free.height - height) / 2, width, height }
}

export const DECK_RAIL = 44
export const WELL_PADDING = 6
const MIN_CONTROL = 52
const CLASSIC_KEYS = { columns: 13, rows: 5, gap: 5 }

const CLASSIC_WELL = drawnAt(58, 179, 1429, 415)
const WELLS: Partial<Record<DeviceSkin, Parts>> = {
  macii: drawnAt(48, 169, 1442, 471),
  powerbook: drawnAt(71, 148, 1404, 412),
  thinkpad: drawnAt(62, 153, 1420, 440),
}
/** Where the keys lie in the picture of the lower half. */
export const deckWell = (skin: DeviceSkin): Parts => WELLS[skin] ?? CLASSIC_WELL

/** Width over height of what is drawn below the keys. */
const CLASSIC_CONTROL = 173 / 107
export const CONTROL_ASPECT: Partial<Record<DeviceSkin, number>> & { classic: number } = {
  ...{ classic: CLASSIC_CONTROL, macii: 385 / 223, powerbook: 64 / 73, thinkpad: 4.22 },
}

export interface SafeInsets {
  top: number
  bottom: number
  left: number
  right: number
}

/** The keys as square as the room allows, and below them what is left for the hand to point with. */
export function retroDeckLayout(
  size: { width: number; height: number },
  skin: DeviceSkin,
  safeInsets: SafeInsets,
  bottomReserve: number,
) {
  const drawn = deckWell(skin)
  const x = Math.max(safeInsets.left, size.width * drawn.x)
  const right = Math.max(safeInsets.right, size.width * (1 - drawn.x - drawn.width))
  const width = Math.max(0, size.width - x - right)
  const y = DECK_RAIL + safeInsets.top
  const below = safeInsets.bottom + bottomReserve
  const { columns, rows, gap } = CLASSIC_KEYS
  const key = (width - 2 * WELL_PADDING - (columns - 1) * gap) / columns
  const square = key * rows + (rows - 1) * gap + 2 * WELL_PADDING
  const height = Math.max(0, Math.min(square, size.height - y - below - MIN_CONTROL))
  return {
    well: { x, y, width, height },
    control: { y: y + height, height: Math.max(0, size.height - below - y - height) },
  }
}
