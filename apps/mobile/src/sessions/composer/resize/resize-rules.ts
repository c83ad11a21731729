import { COMPOSER_SINGLE_LINE_HEIGHT, COMPOSER_TEXT_LINE_HEIGHT } from '../editor/composer-text-metrics'
import { COMPOSER_RESIZE_DRAG_ACTIVATION_THRESHOLD } from './body-drag-rules'

const OPENING_DISTANCE = 24
const DISMISSING_DISTANCE = 64

export interface ComposerResizeBounds {
  minContentHeight: number
  maxContentHeight: number
}

export const computeComposerResizeBounds = (maxHeight: number): ComposerResizeBounds => ({
  minContentHeight: COMPOSER_SINGLE_LINE_HEIGHT,
  maxContentHeight: Math.max(COMPOSER_SINGLE_LINE_HEIGHT, maxHeight),
})

export function clampComposerHeight(height: number, { minContentHeight, maxContentHeight }: ComposerResizeBounds) {
  'worklet'
  return Math.min(Math.max(height, minContentHeight), maxContentHeight)
}

/** The composer stands on its lower edge: it grows as the finger goes up. */
export function applyComposerResizeDrag(startHeight: number, translation: number, bounds: ComposerResizeBounds) {
  'worklet'
  return clampComposerHeight(startHeight - translation, bounds)
}

/** The row of tools opens first; the text grows with what the finger moves beyond it. */
export function composerOpenDragTranslation(translation: number, toolsHeight: number): number {
  'worklet'
  return Math.min(0, translation + toolsHeight)
}

export const shouldCommitComposerOpenDrag = (translation: number): boolean => translation <= -OPENING_DISTANCE

/** How far the finger has pulled below a single line, from 0 to the 1 that puts the composer away. */
export function composerDismissProgress(startHeight: number, translation: number, bounds: ComposerResizeBounds) {
  'worklet'
  const below = bounds.minContentHeight - (startHeight - translation)
  return Math.min(Math.max(below / DISMISSING_DISTANCE, 0), 1)
}

export function shouldDismissComposerDuringDrag(start: number, translation: number, bounds: ComposerResizeBounds) {
  'worklet'
  return composerDismissProgress(start, translation, bounds) === 1
}

/** Let go nearer to being put away than to staying. */
export const shouldDismissComposerOnRelease = (start: number, translation: number, bounds: ComposerResizeBounds) =>
  composerDismissProgress(start, translation, bounds) >= 0.5

/** Less was only a touch. */
export const isComposerResized = (start: number, dragged: number): boolean =>
  Math.abs(dragged - start) >= COMPOSER_RESIZE_DRAG_ACTIVATION_THRESHOLD

/**
 * The height that a drag leaves behind; null lets the field follow its text again, which is what pulling it down to the
 * height of the text, or below, asks for.
 */
export function settleComposerResizeDrag(drag: {
  start: number
  dragged: number
  contentHeight: number
  bounds: ComposerResizeBounds
}): number | null {
  const { start, dragged, contentHeight, bounds } = drag
  const isBackToText = dragged < start && dragged <= clampComposerHeight(contentHeight, bounds)
  return isBackToText ? null : Math.round(clampComposerHeight(dragged, bounds))
}

/** Opening gives the field a height only if the finger went on pulling. */
export const settleComposerOpenDrag = (dragged: number, bounds: ComposerResizeBounds): number | null =>
  dragged - bounds.minContentHeight > COMPOSER_RESIZE_DRAG_ACTIVATION_THRESHOLD
    ? Math.round(clampComposerHeight(dragged, bounds))
    : null

/** One step of a screen reader: a line more or less. */
export const adjustComposerHeight = (height: number, lines: 1 | -1, bounds: ComposerResizeBounds): number =>
  clampComposerHeight(height + lines * COMPOSER_TEXT_LINE_HEIGHT, bounds)
