/*
 * Keeps the last known pull requests of each user in the key-value store, as one JSON text per
 * user under a shared prefix. Reading checks the rows again and drops those that do not fit;
 * writing trims them to a row limit and a byte limit. Storage failures are swallowed, so callers
 * see an empty list or a finished write instead of an error.
 */
import { byteLength } from 'tamber-shared/reliable-frames'
import { asRecord, parseJson, readFitting, readText } from '@/lib/read-record'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { MAX_STATUS_QUERIES, type PrStatus } from './pr-status'
import { type HomeSessionPrInfo, type PrWithStatus, readPrRef } from './session-pull-requests'

const KEY_PREFIX = 'zephyn.mobile.homeSessionPr.v1.'
export const MAX_PERSISTED_PR_ROWS = 200
export const MAX_PERSISTED_PR_BYTES = 131_072

export interface StoredPr {
  deviceId: string
  sessionId: string
  related: boolean
  value: HomeSessionPrInfo
}

export async function readStoredPrs(userId: string): Promise<StoredPr[]> {
  const text = await keyValueStore.getItem(KEY_PREFIX + userId).catch(() => null)
  const rows = asRecord(parseJson(text ?? ''))?.rows
  // The slice comes before the check, so unreadable rows use up the limit too; flatMap then drops
  // each row that reads as null.
  return Array.isArray(rows) ? rows.slice(0, MAX_PERSISTED_PR_ROWS).flatMap((row) => readRow(row) ?? []) : []
}

function readRow(value: unknown): StoredPr | null {
  const row = asRecord(value)
  const deviceId = readText(row?.deviceId)
  const sessionId = readText(row?.sessionId)
  const main = readEntry(row?.value)
  if (deviceId === null || sessionId === null || !main) return null
  const related = row?.related === true
  const additional = readFitting(asRecord(row?.value)?.additional, readEntry, MAX_STATUS_QUERIES)
  return { deviceId, sessionId, related, value: { ...main, ...(related && { additional }) } }
}

function readEntry(value: unknown): PrWithStatus | null {
  const entry = asRecord(value)
  const ref = readPrRef(entry?.ref)
  const status = asRecord(entry?.status)
  // A status without a boolean ok becomes null while its reference is kept. The other status
  // fields are not checked here.
  return ref && { ref, status: typeof status?.ok === 'boolean' ? (status as unknown as PrStatus) : null }
}

/** The newest rows that fit; `isWanted` turns false when the account's data is cleared meanwhile. */
export async function writeStoredPrs(userId: string, newestFirst: StoredPr[], isWanted: () => boolean): Promise<void> {
  const key = KEY_PREFIX + userId
  const textOf = (rows: StoredPr[]) => JSON.stringify({ version: 1, rows })
  let rows = newestFirst.slice(0, MAX_PERSISTED_PR_ROWS)
  // Halving drops the oldest rows, which stand last: 200 rows that are too large become 100, then
  // 50. One row that is too large alone becomes 0 rows, and the key is removed.
  while (rows.length > 0 && byteLength(textOf(rows)) > MAX_PERSISTED_PR_BYTES) {
    rows = rows.slice(0, Math.floor(rows.length / 2))
  }
  const ignore = () => undefined
  if (rows.length === 0) return keyValueStore.removeItem(key).catch(ignore)
  await keyValueStore.setItem(key, textOf(rows)).catch(ignore)
  // Asked again after the write, because a clearing that ran while setItem was pending may have
  // come too early to remove this text.
  if (!isWanted()) await keyValueStore.removeItem(key).catch(ignore)
}

/**
 * Goes by the prefix, so it removes the rows of every user on this device, not just one.
 */
export async function removeStoredPrs(): Promise<void> {
  const keys = await keyValueStore.getAllKeys().catch(() => [])
  await keyValueStore.multiRemove(keys.filter((key) => key.startsWith(KEY_PREFIX))).catch(() => undefined)
}
