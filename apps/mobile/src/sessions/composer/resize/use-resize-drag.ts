import { useLayoutEffect, useMemo } from 'react'
import { useSharedValue } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import {
  applyComposerResizeDrag,
  type ComposerResizeBounds,
  composerOpenDragTranslation,
  shouldDismissComposerDuringDrag,
} from './resize-rules'

export interface ResizeDragOutcome {
  /** Of the text field, when the drag began and when it ended. */
  start: number
  height: number
  /** Of the finger, downwards. */
  translation: number
  isSuccessful: boolean
  isOpening: boolean
  generation: number
}

interface ResizeLayout {
  visibleHeight: number
  bounds: ComposerResizeBounds
  toolsHeight: number
}

interface ResizeDragListeners {
  onBegin: (generation: number, isOpening: boolean) => void
  onEnd: (outcome: ResizeDragOutcome) => void
}

/**
 * The height under the finger, wherever the finger pulls. All of it runs on the UI thread, which tells only the begin and
 * the one end of each drag.
 */
export function useResizeDrag(given: ResizeLayout, { onBegin, onEnd }: ResizeDragListeners) {
  const { visibleHeight, bounds, toolsHeight } = given
  const layout = useSharedValue(given)
  useLayoutEffect(
    () => layout.set({ visibleHeight, bounds, toolsHeight }),
    [layout, visibleHeight, bounds, toolsHeight],
  )
  /** -1 while the field has the height that it was given. */
  const height = useSharedValue(-1)
  const translation = useSharedValue(0)
  const drag = useSharedValue({ generation: 0, start: 0, isOpening: false, hasEnded: true })

  return useMemo(() => {
    const begin = (isOpening: boolean) => {
      'worklet'
      const start = height.get() < 0 ? layout.get().visibleHeight : height.get()
      const generation = drag.get().generation + 1
      drag.set({ generation, start, isOpening, hasEnded: false })
      translation.set(0)
      height.set(start)
      scheduleOnRN(onBegin, generation, isOpening)
    }
    const end = (moved: number, isSuccessful: boolean) => {
      'worklet'
      const { hasEnded, ...ended } = drag.get()
      if (hasEnded) return
      drag.set({ ...ended, hasEnded: true })
      scheduleOnRN(onEnd, { ...ended, height: height.get(), translation: moved, isSuccessful })
      // A composer that was being opened still counts as open, with the height that goes with it.
      if (!isSuccessful && !ended.isOpening) height.set(-1)
    }
    const moveBy = (moved: number) => {
      'worklet'
      const { hasEnded, isOpening, start } = drag.get()
      if (hasEnded) return
      translation.set(moved)
      const { bounds, toolsHeight } = layout.get()
      const pulled = isOpening ? composerOpenDragTranslation(moved, toolsHeight) : moved
      height.set(applyComposerResizeDrag(start, pulled, bounds))
      if (!isOpening && shouldDismissComposerDuringDrag(start, moved, bounds)) end(moved, true)
    }
    /** The field has taken over what the drag left; a newer drag keeps its own. */
    const release = (generation: number) => {
      'worklet'
      if (drag.get().generation === generation) height.set(-1)
    }
    return { height, translation, drag, begin, moveBy, end, release }
  }, [height, translation, drag, layout, onBegin, onEnd])
}
export type ResizeDrag = ReturnType<typeof useResizeDrag>
