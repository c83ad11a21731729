/*
 * Works out where modal content goes: the whole usable region, or a centred card once the window
 * is 600 wide or lying.
 */
import { type AdaptiveWindow, keyboardControlRegion, type WindowRect } from '../window/window-geometry'

const FLOATING_FROM_WIDTH = 600
const CARD = { width: 560, height: 640, margin: 20 }

export interface ModalLayout {
  /** A card in the middle instead of a sheet at the bottom edge. */
  floating: boolean
  region: WindowRect
}

export function modalLayout(window: AdaptiveWindow, keyboardHeight = 0): ModalLayout {
  const region = keyboardControlRegion(window, keyboardHeight)
  const floating = window.width >= FLOATING_FROM_WIDTH || window.width > window.height
  if (!floating) return { floating, region }
  // A region of 1000 by 500 gives a card of 560 by 460, moved in by 220 and 20.
  const width = Math.min(CARD.width, Math.max(0, region.width - 2 * CARD.margin))
  const height = Math.min(CARD.height, Math.max(0, region.height - 2 * CARD.margin))
  return {
    floating,
    region: { x: region.x + (region.width - width) / 2, y: region.y + (region.height - height) / 2, width, height },
  }
}
