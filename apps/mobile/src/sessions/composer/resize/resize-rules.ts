import { COMPOSER_SINGLE_LINE_HEIGHT, COMPOSER_TEXT_LINE_HEIGHT } from '../editor/composer-text-metrics'

/** A drag shorter than this was a touch. */
const ACTIVATION = 8

export function clampComposerHeight(height: number, maxHeight: number): number {
  'worklet'
  return Math.min(Math.max(height, COMPOSER_SINGLE_LINE_HEIGHT), Math.max(COMPOSER_SINGLE_LINE_HEIGHT, maxHeight))
}

/**
 * The height that a drag leaves behind; null lets the field follow its text again, which is what pulling it down to the
 * height of the text, or below, asks for.
 */
export function settleComposerResizeDrag(drag: {
  start: number
  dragged: number
  contentHeight: number
  maxHeight: number
  chosen: number | null
}): number | null {
  const { start, dragged, contentHeight, maxHeight, chosen } = drag
  if (Math.abs(dragged - start) < ACTIVATION) return chosen
  const automatic = clampComposerHeight(contentHeight, maxHeight)
  const isBackToText = dragged < start && dragged <= automatic
  return isBackToText ? null : Math.round(clampComposerHeight(dragged, maxHeight))
}

/** One step of a screen reader: a line more or less. */
export const adjustComposerHeight = (height: number, lines: 1 | -1, maxHeight: number): number =>
  clampComposerHeight(height + lines * COMPOSER_TEXT_LINE_HEIGHT, maxHeight)
