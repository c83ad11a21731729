/**
 * Turns a screen's width, the amount it shows and its kind into a set of gaps, paddings and
 * minimum sizes. One compact flag is decided first and drives most of the measures; the kind then
 * widens gaps for forms and browsers and raises the empty area of lists. The result depends on the
 * arguments alone.
 */
export type MainWindowKind = 'detail' | 'list' | 'form' | 'browser'

export interface MainWindowContent {
  screenWidth: number
  metricCount: number
  actionCount: number
  kind?: MainWindowKind
}

const DEFAULT_WIDTH = 390
const COMPACT_WIDTH = 360
/** A screen with this much to show is compact up to a greater width. */
const CROWDED = { items: 4, width: 400 }
const STACKED_ROWS_WIDTH = 340

/**
 * NaN, infinite and negative counts become 0, and 2.7 becomes 2, so one bad count cannot spoil the
 * sum of items.
 */
const wholeCount = (count: number) => (Number.isFinite(count) && count > 0 ? Math.floor(count) : 0)

export type MainWindowLayout = ReturnType<typeof buildMainWindowLayout>

/** The measures of a main-window screen, from its width and how much it shows. */
export function buildMainWindowLayout({ screenWidth, metricCount, actionCount, kind = 'detail' }: MainWindowContent) {
  const width = Number.isFinite(screenWidth) && screenWidth > 0 ? screenWidth : DEFAULT_WIDTH
  const items = wholeCount(metricCount) + wholeCount(actionCount)
  // At 390 wide, three metrics and one action make 4 items and the screen is compact; with 3 items
  // it is not. At 360 it is compact whatever it shows.
  const compact = width <= COMPACT_WIDTH || (items >= CROWDED.items && width < CROWDED.width)
  // Forms and browsers keep the full summary gap between blocks, 12 or 8. Other kinds get 8, or 6
  // when compact, because 8 - 4 would fall below the floor of 6.
  const formLike = kind === 'form' || kind === 'browser'
  const blockPadding = compact ? 12 : 16
  const summaryGap = compact ? 8 : 12
  const emptyHeight = compact ? 132 : 152
  return {
    compact,
    stackInlineRows: width <= STACKED_ROWS_WIDTH,
    blockPadding,
    summaryGap,
    blockGap: formLike ? summaryGap : Math.max(summaryGap - 4, 6),
    contentGap: formLike ? summaryGap + 4 : summaryGap,
    contentPaddingHorizontal: blockPadding,
    contentPaddingVertical: blockPadding,
    emptyMinHeight: kind === 'list' ? emptyHeight + 24 : emptyHeight,
    emptyPadding: blockPadding,
    inlineActionMinHeight: compact ? 38 : 42,
    inlineActionMinWidth: compact ? 74 : 88,
    listPaddingHorizontal: blockPadding,
    listPaddingVertical: summaryGap,
    listSeparatorInset: compact ? 20 : 24,
    metricGap: compact ? 6 : 8,
    metricMinHeight: (formLike ? 58 : 36) + (compact ? 0 : formLike ? 4 : 2),
    metricMinWidth: compact ? 88 : 96,
    toolbarGap: summaryGap,
    toolbarMinHeight: compact ? 52 : 56,
    toolbarPaddingHorizontal: blockPadding,
    toolbarPaddingVertical: summaryGap,
  }
}
