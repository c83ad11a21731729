/*
 * Decides whether a touch on the composer is meant as a resize, and if so drives the shared
 * ResizeDrag with it. One shared value carries the touch from idle through pending to dragging;
 * while it is pending, each move asks resolveComposerBodyDrag, which may wait, reject or accept.
 * Once accepted, the vertical distance from the point of touch goes to the drag, until lifting the
 * finger ends it.
 */
import { GestureStateManager, useManualGesture } from 'react-native-gesture-handler'
import { type AnimatedRef, measure, type SharedValue, useSharedValue } from 'react-native-reanimated'
import type { ViewRef } from '@/ui/view-ref'
import { resolveComposerBodyDrag, type TextScrollEdge } from './body-drag-rules'
import type { ResizeDrag } from './use-resize-drag'

interface BodyGestureOptions {
  drag: ResizeDrag
  enabled: boolean
  collapsed: boolean
  textFrame: AnimatedRef<ViewRef>
  textScrollEdge: SharedValue<TextScrollEdge>
}

const IDLE = { phase: 'idle' as 'idle' | 'pending' | 'dragging', x: 0, y: 0, since: 0, startedInText: false }

/** The composer can be pulled anywhere, as long as the finger asks for nothing else there. */
export function useBodyGesture({ drag, enabled, collapsed, textFrame, textScrollEdge }: BodyGestureOptions) {
  const touch = useSharedValue(IDLE)
  const abandon = () => {
    'worklet'
    // Ended as unsuccessful, a drag of the open composer gives the field back the height it was
    // given. After a normal lift the phase is already idle, so onFinalize ends nothing here.
    if (touch.get().phase === 'dragging') drag.end(drag.translation.get(), false)
    touch.set(IDLE)
  }
  return useManualGesture({
    enabled,
    onTouchesDown: ({ allTouches, numberOfTouches, handlerTag }) => {
      'worklet'
      // A second finger lands here too, so a running drag has to end before the gesture fails.
      abandon()
      const [finger] = allTouches
      if (numberOfTouches !== 1 || !finger) {
        GestureStateManager.fail(handlerTag)
        return
      }
      const { absoluteX: x, absoluteY: y } = finger
      // Null when there is nothing to measure; the touch then counts as begun outside the text.
      const text = measure(textFrame)
      const startedInText =
        text !== null &&
        x >= text.pageX &&
        x <= text.pageX + text.width &&
        y >= text.pageY &&
        y <= text.pageY + text.height
      touch.set({ phase: 'pending', x, y, since: Date.now(), startedInText })
    },
    onTouchesMove: ({ allTouches, numberOfTouches, handlerTag }) => {
      'worklet'
      const { phase, x, y, since, startedInText } = touch.get()
      const [finger] = allTouches
      if (phase === 'idle') return
      if (numberOfTouches !== 1 || !finger) {
        abandon()
        GestureStateManager.fail(handlerTag)
        return
      }
      const dy = finger.absoluteY - y
      if (phase === 'dragging') {
        drag.moveBy(dy)
        return
      }
      // This touch has begun no drag yet, so one that runs belongs to the handle or the page, and
      // begin would replace its start.
      const isTaken = !drag.drag.get().hasEnded
      const answer = isTaken
        ? 'reject'
        : resolveComposerBodyDrag({
            ...{ collapsed, startedInText, scrollEdge: textScrollEdge.get() },
            ...{ dx: finger.absoluteX - x, dy, elapsedMs: Date.now() - since },
          })
      if (answer === 'pending') return
      if (answer === 'reject') {
        touch.set(IDLE)
        GestureStateManager.fail(handlerTag)
        return
      }
      touch.set({ ...touch.get(), phase: 'dragging' })
      GestureStateManager.activate(handlerTag)
      drag.begin(collapsed)
      // Must follow begin, which resets the translation. Counted from the touch point: down at 500
      // and now at 488 gives -12, so an open field grows by 12 at once, within its bounds.
      drag.moveBy(dy)
    },
    onTouchesUp: ({ changedTouches, handlerTag }) => {
      'worklet'
      const { phase, y } = touch.get()
      touch.set(IDLE)
      if (phase !== 'dragging') {
        GestureStateManager.fail(handlerTag)
        return
      }
      const [finger] = changedTouches
      const moved = finger ? finger.absoluteY - y : drag.translation.get()
      // This may already end the drag by dismissing the composer; the end below then does nothing.
      drag.moveBy(moved)
      drag.end(moved, true)
      GestureStateManager.deactivate(handlerTag)
    },
    onTouchesCancel: abandon,
    onFinalize: abandon,
  })
}
