import { fnv1a } from 'tamber-shared/fnv1a'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent, type MobileAuthOwner } from '@/auth/auth-owner'
import { asRecord, parseJson } from '@/lib/read-record'
import type { RemoteMessage } from '../../store/messages/message-identity'
import type { HistoryCacheReceipt } from '../history-view-types'
import { historyCacheReceiptFollows, nextHistoryCacheReceipt } from '../reads/history-receipts'
import { normalizeCachedMessages } from './cached-rows'
import { messageCacheStorage as storage } from './message-cache-storage'

/** Allows one writer to store a session's messages, until the account changes, the copies are cleared or replaced. */
export interface SessionMessageCacheWriteAuthority {
  readonly capturedReceipt: HistoryCacheReceipt
  readonly key: string
  readonly owner: MobileAuthOwner
  readonly globalEpoch: number
  readonly keyEpoch: number
}
type Authority = SessionMessageCacheWriteAuthority

const PREFIX = 'zqt.mobileSessionMessageCache.v1'
const VERSION = 1
const MAX_PART_LENGTH = 40

let globalEpoch = 0
let clearing: Promise<void> | null = null
const keyEpochs = new Map<string, number>()
/** The end of each conversation's chain of operations. */
const tails = new Map<string, Promise<void>>()
const openBatches = new Map<string, { authority: Authority; rows: RemoteMessage[]; done: Promise<void> }>()

export function sessionMessageCacheKey(deviceId: string, sessionId: string): string | null {
  const ids = [deviceId.trim(), sessionId.trim()]
  if (ids.includes('')) return null
  const parts = ids.flatMap((id) => [
    id.replace(/[^\w.-]/g, '_').slice(0, MAX_PART_LENGTH),
    fnv1a(id).toString(16).padStart(8, '0'),
  ])
  return [PREFIX, ...parts].join('.')
}

export function captureSessionMessageCacheWriteAuthority(deviceId: string, sessionId: string): Authority | null {
  const owner = getMobileAuthOwner()
  const key = sessionMessageCacheKey(deviceId, sessionId)
  if (clearing || !owner.accountKey || !key) return null
  return { capturedReceipt: nextHistoryCacheReceipt(), key, owner, globalEpoch, keyEpoch: keyEpochs.get(key) ?? 0 }
}

export function isSessionMessageCacheWriteAuthorityCurrent(authority: Authority | null): boolean {
  if (!authority || authority.globalEpoch !== globalEpoch) return false
  return isMobileAuthOwnerCurrent(authority.owner) && authority.keyEpoch === (keyEpochs.get(authority.key) ?? 0)
}

/** Runs after everything that was begun for the conversation before. A failure stays its own. */
function inOrder(key: string, work: () => Promise<void>): Promise<void> {
  openBatches.delete(key)
  const tail = (tails.get(key) ?? Promise.resolve()).then(work).catch(() => undefined)
  tails.set(key, tail)
  void tail.then(() => {
    if (tails.get(key) === tail) tails.delete(key)
  })
  return tail
}

const serialize = ({ owner }: Authority, messages: readonly RemoteMessage[]) =>
  JSON.stringify({ version: VERSION, updatedAt: Date.now(), accountKey: owner.accountKey, messages })
/** Two accounts may reach the same computer. Older entries name no account, and the oldest are bare lists. */
function rowsOfEntry({ owner }: Authority, entry: unknown): RemoteMessage[] {
  const { accountKey = owner.accountKey, messages } = asRecord(entry) ?? { messages: entry }
  return accountKey === owner.accountKey ? normalizeCachedMessages(messages) : []
}

/** True when the rows are on disk. With `merge` rows that came since the authority was captured are kept. */
export async function cacheSessionMessagesIfCurrent(
  authority: Authority | null,
  rows: readonly RemoteMessage[],
  merge = true,
): Promise<boolean> {
  const isCurrent = () => isSessionMessageCacheWriteAuthorityCurrent(authority)
  if (!authority || !isCurrent()) return false
  const given = normalizeCachedMessages(rows)
  let isWritten = false
  await inOrder(authority.key, async () => {
    if (!isCurrent()) return
    if (given.length === 0) return storage.removeItem(authority.key)
    const held = merge ? parseJson((await storage.getItem(authority.key)) ?? '') : null
    const newer = rowsOfEntry(authority, held).filter((row) =>
      historyCacheReceiptFollows(row.cacheReceipt, authority.capturedReceipt),
    )
    if (!isCurrent()) return
    await storage.setItem(authority.key, serialize(authority, normalizeCachedMessages([...given, ...newer])))
    isWritten = true
  })
  return isWritten && isCurrent()
}

