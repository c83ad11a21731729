/*
 * Decides whether a session has messages older than the rows at hand, whether its newest messages
 * must be read again on reopening, and how the control for loading earlier ones looks. The answers
 * come from row counts, the computer's own count and page sizes; nothing is kept between calls.
 * The two builders take such an answer as a flag and add the texts, one for the plain list and one
 * for a search.
 */
import type { MessageRow, SessionRecord } from 'tamber-shared/records'
import { isHostMessageRow, MESSAGE_PAGE_SIZE } from '@/device-link/remote-sync/message-window-paging'
import { memoizedTranslation as text } from '@/i18n/presentation-localizer'
import { asRecord, readNumber } from '@/lib/read-record'

const countRealMessages = (rows: readonly MessageRow[]) => rows.filter(isHostMessageRow).length

/**
 * This counts all rows, not just the host's. A short page still tells of more when one of its rows
 * was marked as trimmed.
 */
export const hasMoreOlderMessages = (rows: readonly MessageRow[], pageSize = MESSAGE_PAGE_SIZE): boolean =>
  rows.length >= pageSize || rows.some((row) => row.agentMeta?.remoteRowsTrimmed === true)

export function hasOlderMessagesByServerCount(count: unknown, rows: readonly MessageRow[]): boolean {
  const known = readNumber(count)
  // A count of 120 with 80 host rows held means more; a count that cannot be read means no.
  return known !== null && known > countRealMessages(rows)
}

/** For rows that were held already: only the computer's own count, or a full page, tells of more. */
export function hasOlderMessagesAfterReopen(
  count: unknown,
  rows: readonly MessageRow[],
  pageSize = MESSAGE_PAGE_SIZE,
): boolean {
  const held = countRealMessages(rows)
  // With nothing held the answer is no, even if the count says 40, because there is nothing that
  // older rows could join.
  return held > 0 && (readNumber(count) === null ? held >= pageSize : hasOlderMessagesByServerCount(count, rows))
}

const messageCount = (session: SessionRecord | null | undefined) => readNumber(asRecord(session?._count)?.messages)

/** Whether the newest messages of a session that is opened again must be read again. */
export function shouldRefreshLatestMessageWindowOnReopen(reopened: {
  freshSession: SessionRecord
  storedSession?: SessionRecord | null
  messageWindowSynced: boolean
}): boolean {
  const { freshSession, storedSession, messageWindowSynced } = reopened
  // Without a stored session its time counts as empty, which differs from a real one, so the
  // messages are read again.
  if (!messageWindowSynced || (storedSession?.updatedAt ?? '') !== freshSession.updatedAt) return true
  const counts = [messageCount(freshSession), messageCount(storedSession)]
  // Counts matter only when both are known: 12 against 13 reads again, 12 against null does not.
  return !counts.includes(null) && counts[0] !== counts[1]
}

export interface LoadEarlierAction {
  accessibilityLabel: string
  disabled: boolean
  label: string
  visible: boolean
}

export function buildMessageLoadEarlierAction(list: {
  hasOlderMessages: boolean
  visibleMessageCount: number
  loading: boolean
}): LoadEarlierAction {
  const { hasOlderMessages, visibleMessageCount, loading } = list
  const accessibilityLabel = text('message.loadEarlier.label')
  return {
    accessibilityLabel,
    disabled: loading,
    label: loading ? text('message.loadEarlier.loading') : accessibilityLabel,
    visible: hasOlderMessages && visibleMessageCount > 0,
  }
}

export function buildSearchLoadEarlierAction(search: {
  query: string
  hasOlderMessages: boolean
  hasHits: boolean
  loading: boolean
}): LoadEarlierAction {
  const { query, hasOlderMessages, hasHits, loading } = search
  // Loading goes before hits, so a running search says that it is searching even when it has found
  // something.
  const key = loading ? 'searching' : hasHits ? 'searchFurther' : 'searchEarlier'
  return {
    accessibilityLabel: text('message.loadEarlier.searchLabel'),
    disabled: loading,
    label: text(`message.loadEarlier.${key}`),
    visible: query.trim() !== '' && hasOlderMessages,
  }
}
