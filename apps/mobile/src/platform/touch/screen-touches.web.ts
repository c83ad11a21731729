/*
 * Turns pointer events into the watcher's calls, counting the pointers that are down by their ids.
 * A mouse that moves with no button pressed reports 0 fingers.
 */
import type { PointerEvent } from 'react'
import type { ScreenTouchHandlers, ScreenTouchWatcher } from './screen-touches-types'

/** A mouse sends no touch events; pointer events come from mouse, pen and finger alike. */
export function watchScreenTouches(watcher: ScreenTouchWatcher): ScreenTouchHandlers {
  const down = new Set<number>()
  const read = (event: PointerEvent) => ({
    pageX: event.pageX,
    pageY: event.pageY,
    timestamp: event.timeStamp,
    fingers: down.size,
  })
  return {
    onPointerDown: (event: PointerEvent) => {
      // Added before reading, so the first finger counts as 1; `onPointerUp` deletes first, so the
      // last one leaves 0.
      down.add(event.pointerId)
      watcher.start(read(event))
    },
    onPointerMove: (event: PointerEvent) => watcher.move(read(event)),
    onPointerUp: (event: PointerEvent) => {
      down.delete(event.pointerId)
      watcher.end(read(event))
    },
    onPointerCancel: (event: PointerEvent) => {
      down.delete(event.pointerId)
      watcher.cancel()
    },
  } as unknown as ScreenTouchHandlers
}
