/*
 * Runs the drag of one tag row from pick-up to drop. The gesture handlers only store where the
 * finger is, while a loop on each animation frame scrolls the list and works out the landing
 * place. Refs hold the state of the drag and shared values hand it to the animated rows. After a
 * good release the row first glides into place, then the drop is reported, and the motion is
 * cleared once a new order arrives.
 */
import { type ComponentRef, useCallback, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import type { ScrollView } from 'react-native'
import { cancelAnimation, type SharedValue, useSharedValue, withTiming } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import { holdScroll } from '@/platform/touch/hold-scroll'
import { motionDuration } from '@/theme/tokens'
import { easing } from '@/ui/motion/motion'
import { playHaptic } from '@/ui/play-haptic'
import { nextTagScroll, TAG_ROW_HEIGHT, tagLandingIndex } from './tag-landing'

export interface TagMotion {
  /** Below 0 while nothing is carried. */
  from: number
  count: number
}
const AT_REST: TagMotion = { from: -1, count: 0 }

/**
 * One drag from start to reset. The order is the one seen at the start, so indexes keep their
 * meaning even if the list changes meanwhile.
 */
interface ActiveDrag {
  id: string
  from: number
  to: number
  expectedOrder: readonly string[]
  startScroll: number
  translation: number
  absoluteY: number
  top: number
  height: number
}

interface DragInput {
  order: readonly string[]
  isLocked: boolean
  scroller: { current: ComponentRef<typeof ScrollView> | null }
  onDrop(id: string, to: number, expectedOrder: readonly string[]): void
}

export interface TagDrag {
  motion: SharedValue<TagMotion>
  dragY: SharedValue<number>
  dragScroll: SharedValue<number>
  noteScroll(offset: number): void
  start(id: string, absoluteY: number): void
  move(translation: number, absoluteY: number): void
  end(success: boolean): void
}

/** Carries one tag through the list, which scrolls along at its ends. */
export function useTagDrag(input: DragInput): TagDrag {
  const latest = useRef(input)
  // The handlers below are built once and read the current lock, order and callback through this
  // ref.
  latest.current = input
  const motion = useSharedValue(AT_REST)
  const dragY = useSharedValue(0)
  const dragScroll = useSharedValue(0)
  const offset = useRef(0)
  const active = useRef<ActiveDrag | null>(null)
  const frame = useRef(0)
  const release = useRef(() => {})
  // True between a reported drop and the new order that answers it.
  const isDropped = useRef(false)

  // Ends a drag from whatever state it is in: stops the loop and the glide, lets scrolling go
  // again and puts the rows at rest.
  const reset = useCallback(() => {
    cancelAnimationFrame(frame.current)
    release.current()
    active.current = null
    isDropped.current = false
    cancelAnimation(dragY)
    motion.value = AT_REST
    dragY.value = 0
    dragScroll.value = 0
  }, [motion, dragY, dragScroll])
  // Leaving the screen in the middle of a drag must not leave the scroll hold or the frame loop
  // behind.
  useEffect(() => reset, [reset])

  const { order } = input
  // The rows stand still only once the list itself has the new order.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new order ends the drop
  useLayoutEffect(() => {
    // A layout effect runs before the new order is painted, so the rows lose their shifts in the
    // same picture in which they change places.
    if (isDropped.current) reset()
  }, [order, reset])

  return useMemo(() => {
    const updateTarget = (drag: ActiveDrag) => {
      // The finger's way plus the list's own: 30 down by finger while the list went from 100 to
      // 140 makes 70.
      const moved = drag.translation + offset.current - drag.startScroll
      drag.to = tagLandingIndex(drag.from, moved, drag.expectedOrder.length)
    }
    const track = () => {
      const drag = active.current
      if (!drag) return
      // The height stays 0 until the scroll view has been measured, and until then the list
      // doesn't scroll along.
      if (drag.height > 0) {
        const { absoluteY, top, height, expectedOrder, startScroll } = drag
        const next = nextTagScroll(offset.current, absoluteY, top, height, expectedOrder.length)
        if (next !== offset.current) latest.current.scroller.current?.scrollTo({ y: next, animated: false })
        // Noted at once, without waiting for the scroll event, so that the target below and the
        // next frame count from the new offset.
        offset.current = next
        dragScroll.value = next - startScroll
      }
      updateTarget(drag)
      frame.current = requestAnimationFrame(track)
    }
    const commit = (id: string, to: number) => {
      const drag = active.current
      // The lock may have closed during the glide, so it is looked at again here. A row that lands
      // where it began changes nothing.
      if (drag?.id !== id || latest.current.isLocked || drag.from === to) return reset()
      isDropped.current = true
      latest.current.onDrop(id, to, drag.expectedOrder)
    }
    return {
      ...{ motion, dragY, dragScroll },
      noteScroll(next) {
        offset.current = next
      },
      start(id, absoluteY) {
        const { order: expectedOrder, isLocked, scroller } = latest.current
        const from = expectedOrder.indexOf(id)
        if (isLocked || from < 0) return
        // Clears what an earlier drag or an unfinished glide left, before the new hold and the new
        // state are set.
        reset()
        release.current = holdScroll()
        playHaptic('selection')
        const drag: ActiveDrag = {
          ...{ id, from, to: from, expectedOrder, startScroll: offset.current },
          ...{ translation: 0, absoluteY, top: 0, height: 0 },
        }
        active.current = drag
        motion.value = { from, count: expectedOrder.length }
        // The native view behind the scroll view; its type leaves out what every view can do.
        const view = scroller.current as unknown as {
          measureInWindow?(done: (x: number, y: number, width: number, height: number) => void): void
        }
        view?.measureInWindow?.((_x, top, _width, height) => Object.assign(drag, { top, height }))
        frame.current = requestAnimationFrame(track)
      },
      // Only stores the values; the next frame uses them.
      move(translation, absoluteY) {
        if (active.current) Object.assign(active.current, { translation, absoluteY })
      },
      end(success) {
        const drag = active.current
        // A cancelled gesture puts the row back without a glide or a drop.
        if (!drag || !success) return reset()
        cancelAnimationFrame(frame.current)
        updateTarget(drag)
        const { id, from, to } = drag
        // What the scrolling already covered is taken off: two rows down after 40 of scrolling
        // leaves two row heights less 40.
        const rest = (to - from) * TAG_ROW_HEIGHT - dragScroll.value
        dragY.value = withTiming(rest, { duration: motionDuration.fast, easing: easing.move }, (finished) => {
          'worklet'
          // A glide that was cut short reports no drop. The callback runs on the UI thread, so the
          // commit is sent over to the React Native one.
          if (finished) scheduleOnRN(commit, id, to)
        })
      },
    }
  }, [motion, dragY, dragScroll, reset])
}
