/*
 * Turns work summaries and a view snapshot into what one group of the conversation needs: its
 * state and the actions on it. State is computed once from the snapshot given, while the actions
 * go to the owner, so a changed snapshot needs a new binding.
 */
import type { HistoryWorkSummary } from 'tamber-shared/records'
import type { HistoryView } from '../history-view-controller'
import type { HistoryViewSnapshot, HistoryWorkBinding } from '../history-view-types'

/** The detail that stands for the work: its preview's while only that is open. */
export function shownSummary({ expanded }: HistoryViewSnapshot, summary: HistoryWorkSummary): HistoryWorkSummary {
  const { preview } = summary
  // With only the preview open the preview is returned; with both open, or neither, the work
  // itself.
  return preview && expanded.has(preview.key) && !expanded.has(summary.key) ? preview : summary
}

/** Joins one group of the conversation to the work that it stands for. */
export function bindHistoryWork(
  owner: HistoryView,
  snapshot: HistoryViewSnapshot,
  summaries: readonly HistoryWorkSummary[],
): HistoryWorkBinding {
  const keys = summaries.map(({ key }) => key)
  const details = summaries.map((summary) => snapshot.details.get(shownSummary(snapshot, summary).key))
  const previewKeys = summaries.flatMap(({ isStreaming, preview }) => (isStreaming && preview ? preview.key : []))
  // One open work opens the group: if one of three is open, toggling closes all three.
  const expanded = keys.some((key) => snapshot.expanded.has(key))
  const lines = summaries.findLast((summary) => summary.lines)?.lines
  const livePreview = !lines && previewKeys.length > 0
  return {
    owner,
    key: keys.join('|'),
    revision: summaries.map(({ revision }) => revision).join('|'),
    expanded,
    previewComplete: summaries.every(({ preview, firstMessageId }) => preview?.firstMessageId === firstMessageId),
    ...(lines && { lines }),
    livePreview,
    awaitingDetails: details.some((detail) => !detail || (!detail.complete && detail.messages.length === 0)),
    loading: details.some((detail) => detail?.loading),
    failed: details.some((detail) => detail?.error),
    // A visible group retains its works; one that is only near retains live previews, or nothing.
    setVisible(visible, preview) {
      if (visible) return owner.retainExpanded(keys)
      return preview && livePreview ? owner.retainExpanded(previewKeys) : () => {}
    },
    toggle() {
      for (const key of keys) owner.setExpanded(key, !expanded)
    },
    retry() {
      // Asks for the owner's present snapshot, since what is expanded may have changed after
      // binding.
      for (const summary of summaries) void owner.loadDetails(shownSummary(owner.getSnapshot(), summary))
    },
  }
}
