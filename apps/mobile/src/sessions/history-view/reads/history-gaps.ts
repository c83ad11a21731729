import { HISTORY_GAP_SPLIT_MS } from 'tamber-shared/history/work-runs'
import type { MessageRow } from 'tamber-shared/records'
import {
  isHostMessageRow,
  MESSAGE_FETCH_PAGE_SIZE,
  oldestMessageCursor,
} from '@/device-link/remote-sync/message-window-paging'

export const HISTORY_GAP_PROBE_LIMIT = 1
export const HISTORY_GAP_PROBE_MAX_STEPS = 8
export const HISTORY_BACKFILL_MAX_ROWS = 400
export const HISTORY_BACKFILL_MAX_REQUESTS = Math.ceil(HISTORY_BACKFILL_MAX_ROWS / MESSAGE_FETCH_PAGE_SIZE) + 7
export const HISTORY_BACKFILL_MAX_GAPS_PER_VISIT = 3
export const HISTORY_GAP_MAX_CONSIDERED_PER_VISIT = 6

/** Two rows so far apart in time that others may be missing between them. */
export interface HistoryWindowGap {
  newerId: string
  olderId: string
  newerMs: number
  olderMs: number
  gapMs: number
}
export type HistoryBackfillOutcome = 'cancelled' | 'exhausted' | 'contiguous' | 'covered' | 'budget' | 'failed'

export const historyWindowGapKey = ({ olderMs, newerMs }: Pick<HistoryWindowGap, 'olderMs' | 'newerMs'>): string =>
  `${olderMs}→${newerMs}`

/** The newest gap that has not been looked at. */
export function findHistoryWindowGap(
  rows: readonly MessageRow[],
  known: ReadonlySet<string> = new Set(),
): HistoryWindowGap | null {
  const timed = rows
    .flatMap(({ id, createdAt }) => {
      const time = Date.parse(createdAt)
      return id && !id.startsWith('mobile-system-') && !Number.isNaN(time) ? [{ id, time }] : []
    })
    .sort((a, b) => b.time - a.time || (a.id < b.id ? 1 : -1))
  for (const [at, newer] of timed.entries()) {
    const older = timed[at + 1]
    if (!older || newer.time - older.time <= HISTORY_GAP_SPLIT_MS) continue
    const gap = { newerId: newer.id, olderId: older.id, newerMs: newer.time, olderMs: older.time }
    if (!known.has(historyWindowGapKey(gap))) return { ...gap, gapMs: newer.time - older.time }
  }
  return null
}

export interface HistoryBackfill {
  listPage: (before: string, limit: number) => Promise<MessageRow[]>
  merge: (rows: MessageRow[]) => void
  isCancelled: () => boolean
}

/** Reads back from the newer side of a gap until the older one is reached. Never fails. */
export async function backfillHistoryWindowGap(
  gap: HistoryWindowGap,
  backfill: HistoryBackfill,
): Promise<HistoryBackfillOutcome> {
  try {
    return await fillGap(gap, backfill)
  } catch {
    return 'failed'
  }
}

async function fillGap(
  { newerId, newerMs, olderMs }: HistoryWindowGap,
  { isCancelled, listPage, merge }: HistoryBackfill,
): Promise<HistoryBackfillOutcome> {
  let cursor = newerId
  let rowCount = 0
  let readCount = 0
  /** Null once the gap is no longer to be filled. */
  const read = async (limit: number) => {
    const rows = await listPage(cursor, limit)
    readCount++
    return isCancelled() ? null : rows
  }
  const take = (rows: MessageRow[]) => {
    merge(rows)
    rowCount += rows.length
    // Whatever the order in which the computer lists them, the next page ends at the oldest.
    const next = oldestMessageCursor(rows)
    const hasMoved = next !== null && next !== cursor
    cursor = next ?? cursor
    return hasMoved
  }
  if (isCancelled()) return 'cancelled'
  // Mostly nothing is missing and the session just rested: a single row tells.
  for (let step = 0; step < HISTORY_GAP_PROBE_MAX_STEPS; step++) {
    const rows = await read(HISTORY_GAP_PROBE_LIMIT)
    if (!rows) return 'cancelled'
    if (rows.length === 0) return 'exhausted'
    const time = Date.parse(rows.findLast(isHostMessageRow)?.createdAt ?? '')
    if (time <= olderMs) return 'contiguous'
    take(rows)
    if (time !== newerMs) break
  }
  while (rowCount < HISTORY_BACKFILL_MAX_ROWS && readCount < HISTORY_BACKFILL_MAX_REQUESTS) {
    const rows = await read(MESSAGE_FETCH_PAGE_SIZE)
    if (!rows) return 'cancelled'
    if (rows.length === 0) return 'exhausted'
    const hasMoved = take(rows)
    if (rows.some(({ createdAt }) => Date.parse(createdAt) <= olderMs)) return 'covered'
    if (!hasMoved) return 'exhausted'
  }
  return 'budget'
}
