/**
 * Decides which entries of a list stay in sight and how many are folded away. An entry stays if it
 * is among the first few, is recent or asks for attention, and the order is kept. Some request
 * flags switch folding off, and so does an active entry that would be folded.
 */
export const SESSION_LIST_COLLAPSE_MIN_VISIBLE_COUNT = 5
export const SESSION_LIST_COLLAPSE_RECENT_WINDOW_MS = 86_400_000

export interface SessionListCollapseRequest<Entry> {
  entries: readonly Entry[]
  minVisibleCount?: number
  recentWindowMs?: number
  nowMs?: number
  getActivityMs?: (entry: Entry) => number
  showAll?: boolean
  disableCollapse?: boolean
  isFiltering?: boolean
  /** An entry that must never be folded away: where it would be, nothing is. */
  isActiveEntry?: (entry: Entry) => boolean
  hasAttentionEntry?: (entry: Entry) => boolean
}
export interface SessionListCollapseView<Entry> {
  visibleEntries: readonly Entry[]
  isOverflowing: boolean
  totalCount: number
  hiddenCount: number
}

/** The first entries of a long list, with those that are recent or ask for somebody. */
export function getSessionListCollapseView<Entry>(
  request: SessionListCollapseRequest<Entry>,
): SessionListCollapseView<Entry> {
  const { entries, nowMs, getActivityMs, isActiveEntry, hasAttentionEntry } = request
  const totalCount = entries.length
  const everything = { visibleEntries: entries, isOverflowing: false, totalCount, hiddenCount: 0 }
  if (request.showAll || request.disableCollapse || request.isFiltering) return everything
  // Rounded and never below 0: 2.6 keeps the first three, -1 keeps none by place.
  const minimum = Math.max(0, Math.round(request.minVisibleCount ?? SESSION_LIST_COLLAPSE_MIN_VISIBLE_COUNT))
  const window = Math.max(0, request.recentWindowMs ?? SESSION_LIST_COLLAPSE_RECENT_WINDOW_MS)
  // Without a usable nowMs the cut-off is infinite, so no finite time counts as recent. An entry
  // without a time becomes NaN, which fails the comparison as well.
  const cutOff = nowMs !== undefined && Number.isFinite(nowMs) ? nowMs - window : Number.POSITIVE_INFINITY
  const isVisible = (entry: Entry, at: number) =>
    at < minimum || (getActivityMs?.(entry) ?? Number.NaN) >= cutOff || hasAttentionEntry?.(entry) === true
  if (entries.some((entry, at) => isActiveEntry?.(entry) && !isVisible(entry, at))) return everything
  const visibleEntries = entries.filter(isVisible)
  const hiddenCount = totalCount - visibleEntries.length
  return { visibleEntries, isOverflowing: hiddenCount > 0, totalCount, hiddenCount }
}
