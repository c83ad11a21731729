import type { WindowRect } from '../window/window-geometry'

const GAP = 4
const MARGIN = 8

export type MenuSide = 'above' | 'below'

const room = (trigger: WindowRect, region: WindowRect) => ({
  above: Math.max(0, trigger.y - GAP - region.y - MARGIN),
  below: Math.max(0, region.y + region.height - MARGIN - trigger.y - trigger.height - GAP),
})

/** Below the trigger, unless the menu is cut there and has more room above. */
export function menuSide(trigger: WindowRect, height: number, region: WindowRect): MenuSide {
  const { above, below } = room(trigger, region)
  return height <= below || below >= above ? 'below' : 'above'
}

/** Centred on a trigger in the middle, else along its nearer edge; never past the edges of what controls may use. */
export function placeMenu(
  trigger: WindowRect,
  menu: { width: number; height: number },
  region: WindowRect,
  side: MenuSide,
) {
  const maxHeight = room(trigger, region)[side]
  const top = side === 'below' ? trigger.y + trigger.height + GAP : trigger.y - GAP - Math.min(menu.height, maxHeight)
  const offCentre = trigger.x + trigger.width / 2 - (region.x + region.width / 2)
  const share = Math.abs(offCentre) < MARGIN ? 0.5 : offCentre > 0 ? 1 : 0
  const aligned = trigger.x + (trigger.width - menu.width) * share
  const furthest = region.x + region.width - menu.width - MARGIN
  return { left: Math.max(region.x + MARGIN, Math.min(aligned, furthest)), top, maxHeight }
}
