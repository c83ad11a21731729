import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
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
  isComposerResized,
  settleComposerOpenDrag,
  settleComposerResizeDrag,
  shouldCommitComposerOpenDrag,
  shouldDismissComposerOnRelease,
} from './resize-rules'
import { useBodyGesture } from './use-body-gesture'
import { type ResizeDragOutcome, useResizeDrag } from './use-resize-drag'

/** The heights that the user has given to the fields of tasks, for as long as the app runs. */
const chosenHeights = new Map<string, number | null>()

interface ComposerResizeOptions {
  /** Each task's composer has a height of its own. */
  scope: string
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

/**
 * The height of the text field: that of its text, until the user drags it to another. Closed, it has always the text's,
 * and opened again the one that the user chose.
 */
export function useComposerResize(options: ComposerResizeOptions) {
  const { scope, maxHeight, toolsHeight, isOpen, disabled = false } = options
  const [contentHeight, setContentHeight] = useState(COMPOSER_SINGLE_LINE_HEIGHT)
  const [settled, setSettled] = useState({
    height: chosenHeights.get(scope) ?? null,
    /** Pulled down to be put away, a field that stays open for its text has the height of that. */
    isAside: false,
    generation: 0,
  })
  if (settled.isAside && !isOpen) setSettled({ ...settled, isAside: false })
  const chosen = isOpen && !settled.isAside ? settled.height : null
  const bounds = useMemo(() => computeComposerResizeBounds(maxHeight), [maxHeight])
  const height = clampComposerHeight(chosen ?? contentHeight, bounds)
  const latest = useRef({ ...options, contentHeight, bounds })
  latest.current = { ...options, contentHeight, bounds }
  useEffect(() => void chosenHeights.set(scope, settled.height), [scope, settled.height])
  const begun = useRef(0)
  const settle = useCallback((change: { height?: number | null; isAside?: boolean }) => {
    setSettled((before) => ({ ...before, ...change, generation: begun.current }))
  }, [])

  const onBegin = useCallback((generation: number, isOpening: boolean) => {
    begun.current = generation
    if (isOpening) latest.current.onDragOpenChange?.(true)
  }, [])
  const onEnd = useCallback(
    (outcome: ResizeDragOutcome) => {
      const { generation, isOpening, isSuccessful, start, translation, height: dragged } = outcome
      if (generation !== begun.current) return
      const { onDragOpenChange, onDragOpenCommit, onSnapToAuto, bounds, contentHeight } = latest.current
      if (isOpening) {
        const isCommitted = isSuccessful && shouldCommitComposerOpenDrag(translation)
        const height = isCommitted ? settleComposerOpenDrag(dragged, bounds) : null
        settle(height === null ? {} : { height })
        if (isCommitted) onDragOpenCommit?.()
        else onDragOpenChange?.(false)
      } else if (isSuccessful && shouldDismissComposerOnRelease(start, translation, bounds)) {
        settle({ isAside: true })
        onSnapToAuto?.()
      } else if (isSuccessful && isComposerResized(start, dragged))
        settle({ height: settleComposerResizeDrag({ dragged, start, contentHeight, bounds }), isAside: false })
      else settle({})
    },
    [settle],
  )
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
    settle({ height: adjustComposerHeight(height, lines, bounds), isAside: false })
  return {
    ...{ height, setContentHeight, setTextScrollEdge, adjustByLine },
    ...{ drag, gesture, bodyGesture, followPage, textFrame, frameStyle, collapseProgress },
  }
}
export type ComposerResize = ReturnType<typeof useComposerResize>
