/*
 * Joins the row places with the last scroll metrics into the layout that the history anchor
 * functions read. Positions are looked up when asked for, not copied.
 */
import type { MessageRenderItem } from '../../conversation/items/render-items'
import {
  type MessageListLayoutState,
  mobileHistoryTopOffsetAdjustment,
  mobileMessageHistoryRowKeyByIdentity,
} from './history-anchor'
import type { MessageListMetrics } from './list-metrics'
import type { RowPlaces } from './row-window'

/** Where every row stands, as the search for a place to keep asks for it. */
export function messageListLayout(
  places: RowPlaces<MessageRenderItem>,
  { offsetY, viewportHeight, contentHeight }: MessageListMetrics,
  footerSize: number,
) {
  const layout: MessageListLayoutState & { data: readonly MessageRenderItem[] } = {
    data: places.rows,
    start: places.indexAt(offsetY),
    scroll: offsetY,
    scrollLength: viewportHeight,
    contentLength: contentHeight,
    // A row without a finite height has not been measured, and NaN makes the anchor search pass
    // over it.
    positionAtIndex: (index) => (Number.isFinite(places.height(index)) ? places.top(index) : Number.NaN),
    sizeAtIndex: (index) => places.height(index),
    positionByKey: (key) => layout.positionAtIndex(places.indexOf(key)),
    keyByIdentity: (identity) => mobileMessageHistoryRowKeyByIdentity(places.rows, identity),
  }
  // Set last because the calculation reads positions and sizes through the finished layout.
  // Content that overflows the viewport gets 0 here.
  layout.topOffsetAdjustment = mobileHistoryTopOffsetAdjustment(layout, {
    baseTopOffset: 0,
    footerSize,
    bottomPadding: 0,
  })
  return layout
}
