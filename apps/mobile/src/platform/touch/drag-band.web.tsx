import { type PointerEvent, useRef } from 'react'
import { View, type ViewStyle } from 'react-native'
import { BAND_SLOP, type DragBandProps } from './drag-band-types'
import { isScrollHeld } from './hold-scroll.web'
import { isDragStart, takeTouch } from './take-touch'

interface Touch {
  pointerId: number
  x: number
  y: number
  drags: boolean
}

/**
 * A view with an upright band that can be dragged sideways; taps and scrolls there still belong to what it holds. All
 * screens lie in one, though few windows have a band: each start would wait for the library's way to do it.
 */
export function DragBand({ enabled, band, onBegin, onMove, onEnd, style, ...view }: DragBandProps) {
  const held = useRef<Touch | null>(null)
  const end = (event: PointerEvent, isDropped: boolean) => {
    const touch = held.current
    if (touch?.pointerId !== event.pointerId) return
    held.current = null
    if (touch.drags) onEnd(isDropped ? event.clientX - touch.x : 0)
  }
  const touches = {
    onPointerDown(event: PointerEvent) {
      const { left, width, top = 0, bottom = 0 } = band
      const box = event.currentTarget.getBoundingClientRect()
      const x = event.clientX - box.left - left
      const isInBand = x >= 0 && x <= width && event.clientY >= box.top + top && event.clientY <= box.bottom - bottom
      if (!enabled || !isInBand || !isDragStart(event.currentTarget, event)) return
      // The band is narrow: the mouse may leave it with its first move. Its click still goes where it was meant to.
      const target = event.target as Element
      target.setPointerCapture(event.pointerId)
      held.current = { pointerId: event.pointerId, x: event.clientX, y: event.clientY, drags: false }
    },
    onPointerMove(event: PointerEvent) {
      const touch = held.current
      if (touch?.pointerId !== event.pointerId) return
      // A mouse that was let go where nobody was told, or a band that is gone.
      if (event.buttons === 0 || !enabled) return end(event, enabled)
      const way = event.clientX - touch.x
      if (!touch.drags) {
        if (Math.abs(event.clientY - touch.y) > BAND_SLOP || isScrollHeld()) held.current = null
        if (!held.current || Math.abs(way) < BAND_SLOP) return
        takeTouch(event.currentTarget, event)
        held.current = { ...touch, x: event.clientX, drags: true }
        onBegin()
        return
      }
      onMove(way)
    },
    onPointerUp: (event: PointerEvent) => end(event, enabled),
    onPointerCancel: (event: PointerEvent) => end(event, false),
  }
  const panning = enabled && ({ touchAction: 'pan-y' } as ViewStyle)
  return <View {...view} {...(touches as object)} style={[style, panning]} />
}
