/**
 * Derives the sizes inside a message from the window width by choosing between a narrow and a
 * regular value and by clamping what depends on the space left. Nothing is stored, so the same
 * width gives the same layout. A measured width is handled apart from this: it replaces the
 * current one only when it is positive and more than one unit away.
 */
const DEFAULT_WIDTH = 390
const COMPACT_WIDTH = 360

/** The sizes of everything inside a message, from the width of the window alone. */
export interface MessageContentLayout {
  compact: boolean
  markdownTableAvailableWidth: number
  markdownTableCellMinWidth: number
  markdownBodyGap: number
  markdownListGap: number
  markdownListMarkerWidth: number
  codePaddingHorizontal: number
  codePaddingVertical: number
  attachmentGap: number
  attachmentImageMaxWidth: number
  attachmentImageMaxHeight: number
  fileChipMaxWidth: number
  fileChipMinHeight: number
  fileChipIconWidth: number
  diffCardGap: number
  diffCardPadding: number
  toolResultMaxLines: number
  imagePreviewWidth: number
  imagePreviewHeight: number
  mediaPreviewWidth: number
  mediaGap: number
  mediaPlaceholderMinHeight: number
}

/**
 * Zero, negative, infinite and missing values all give way to the fallback.
 */
export const readableSize = (value: number | undefined, otherwise: number): number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : otherwise

export function buildMessageContentLayout({ screenWidth }: { screenWidth: number }): MessageContentLayout {
  const width = readableSize(screenWidth, DEFAULT_WIDTH)
  const compact = width <= COMPACT_WIDTH
  const size = (narrow: number, regular: number) => (compact ? narrow : regular)
  // A window of 390 leaves 326, and one of 360, which is still compact, leaves 312. Below 328 the
  // lower bound of 280 takes over.
  const tableWidth = Math.max(280, width - size(48, 64))
  // Two previews and the gap between them fill the table width: 326 less 8, halved, is 159.
  const half = Math.floor((tableWidth - size(6, 8)) / 2)
  // With a half of 159 the upper bound decides and gives 148, from which the height becomes 96. A
  // window of 320 has a half of 137 and keeps it.
  const imagePreviewWidth = Math.max(124, Math.min(148, half))
  return {
    compact,
    markdownTableAvailableWidth: tableWidth,
    markdownTableCellMinWidth: size(96, 112),
    markdownBodyGap: size(12, 14),
    markdownListGap: size(6, 8),
    markdownListMarkerWidth: size(20, 24),
    codePaddingHorizontal: size(10, 12),
    codePaddingVertical: size(8, 10),
    attachmentGap: size(6, 8),
    attachmentImageMaxWidth: Math.min(280, tableWidth),
    attachmentImageMaxHeight: 180,
    fileChipMaxWidth: Math.min(228, tableWidth),
    fileChipMinHeight: 32,
    fileChipIconWidth: size(24, 28),
    diffCardGap: size(4, 8),
    diffCardPadding: size(8, 10),
    toolResultMaxLines: size(6, 8),
    imagePreviewWidth,
    imagePreviewHeight: Math.round(imagePreviewWidth * 0.65),
    mediaPreviewWidth: Math.max(132, Math.min(160, half + 8)),
    mediaGap: size(6, 8),
    mediaPlaceholderMinHeight: size(84, 90),
  }
}

/** A newly measured width counts only when it really differs; rounding must not lay out a message again. */
export const nextSettledContentWidth = (current: number, measured: number): number =>
  measured > 0 && Math.abs(measured - current) > 1 ? measured : current
