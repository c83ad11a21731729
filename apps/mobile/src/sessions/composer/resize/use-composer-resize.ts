import { useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { usePanGesture } from 'react-native-gesture-handler'
import { useAnimatedRef, useAnimatedStyle, useDerivedValue, useSharedValue } from 'react-native-reanimated'
import { scheduleOnUI } from 'react-native-worklets'
import type { ViewRef } from '@/ui/view-ref'
import { COMPOSER_SINGLE_LINE_HEIGHT } from '../editor/composer-text-metrics'
import type { PageDrag } from '../editor/editor-messages'
import type { TextScrollEdge } from './body-drag-rules'
import {
  adjustComposerHeight,
  clampComposerHeight,
  composerDismissProgress,
  computeComposerResizeBounds,
  settleComposerOpenDrag,
  settleComposerResizeDrag,
  shouldCommitComposerOpenDrag,
  shouldDismissComposerOnRelease,
} from './resize-rules'
import { useBodyGesture } from './use-body-gesture'
import { type ResizeDragOutcome, useResizeDrag } from './use-resize-drag'

interface ComposerResizeOptions {
  /** Of the text field. */
  maxHeight: number
  /** What the open composer has below its text. */
  toolsHeight: number
  isOpen: boolean
  /** Nobody can write here now. */
  disabled?: boolean
  /** True while a finger pulls the closed composer open; false when it let go too early. */
  onDragOpenChange?: (isOpen: boolean) => void
  onDragOpenCommit?: () => void
  /** Pulled down beyond its last line: the user has done with writing. */
  onSnapToAuto?: () => void
}

/** The height of the text field: that of its text, until the user drags it to another. At rest it is always the text's. */
export function useComposerResize(options: ComposerResizeOptions) {
  const { maxHeight, toolsHeight, isOpen, disabled = false } = options
  const [contentHeight, setContentHeight] = useState(COMPOSER_SINGLE_LINE_HEIGHT)
  const [settled, setSettled] = useState<{ height: number | null; generation: number }>({ height: null, generation: 0 })
  const chosen = isOpen ? settled.height : null
  const bounds = useMemo(() => computeComposerResizeBounds(maxHeight), [maxHeight])
  const height = clampComposerHeight(chosen ?? contentHeight, bounds)
  const latest = useRef({ ...options, contentHeight, bounds, chosen })
  latest.current = { ...options, contentHeight, bounds, chosen }
  const begun = useRef(0)

  const onBegin = useCallback((generation: number, isOpening: boolean) => {
    begun.current = generation
    if (isOpening) latest.current.onDragOpenChange?.(true)
  }, [])
  const onEnd = useCallback((outcome: ResizeDragOutcome) => {
    const { generation, isOpening, isSuccessful, start, translation, height: dragged } = outcome
    if (generation !== begun.current) return
    const { onDragOpenChange, onDragOpenCommit, onSnapToAuto, ...field } = latest.current
    const settle = (height: number | null) => setSettled({ height, generation })
    if (isOpening) {
      const isCommitted = isSuccessful && shouldCommitComposerOpenDrag(translation)
      settle(isCommitted ? settleComposerOpenDrag(dragged, field.bounds) : null)
      if (isCommitted) onDragOpenCommit?.()
      else onDragOpenChange?.(false)
      return
    }
    const isDismissed = isSuccessful && shouldDismissComposerOnRelease(start, translation, field.bounds)
    if (isDismissed) settle(null)
    else settle(isSuccessful ? settleComposerResizeDrag({ ...field, start, dragged }) : field.chosen)
    if (isDismissed) onSnapToAuto?.()
  }, [])
  const drag = useResizeDrag({ visibleHeight: height, bounds, toolsHeight }, { onBegin, onEnd })
  const { release } = drag
  // Only once the field has its new height: else it would jump back to the old one for a moment.
  useLayoutEffect(() => {
    scheduleOnUI(release, settled.generation)
  }, [release, settled])

  const gesture = usePanGesture({
    minDistance: 0,
    onActivate: () => {
      'worklet'
      drag.begin(false)
    },
    onUpdate: ({ translationY }) => {
      'worklet'
      drag.moveBy(translationY)
    },
    onDeactivate: ({ translationY, canceled }) => {
      'worklet'
      drag.end(translationY, !canceled)
    },
  })
  const textFrame = useAnimatedRef<ViewRef>()
  const textScrollEdge = useSharedValue<TextScrollEdge>({ atTop: true, atBottom: true })
  const setTextScrollEdge = (edge: TextScrollEdge) => textScrollEdge.set(edge)
  const bodyGesture = useBodyGesture({ drag, enabled: !disabled, collapsed: !isOpen, textFrame, textScrollEdge })
  const followPage = ({ phase, translation }: PageDrag) => {
    if (phase === 'begin') {
      // The page does not know the closed composer, which can only be pulled up.
      if (!disabled && (isOpen || translation < 0)) drag.begin(!isOpen)
    } else if (phase === 'move') drag.moveBy(translation)
    else drag.end(translation, phase === 'end')
  }

  const frameStyle = useAnimatedStyle(() => {
    const dragged = drag.height.get()
    const isDragging = dragged >= 0
    // The field is a page of its own: a mouse that is pulled across it would be lost to it.
    return { height: isDragging ? dragged : height, pointerEvents: isDragging ? 'none' : 'auto' }
  }, [height])
  /** From 0, open, to 1, put away. */
  const collapseProgress = useDerivedValue(() => {
    const { start, isOpening, hasEnded } = drag.drag.get()
    return hasEnded || isOpening ? 0 : composerDismissProgress(start, drag.translation.get(), bounds)
  }, [bounds])
  const adjustByLine = (lines: 1 | -1) =>
    setSettled({ height: adjustComposerHeight(height, lines, bounds), generation: begun.current })
  return {
    ...{ height, setContentHeight, setTextScrollEdge, adjustByLine },
    ...{ drag, gesture, bodyGesture, followPage, textFrame, frameStyle, collapseProgress },
  }
}
export type ComposerResize = ReturnType<typeof useComposerResize>
