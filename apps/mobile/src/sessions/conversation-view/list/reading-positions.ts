import { asRecord } from '@/lib/read-record'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import type { ReadingPosition } from '../../store/messages/reading-positions'
import { type MobileHistoryAnchor, mobileMessageHistoryRowKeyByIdentity } from './history-anchor'

export interface SavedReadingPosition {
  anchor: MobileHistoryAnchor
  atEnd: boolean
}

/** It may come from disk, from an older version. */
function readReadingPosition(position: ReadingPosition | undefined): SavedReadingPosition | null {
  const value = position?.read()
  const record = asRecord(value)
  const isPlace = typeof record?.atEnd === 'boolean' && typeof asRecord(record.anchor)?.key === 'string'
  return isPlace ? (value as SavedReadingPosition) : null
}

/** Where reading stopped, and the row that stands there now; null to go on at the end. */
export function findReadingPlace(
  position: ReadingPosition | undefined,
  rows: readonly MessageRenderItem[],
): { key: string; anchor: MobileHistoryAnchor } | null {
  const saved = readReadingPosition(position)
  if (!saved || saved.atEnd) return null
  const { anchor } = saved
  const regrouped = anchor.identityKey && mobileMessageHistoryRowKeyByIdentity(rows, anchor.identityKey)
  const key = regrouped || anchor.key
  return rows.some((row) => row.key === key) ? { key, anchor } : null
}
