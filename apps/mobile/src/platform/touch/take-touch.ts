import type { PointerEvent } from 'react'

/**
 * Whether this press can begin a drag on the element. React also tells of presses on whatever was opened from inside it
 * and lies above the page, such as a dialog.
 */
export const isDragStart = (element: Element, { isPrimary, button, target }: PointerEvent): boolean =>
  isPrimary && button === 0 && element.contains(target as Node)

/** From now on the finger belongs to this element alone. To all gestures it is as if the browser had begun to scroll. */
export function takeTouch(element: Element, { target, pointerId, pointerType }: PointerEvent): void {
  target.dispatchEvent(new PointerEvent('pointercancel', { pointerId, pointerType, bubbles: true }))
  element.setPointerCapture(pointerId)
}
