/*
 * Keeps one JSON value per authority on disk and hands it back only if the caller's validator
 * accepts it. An ended authority, like a failed disk write, gives null or false.
 */
import { parseJson } from '@/lib/read-record'
import { type HistoryDiskAuthority, historyDisk } from './history-disk-authority'
import { HISTORY_DISK_ITEM_BYTES, historyValueBytes } from './history-disk-store'

/** Conversations of other kinds keep their pages beside the session histories. */

export async function readConversationDisk<Value>(
  authority: HistoryDiskAuthority,
  validate: (value: unknown) => value is Value,
): Promise<Value | null> {
  const text = authority.current() ? await historyDisk().read(authority.key, authority.current) : null
  const value = text === null ? undefined : parseJson(text)
  try {
    return authority.current() && validate(value) ? value : null
  } catch {
    return null
  }
}

export async function writeConversationDisk(authority: HistoryDiskAuthority, value: unknown): Promise<boolean> {
  // The estimate charges six bytes for each character, so a bare string of more than 1,398,101
  // characters is refused before it is serialized, even where its JSON would fit.
  if (!authority.current() || historyValueBytes(value, HISTORY_DISK_ITEM_BYTES) > HISTORY_DISK_ITEM_BYTES) return false
  try {
    return await historyDisk().write(authority.key, JSON.stringify(value), authority.current)
  } catch {
    return false
  }
}
