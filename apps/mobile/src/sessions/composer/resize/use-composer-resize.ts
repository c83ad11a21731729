import { useCallback, useMemo, useRef, useState } from 'react'
import { usePanGesture } from 'react-native-gesture-handler'
import { useAnimatedStyle, useSharedValue } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import { COMPOSER_SINGLE_LINE_HEIGHT } from '../editor/composer-text-metrics'
import { adjustComposerHeight, clampComposerHeight, settleComposerResizeDrag } from './resize-rules'

/** The height of the text field: that of its text, until the user drags it to another. At rest it is always the text's. */
export function useComposerResize({ maxHeight, isOpen }: { maxHeight: number; isOpen: boolean }) {
  const [contentHeight, setContentHeight] = useState(COMPOSER_SINGLE_LINE_HEIGHT)
  const [kept, setKept] = useState<number | null>(null)
  const chosen = isOpen ? kept : null
  const height = clampComposerHeight(chosen ?? contentHeight, maxHeight)
  // Follows the finger on the UI thread; -1 while there is none.
  const live = useSharedValue(-1)
  const start = useSharedValue(0)
  const latest = useRef({ contentHeight, maxHeight, chosen })
  latest.current = { contentHeight, maxHeight, chosen }

  const settle = useCallback(
    (from: number, dragged: number) => {
      setKept(settleComposerResizeDrag({ ...latest.current, start: from, dragged }))
      live.set(-1)
    },
    [live],
  )
  const gesture = usePanGesture({
    minDistance: 0,
    onActivate: () => {
      'worklet'
      start.set(height)
      live.set(height)
    },
    onUpdate: (event) => {
      'worklet'
      live.set(clampComposerHeight(start.get() - event.translationY, maxHeight))
    },
    onDeactivate: (event) => {
      'worklet'
      // A drag that was taken away leaves everything as it was.
      const reached = event.canceled ? start.get() : live.get()
      scheduleOnRN(settle, start.get(), reached)
    },
  })
  const frameStyle = useAnimatedStyle(() => {
    const isDragging = live.get() >= 0
    // The field is a page of its own: a mouse that is pulled across it would be lost to it.
    return { height: isDragging ? live.get() : height, pointerEvents: isDragging ? 'none' : 'auto' }
  }, [height])
  const adjustByLine = useCallback(
    (lines: 1 | -1) => setKept(adjustComposerHeight(height, lines, maxHeight)),
    [height, maxHeight],
  )
  return useMemo(
    () => ({ frameStyle, gesture, adjustByLine, setContentHeight, height }),
    [frameStyle, gesture, adjustByLine, height],
  )
}
export type ComposerResize = ReturnType<typeof useComposerResize>
