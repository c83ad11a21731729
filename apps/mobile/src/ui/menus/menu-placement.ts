import type { WindowRect } from '../window/window-geometry'

const GAP = 4
const MARGIN = 8

/** Below the trigger where it fits, else above; never past the edges of what controls may use. */
export function placeMenu(trigger: WindowRect, menu: { width: number; height: number }, region: WindowRect) {
  const left = Math.max(
    region.x + MARGIN,
    Math.min(
      trigger.x + trigger.width / 2 > region.x + region.width / 2 ? trigger.x + trigger.width - menu.width : trigger.x,
      region.x + region.width - menu.width - MARGIN,
    ),
  )
  const below = trigger.y + trigger.height + GAP
  const roomBelow = region.y + region.height - MARGIN - below
  const roomAbove = trigger.y - GAP - region.y - MARGIN
  if (menu.height <= roomBelow || roomBelow >= roomAbove) return { left, top: below, maxHeight: Math.max(0, roomBelow) }
  const height = Math.min(menu.height, roomAbove)
  return { left, top: trigger.y - GAP - height, maxHeight: roomAbove }
}
