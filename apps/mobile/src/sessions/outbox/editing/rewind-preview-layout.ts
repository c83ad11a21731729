/**
 * Works out the sizes of the rewind preview from screen measures, replacing any that is not finite
 * or not above zero with a default, so that no size becomes NaN or negative.
 */
const positive = (value: number, otherwise: number) => (Number.isFinite(value) && value > 0 ? value : otherwise)

export function buildRewindPreviewLayout({ screenWidth, fileCount }: { screenWidth: number; fileCount: number }) {
  const compact = positive(screenWidth, 390) <= 360
  const space = compact ? 12 : 16
  return {
    compact,
    containerMarginHorizontal: space,
    containerPadding: space,
    fileRowMinHeight: compact ? 30 : 32,
    visibleFileCount: Math.min(Math.floor(positive(fileCount, 0)), compact ? 4 : 6),
  }
}

export function rewindPreviewMaxHeight(heights: {
  screenHeight: number
  topOverlayHeight: number
  bottomOverlayHeight: number
}): number {
  const { screenHeight, topOverlayHeight, bottomOverlayHeight } = heights
  const taken = positive(topOverlayHeight, 0) + positive(bottomOverlayHeight, 0)
  // A screen of 800 with overlays of 100 and 60 leaves 624.
  return Math.max(0, positive(screenHeight, 844) - taken - 16)
}
