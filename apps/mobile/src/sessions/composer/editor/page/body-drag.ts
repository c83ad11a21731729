import { type BodyTouch, resolveComposerBodyDrag } from '../../resize/body-drag-rules'
import type { ComposerWebMessage } from '../editor-messages'

type Drag = Extract<ComposerWebMessage, { type: 'drag' }>

/** Fingers that pull at the field instead of its text, told to the app: a browser keeps the touches of a frame in it. */
export function watchBodyDrag(scroller: HTMLElement, tell: (drag: Drag) => void): void {
  let start: { x: number; y: number; at: number } | null = null
  let translation = 0
  let isDragging = false

  function finish(phase: 'end' | 'cancel'): void {
    if (isDragging) tell({ type: 'drag', phase, translation })
    start = null
    isDragging = false
  }
  function answerTo(dx: number, dy: number, elapsedMs: number): ReturnType<typeof resolveComposerBodyDrag> {
    const touch: BodyTouch = {
      collapsed: false,
      startedInText: true,
      scrollEdge: readEdges(scroller),
      dx,
      dy,
      elapsedMs,
    }
    return resolveComposerBodyDrag(touch)
  }

  scroller.addEventListener(
    'touchstart',
    ({ touches, timeStamp }) => {
      finish('cancel')
      const [finger] = touches
      // The frame moves with the drag; only the screen stays where it is.
      if (finger && touches.length === 1) start = { x: finger.screenX, y: finger.screenY, at: timeStamp }
    },
    { passive: true },
  )
  scroller.addEventListener(
    'touchmove',
    (event) => {
      const [finger] = event.touches
      if (!start || !finger) return
      translation = finger.screenY - start.y
      if (!isDragging) {
        const answer = answerTo(finger.screenX - start.x, translation, event.timeStamp - start.at)
        if (answer === 'reject') start = null
        if (answer !== 'drag') return
        isDragging = true
        tell({ type: 'drag', phase: 'begin', translation })
      }
      // Else the browser would scroll with the same finger.
      event.preventDefault()
      tell({ type: 'drag', phase: 'move', translation })
    },
    { passive: false },
  )
  scroller.addEventListener('touchend', () => finish('end'))
  scroller.addEventListener('touchcancel', () => finish('cancel'))
}

export const readEdges = ({ scrollTop, scrollHeight, clientHeight }: HTMLElement) => ({
  atTop: scrollTop <= 0,
  atBottom: scrollTop + clientHeight >= scrollHeight - 1,
})
