/** Where a list stands, in points, as its last scroll event told. */
export interface MessageListMetrics {
  contentHeight: number
  offsetY: number
  viewportHeight: number
}

export const mobileMessageListEndOffset = ({ contentHeight, viewportHeight }: MessageListMetrics): number =>
  Math.max(0, contentHeight - viewportHeight)

export const distanceFromEnd = (metrics: MessageListMetrics): number =>
  mobileMessageListEndOffset(metrics) - metrics.offsetY