export async function cacheSessionMessages(
  deviceId: string,
  sessionId: string,
  rows: readonly RemoteMessage[],
): Promise<void> {
  await cacheSessionMessagesIfCurrent(captureSessionMessageCacheWriteAuthority(deviceId, sessionId), rows)
}

/** The rows are all there is: writes that were begun before no longer count. An empty list takes the copy away. */
export async function replaceCachedSessionMessages(
  deviceId: string,
  sessionId: string,
  rows: readonly RemoteMessage[],
): Promise<boolean> {
  const key = sessionMessageCacheKey(deviceId, sessionId)
  if (!key) return false
  keyEpochs.set(key, (keyEpochs.get(key) ?? 0) + 1)
  return cacheSessionMessagesIfCurrent(captureSessionMessageCacheWriteAuthority(deviceId, sessionId), rows, false)
}

export async function getCachedSessionMessages(deviceId: string, sessionId: string): Promise<RemoteMessage[]> {
  const authority = captureSessionMessageCacheWriteAuthority(deviceId, sessionId)
  if (!authority) return []
  const isCurrent = () => isSessionMessageCacheWriteAuthorityCurrent(authority)
  let rows: RemoteMessage[] = []
  await inOrder(authority.key, async () => {
    const text = isCurrent() ? await storage.getItem(authority.key) : null
    if (text !== null && isCurrent()) rows = rowsOfEntry(authority, parseJson(text))
  })
  return isCurrent() ? rows : []
}

/** A row that came for a list, of a session that nobody shows. Several in a row are written together. */
export async function cacheSessionListMessage(deviceId: string, sessionId: string, row: RemoteMessage): Promise<void> {
  const authority = captureSessionMessageCacheWriteAuthority(deviceId, sessionId)
  if (!authority) return
  const { key } = authority
  const open = openBatches.get(key)
  if (open && isSessionMessageCacheWriteAuthorityCurrent(open.authority)) {
    open.rows.push(row)
    return open.done
  }
  const rows = [row]
  const done = inOrder(key, async () => {
    if (openBatches.get(key)?.rows === rows) openBatches.delete(key)
    const isCurrent = () => isSessionMessageCacheWriteAuthorityCurrent(authority)
    if (!isCurrent()) return
    const text = await storage.getItem(key)
    const entry = text === null ? [] : JSON.parse(text)
    let held = rowsOfEntry(authority, entry)
    for (const next of rows) {
      const isOther = (row: RemoteMessage) =>
        (!next.id || row.id !== next.id) && (!next.clientId || row.clientId !== next.clientId)
      held = normalizeCachedMessages([...held.filter(isOther), next])
    }
    if (isCurrent()) await storage.setItem(key, serialize(authority, held))
  })
  openBatches.set(key, { authority, rows, done })
  return done
}

/** For all conversations, as at sign-out. Until it is done nothing is read or written. */
export function clearCachedSessionMessages(): Promise<void> {
  if (clearing) return clearing
  globalEpoch++
  const pending = [...tails.values()]
  const clear = async () => {
    try {
      await Promise.all(pending)
      await storage.clear(PREFIX)
      keyEpochs.clear()
    } finally {
      clearing = null
    }
  }
  clearing = clear()
  return clearing
}

/** Makes room in the key-value store, by moving copies of messages that an older version kept there into files. */
export async function migrateLegacySessionMessageCache(): Promise<void> {
  for (const key of await storage.legacyKeys(PREFIX)) {
    if (clearing) return
    const epochs = [globalEpoch, keyEpochs.get(key)]
    await inOrder(key, async () => {
      if (epochs[0] === globalEpoch && epochs[1] === keyEpochs.get(key)) await storage.migrateLegacy(key)
    })
  }
}
