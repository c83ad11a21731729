import { historyViewLeaves, historyWorkSummaries } from 'tamber-shared/history/history-items'
import type { MessageRow } from 'tamber-shared/records'
import { asRecord, readMoment, readText } from '@/lib/read-record'
import type { HistoryViewSnapshot } from '../history-view-types'

export const rowName = (row: MessageRow): string => row.clientId || row.id || ''
/** 0 for a row without a time. */
export const rowTime = (row: MessageRow): number => readMoment(row.createdAt) ?? 0

/** What the phone has of a row, in the place that the computer gave it. */
export function liveContentWithHistoryOrder(live: MessageRow, history: MessageRow): MessageRow {
  const { createdAt, rowid } = history
  return live.createdAt === createdAt && live.rowid === rowid ? live : { ...live, createdAt, rowid }
}

/** Up to when the view tells what happened. */
export function historyViewEndMs({ items }: Pick<HistoryViewSnapshot, 'items'>): number {
  let end = 0
  for (const leaf of historyViewLeaves(items))
    if (leaf.type === 'messages') for (const row of leaf.messages) end = Math.max(end, rowTime(row))
  for (const { endedAtMs } of historyWorkSummaries(items)) end = Math.max(end, endedAtMs)
  return end
}

const bodyOf = ({ content }: MessageRow) => readText(content) ?? readText(asRecord(content)?.text)

/** The computer saved the answer while it was still being written. */
export function savedBodyIsPrefixOf(saved: MessageRow, live: MessageRow): boolean {
  const savedBody = bodyOf(saved)
  const liveBody = bodyOf(live)
  if (savedBody === null || liveBody === null) return false
  return savedBody.length < liveBody.length && liveBody.startsWith(savedBody)
}
