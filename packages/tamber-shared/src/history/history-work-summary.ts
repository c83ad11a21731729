/*
 * Describes a run of rows by its ids, times, artifacts and counts, without the rows themselves.
 * `summarizeHistoryWork` puts this together from the smaller functions, which can also be used
 * alone. Live rows are told from stored ones by the prefix of their id.
 */
import { fnv1a } from '../fnv1a.ts'
import { asRecord, readFitting, readMoment } from '../read-record.ts'
import type { HistoryRow, HistoryWorkSummary } from '../records.ts'
import { HISTORY_LIVE_PREFIX } from './history-items.ts'

export const timeOfRow = ({ createdAt }: HistoryRow): number | null => readMoment(createdAt)
/** A thought is dated when it began and ends later. */
export const endOfRow = (row: HistoryRow): number | null =>
  (row.role === 'thinking' ? readMoment(asRecord(row.content)?.finishedAt) : null) ?? timeOfRow(row)

export const artifactsOf = (rows: readonly HistoryRow[]): Record<string, unknown>[] =>
  rows.flatMap(({ historyArtifacts }) => readFitting(historyArtifacts, asRecord))

const isLive = ({ id }: HistoryRow) => id.startsWith(HISTORY_LIVE_PREFIX)

/**
 * The hash of each row is the seed for the next, so the order of the rows counts as well as their
 * content.
 */
export const historyRowsHash = (rows: readonly HistoryRow[]): number =>
  rows.reduce((hash, row) => fnv1a(JSON.stringify(row), hash), fnv1a(''))

/**
 * Three rows ending in `m3` give `m3:3:` and the hash.
 */
export const historyRevision = (rows: readonly HistoryRow[]): string =>
  `${rows.at(-1)?.id}:${rows.length}:${historyRowsHash(rows)}`

/** First and last rows, and which of them are still being written. */
export function rowRange(rows: readonly HistoryRow[]) {
  const stored = rows.filter((row) => !isLive(row))
  const [first, firstStored] = [rows[0] as HistoryRow, stored[0]]
  // With stored rows only, the extra fields are left out. With live rows only, there are live ids
  // but no stored range.
  return {
    firstMessageId: first.id,
    lastMessageId: (rows.at(-1) as HistoryRow).id,
    ...(stored.length < rows.length && {
      ...(firstStored && { firstStoredMessageId: firstStored.id, lastStoredMessageId: stored.at(-1)?.id }),
      liveMessageIds: rows.filter(isLive).map(({ id }) => id),
    }),
  }
}

/** `rows` is not empty. Work counts from `startMs`, when what stands before it was said. */
export function summarizeHistoryWork(
  rows: readonly HistoryRow[],
  anchor: HistoryRow,
  isStreaming: boolean,
  startMs: number | null,
): HistoryWorkSummary {
  // An empty `clientId` falls back to the id as well.
  const anchorClientId = anchor.clientId || anchor.id
  // One row without a readable time makes the end 0, as the latest of the others might be too
  // early.
  const ends = rows.map(endOfRow)
  const artifacts = artifactsOf(rows)
  return {
    key: `work-${anchorClientId}`,
    anchorClientId,
    ...rowRange(rows),
    startedAtMs: startMs ?? timeOfRow(rows[0] as HistoryRow) ?? 0,
    endedAtMs: ends.includes(null) ? 0 : Math.max(...(ends as number[])),
    ...(artifacts.length > 0 && { artifacts }),
    messageCount: rows.length,
    toolCount: rows.filter(({ role }) => role === 'tool_use').length,
    isStreaming,
    revision: historyRevision(rows),
  }
}
