/*
 * Passes fingers on the stage to the other device as touches. Pointer events update a map of the
 * fingers that are down, and each message carries that whole map: the changed finger first, the
 * others as stationary. isOn is asked only when a finger lands, so a stroke already begun goes on
 * to its end.
 */
import { type DesktopInput, LIVE_SCREEN_MAX_TOUCHES, type TouchPoint } from 'tamber-shared/remote-desktop/input'
import type { PictureView } from './picture-view'

/** So near to an edge, a stroke means the device's own gesture there. */
const EDGE = 0.025

interface TouchOptions {
  view: PictureView
  isOn: () => boolean
  send: (events: DesktopInput[]) => void
}

/** The fingers on this glass are fingers on the other device's. */
export function listenToDeviceTouches(stage: HTMLElement, { view, isOn, send }: TouchOptions): () => void {
  const touches = new Map<number, TouchPoint>()

  function tell(event: PointerEvent, phase: TouchPoint['phase']): void {
    const known = touches.get(event.pointerId)
    // A finger keeps its id until it lifts; a new one takes the lowest free. With 0 and 2 in use
    // it gets 1, and with none free it is ignored.
    const id = known?.id ?? [...Array(LIVE_SCREEN_MAX_TOUCHES).keys()].find((free) => !isTaken(free))
    if (id === undefined) return
    const touch: TouchPoint = { id, ...view.partAt({ x: event.clientX, y: event.clientY }), phase }
    touches.set(event.pointerId, touch)
    const others = [...touches.values()].filter((other) => other !== touch)
    const edge = phase === 'began' ? edgeAt(touch) : undefined
    const all = [touch, ...others.map((other) => ({ ...other, phase: 'stationary' as const }))]
    send([{ kind: 'touch', touches: all, ...(edge && { edge }) }])
  }
  const isTaken = (id: number) => [...touches.values()].some((touch) => touch.id === id)
  const end = (phase: 'ended' | 'cancelled') => (event: PointerEvent) => {
    if (!touches.has(event.pointerId)) return
    // Told before the delete, because tell looks up the finger's id in the map.
    tell(event, phase)
    touches.delete(event.pointerId)
  }

  stage.addEventListener('pointerdown', (event) => {
    if (!isOn() || event.button > 0) return
    stage.setPointerCapture(event.pointerId)
    tell(event, 'began')
  })
  stage.addEventListener('pointermove', (event) => touches.has(event.pointerId) && tell(event, 'moved'))
  stage.addEventListener('pointerup', end('ended'))
  stage.addEventListener('pointercancel', end('cancelled'))
  // Only forgets, sending nothing; later events of these fingers are ignored.
  return () => touches.clear()
}

function edgeAt({ x, y }: TouchPoint) {
  // Bottom and top are tested first, so they win in the corners: y = 0.98 is over 0.975 and gives
  // 'bottom' at any x.
  if (y > 1 - EDGE) return 'bottom'
  if (y < EDGE) return 'top'
  if (x < EDGE) return 'left'
  return x > 1 - EDGE ? 'right' : undefined
}
