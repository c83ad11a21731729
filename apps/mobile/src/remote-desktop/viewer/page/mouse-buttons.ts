/*
 * Turns touches on three on-screen controls into button and scroll calls on the pointer. A touched
 * control has an entry in `held` from pointerdown until it is let go, and that entry tells a tap
 * on the wheel from a drag. The returned function applies the `mouseButtons` command, which shows
 * or hides the overlay and sets the labels.
 */
import type { ViewerCommand } from '../viewer-messages'
import type { ScreenPointer } from './screen-pointer'

const SLACK = 6
const NOTCH = 120
/** One point along the wheel, in points of the computer's page. */
const WHEEL_SPEED = 6

/** Two buttons and a wheel under the thumb, while another finger moves the pointer. */
export function createMouseButtons(overlay: HTMLElement, pointer: ScreenPointer) {
  const find = (id: string) => overlay.querySelector(`#mouse-${id}`) as HTMLElement
  const [left, right, wheel] = [find('left'), find('right'), find('wheel')]
  const held = new Map<HTMLElement, { y: number; hasMoved: boolean }>()

  const press = (part: HTMLElement, down: boolean) => {
    part.setAttribute('aria-pressed', String(down))
    if (part !== wheel) pointer.press(part === left ? 0 : 2, down)
  }
  const letGo = (part: HTMLElement) => {
    // The delete succeeds once per hold, so a second release event sends no second button-up.
    if (held.delete(part)) press(part, false)
  }
  for (const part of [left, right, wheel]) {
    part.addEventListener('pointerdown', (event) => {
      event.preventDefault()
      part.setPointerCapture(event.pointerId)
      held.set(part, { y: event.clientY, hasMoved: false })
      press(part, true)
    })
    part.addEventListener('pointercancel', () => letGo(part))
    part.addEventListener('pointerup', (event) => {
      const { top, height } = wheel.getBoundingClientRect()
      // A wheel touch that never moved scrolls one notch, by the half it was lifted in.
      if (part === wheel && held.get(part)?.hasMoved === false)
        pointer.scroll(0, event.clientY < top + height / 2 ? -NOTCH : NOTCH)
      letGo(part)
    })
  }
  wheel.addEventListener('pointermove', ({ clientY }) => {
    const hold = held.get(wheel)
    const way = clientY - (hold?.y ?? clientY)
    // Below 6 px the touch may still be a tap, and its starting y is kept. A first move of 10 px
    // scrolls by 60, and later moves count from there.
    if (!hold || (!hold.hasMoved && Math.abs(way) < SLACK)) return
    held.set(wheel, { y: clientY, hasMoved: true })
    pointer.scroll(0, way * WHEEL_SPEED)
  })

  return ({ enabled, labels }: Extract<ViewerCommand, { type: 'mouseButtons' }>): void => {
    // Hiding while a finger is down must still send the button-up.
    if (!enabled) for (const part of [...held.keys()]) letGo(part)
    overlay.hidden = !enabled
    for (const [part, label] of [
      [left, labels.left],
      [right, labels.right],
      [wheel, labels.wheel],
    ] as const)
      part.setAttribute('aria-label', label)
  }
}
