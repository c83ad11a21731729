/** A shorter drag was a touch. */
export const COMPOSER_RESIZE_DRAG_ACTIVATION_THRESHOLD = 8
/** A finger that rests this long selects text. */
const SELECTING_MS = 350

/** Where the text stands in its field; one that fits is at both ends. */
export interface TextScrollEdge {
  atTop: boolean
  atBottom: boolean
}

export interface BodyTouch {
  collapsed: boolean
  startedInText: boolean
  scrollEdge: TextScrollEdge
  /** Of the finger from where it came down. */
  dx: number
  dy: number
  elapsedMs: number
}

/** Whether a finger on the composer pulls at its height, or does something else: scrolls, selects, moves sideways. */
export function resolveComposerBodyDrag(touch: BodyTouch): 'pending' | 'reject' | 'drag' {
  'worklet'
  const { collapsed, startedInText, scrollEdge, dx, dy, elapsedMs } = touch
  if (elapsedMs > SELECTING_MS) return 'reject'
  if (Math.hypot(dx, dy) < COMPOSER_RESIZE_DRAG_ACTIVATION_THRESHOLD) return 'pending'
  if (Math.abs(dx) >= Math.abs(dy)) return 'reject'
  if (collapsed) return dy < 0 ? 'drag' : 'reject'
  const canScroll = startedInText && !(dy > 0 ? scrollEdge.atTop : scrollEdge.atBottom)
  return canScroll ? 'reject' : 'drag'
}
