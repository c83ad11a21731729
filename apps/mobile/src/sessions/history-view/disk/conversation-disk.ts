import { getMobileAuthOwner } from '@/auth/auth-owner'
import { getActiveMobileSessionRealm } from '@/auth/session-realm'
import { parseJson, readText } from '@/lib/read-record'
import { clearHistoryDiskWhere, type HistoryDiskAuthority, historyDisk } from './history-disk-authority'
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
  if (!authority.current() || historyValueBytes(value, HISTORY_DISK_ITEM_BYTES) > HISTORY_DISK_ITEM_BYTES) return false
  try {
    return await historyDisk().write(authority.key, JSON.stringify(value), authority.current)
  } catch {
    return false
  }
}

/** A room of the signed-in account, with all its threads. */
export function clearConversationDisk(conversationId: string): Promise<void> {
  const realm = getActiveMobileSessionRealm()
  const { accountId } = getMobileAuthOwner()
  return clearHistoryDiskWhere((parts) => {
    if (!parts || parts[0] !== realm || parts[1] !== accountId || parts[2] !== 'chat-server') return false
    const item = parseJson(readText(parts[3]) ?? '')
    return Array.isArray(item) && item[0] === conversationId
  })
}
