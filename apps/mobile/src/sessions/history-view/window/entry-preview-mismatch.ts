/*
 * Compares the words that the session list showed with the rows held here, to tell whether newer
 * messages are missing. It answers true only when nothing else explains the difference: no
 * expected words, or unread work that may hold them, gives false.
 */
import { historyWorkSummaries } from 'tamber-shared/history/history-items'
import type { MessageRow } from 'tamber-shared/records'
import { latestSearchableMessagePreview } from '@/labels/tasks/session-previews'
import type { HistoryViewSnapshot } from '../history-view-types'

const onOneLine = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim()
const MARKUP = /[[\]{}<>*`#_~\\&]|^\s*(?:[-+]|\d+[.)]) /m

/** Whether the list showed other words for the session than those held here: then newer messages are missing. */
export function hasSessionEntryPreviewMismatch(
  _entryKey: string,
  preview: string | null | undefined,
  fallback: string | null | undefined,
  rows: readonly MessageRow[],
  { details, items }: Pick<HistoryViewSnapshot, 'details' | 'items'>,
): boolean {
  // An empty preview is not replaced by the fallback; it leaves nothing to compare.
  const expected = onOneLine(preview ?? fallback)
  if (!expected) return false
  const last = rows.findLast((row) => latestSearchableMessagePreview([row]))
  // Without such a row the time is minus infinity, so unread work of whatever age explains the
  // difference.
  const lastTime = last ? Date.parse(last.createdAt) : Number.NEGATIVE_INFINITY
  // Work that has not been read yet may hold the words.
  const isExplained = historyWorkSummaries(items).some(
    ({ key, endedAtMs }) => !details.get(key)?.complete && endedAtMs >= lastTime,
  )
  if (isExplained) return false
  if (rows.length === 0) return true
  // A preview must match in full; a fallback need only be the start of the text, so 'Fix the'
  // agrees with 'Fix the build'.
  if (preview) {
    const actual = onOneLine(latestSearchableMessagePreview(rows))
    return actual !== '' && actual !== expected
  }
  const said = rows.findLast(({ role }) => role === 'user' || role === 'assistant')?.content
  // Markup may read differently in the list, so such text proves nothing.
  if (typeof said !== 'string' || MARKUP.test(said)) return false
  const actual = onOneLine(said)
  return actual !== '' && !actual.startsWith(expected)
}
