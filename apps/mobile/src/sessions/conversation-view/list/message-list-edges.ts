import type { MessageListMetrics } from './list-metrics'

/** Distance from an end of the list, in points, within which it counts as being there. */
export const DEFAULT_NEAR_BOTTOM_THRESHOLD = 96
export const DEFAULT_LOAD_EARLIER_THRESHOLD = 96

export const isNearMessageListBottom = (
  metrics: MessageListMetrics,
  threshold = DEFAULT_NEAR_BOTTOM_THRESHOLD,
): boolean =>
  metrics.contentHeight <= metrics.viewportHeight ||
  metrics.offsetY + metrics.viewportHeight >= metrics.contentHeight - threshold

export const isNearMessageListTop = (
  { offsetY }: MessageListMetrics,
  threshold = DEFAULT_LOAD_EARLIER_THRESHOLD,
): boolean => offsetY <= threshold

/** How far from the start older history is fetched ahead: two screens. */
export const historyPrefetchThreshold = (viewportHeight: number): number =>
  Number.isFinite(viewportHeight) && viewportHeight > 0
    ? Math.max(DEFAULT_LOAD_EARLIER_THRESHOLD, Math.ceil(2 * viewportHeight))
    : DEFAULT_LOAD_EARLIER_THRESHOLD
