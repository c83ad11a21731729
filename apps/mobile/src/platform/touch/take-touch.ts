import type { PointerEvent } from 'react'

/** From now on the finger belongs to this element alone. To other gestures it is as if the browser had begun to scroll. */
export function takeTouch(element: Element, { target, pointerId, pointerType }: PointerEvent): void {
  target.dispatchEvent(new PointerEvent('pointercancel', { pointerId, pointerType, bubbles: true }))
  element.setPointerCapture(pointerId)
}
