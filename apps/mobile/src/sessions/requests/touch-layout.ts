/**
 * Turns the screen's width and the number of actions into the sizes of a request card. Both
 * numbers are first made usable, then one `compact` flag picks the narrow or the regular size of
 * each pair. The heights of 44 are the same in both.
 */
const DEFAULT_WIDTH = 390
const COMPACT_WIDTH = 360
const STACKED_WIDTH = 340
const ROOMY_ACTIONS = 3

export interface InteractionTouchLayout {
  compact: boolean
  actionButtonMinHeight: number
  actionButtonMinWidth: number
  actionGap: number
  cardGap: number
  cardPadding: number
  inlineButtonMinWidth: number
  optionRowMinHeight: number
  planPreviewMaxHeight: number
  planPreviewFullMinHeight: number
  rootGap: number
  rootPaddingHorizontal: number
  stackInlineInputRows: boolean
  taskCountPillMinHeight: number
  taskHeaderGap: number
  taskHeaderMinHeight: number
}

/**
 * NaN, infinity, zero and negative numbers all give way to `otherwise`.
 */
const readable = (value: number, otherwise: number) => (Number.isFinite(value) && value > 0 ? value : otherwise)

/** The sizes of a request card. Narrow screens and cards with many actions are set tighter, never below a finger. */
export function buildInteractionTouchLayout(card: {
  screenWidth: number
  actionCount: number
}): InteractionTouchLayout {
  const width = readable(card.screenWidth, DEFAULT_WIDTH)
  // Either reason is enough: a width of 390 with 4 actions is compact, with 3 it is not. At 360 it
  // is compact whatever the count.
  const compact = width <= COMPACT_WIDTH || Math.floor(readable(card.actionCount, 0)) > ROOMY_ACTIONS
  const size = (narrow: number, regular: number) => (compact ? narrow : regular)
  const gap = size(4, 8)
  const padding = size(12, 16)
  return {
    compact,
    actionButtonMinHeight: 44,
    actionButtonMinWidth: size(76, 88),
    actionGap: gap,
    cardGap: gap,
    cardPadding: padding,
    inlineButtonMinWidth: size(68, 76),
    optionRowMinHeight: size(48, 52),
    planPreviewMaxHeight: size(208, 240),
    planPreviewFullMinHeight: size(320, 380),
    rootGap: gap,
    rootPaddingHorizontal: padding,
    stackInlineInputRows: width <= STACKED_WIDTH,
    taskCountPillMinHeight: 44,
    taskHeaderGap: gap,
    taskHeaderMinHeight: 44,
  }
}
