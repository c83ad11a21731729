import { Listeners } from '@/lib/listeners'
import { asRecord, parseJson, readFitting, readName, readText } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { keyValueStore } from '@/platform/storage/key-value-store'
import {
  isMobileRemoteCollectionSupported,
  normalizeRemoteCollectionItems,
  type RemoteCollectionRow,
  readRemoteResourceTarget,
  toRemoteCollectionRow,
} from './remote-collection-rows'
import type { RemoteHomeCollection } from './remote-resource-client'

/** What each account last saw of the collections of its computers. */
export interface RemoteResourceSnapshot {
  readonly home: readonly RemoteHomeCollection[]
  /** The rows of each collection. */
  readonly items: Readonly<Record<string, readonly RemoteCollectionRow[]>>
  /** Until when the user has seen what each resource says, the longest untouched first. */
  readonly read: Readonly<Record<string, number>>
}

const KEY_PREFIX = 'zephyn.mobile.remoteResources.v1.'
const MAX_TEXT = 1_000_000
const MAX_COLLECTIONS = 32
const MAX_ROWS = 200
const MAX_NAME = 160
const MAX_READ_MARKS = 2_000
export const EMPTY_REMOTE_RESOURCE_SNAPSHOT: RemoteResourceSnapshot = { home: [], items: {}, read: {} }

const snapshots = new Map<string, RemoteResourceSnapshot>()
const changes = new Listeners()
const write = createSerialQueue()
let clears = 0

export const subscribeRemoteResourceCache = (listener: () => void): (() => void) => changes.add(listener)
export const peekRemoteResourceSnapshot = (userId: string): RemoteResourceSnapshot | undefined => snapshots.get(userId)

export async function readRemoteResourceSnapshot(userId: string): Promise<RemoteResourceSnapshot> {
  const known = snapshots.get(userId)
  if (!userId || known) return known ?? EMPTY_REMOTE_RESOURCE_SNAPSHOT
  const clearsBefore = clears
  const text = await keyValueStore.getItem(KEY_PREFIX + userId).catch(() => null)
  if (clears !== clearsBefore) return EMPTY_REMOTE_RESOURCE_SNAPSHOT
  const loaded = snapshots.get(userId) ?? normalizeSnapshot(parseJson(readText(text, MAX_TEXT) ?? ''))
  snapshots.set(userId, loaded)
  return loaded
}

export const cacheRemoteResourceHome = (userId: string, home: readonly RemoteHomeCollection[]): Promise<void> =>
  update(userId, (snapshot) => ({ ...snapshot, home }))
export const cacheRemoteCollectionRows = (
  userId: string,
  collectionId: string,
  rows: readonly RemoteCollectionRow[],
): Promise<void> =>
  update(userId, (snapshot) => {
    // What was said before the phone first saw somebody is no news.
    const known = rows.map(({ host, item }) => [readKey(host.deviceId, item.ref.id), item.display.lastReplyAt ?? 0])
    return {
      ...snapshot,
      items: { ...snapshot.items, [collectionId]: rows.slice(0, MAX_ROWS) },
      read: { ...Object.fromEntries(known), ...snapshot.read },
    }
  })

const readKey = (deviceId: string, resourceId: string): string => JSON.stringify([deviceId, resourceId])

export const markRemoteResourceRead = (
  userId: string,
  deviceId: string,
  resourceId: string,
  readAt: number,
): Promise<void> =>
  update(userId, (snapshot) => {
    const key = readKey(deviceId, resourceId)
    const { [key]: before = 0, ...others } = snapshot.read
    const marks = Object.entries({ ...others, [key]: Math.max(before, readAt) })
    return { ...snapshot, read: Object.fromEntries(marks.slice(-MAX_READ_MARKS)) }
  })

export function isRemoteResourceUnread(
  userId: string,
  deviceId: string,
  resourceId: string,
  lastReplyAt: number | undefined,
): boolean {
  const readAt = snapshots.get(userId)?.read[readKey(deviceId, resourceId)]
  return readAt !== undefined && lastReplyAt !== undefined && lastReplyAt > readAt
}

function update(userId: string, change: (snapshot: RemoteResourceSnapshot) => RemoteResourceSnapshot): Promise<void> {
  if (!userId) return Promise.resolve()
  const clearsBefore = clears
  return write(async () => {
    const before = await readRemoteResourceSnapshot(userId)
    if (clears !== clearsBefore) return
    const after = change(before)
    const text = JSON.stringify(after)
    if (text === JSON.stringify(before)) return
    snapshots.set(userId, after)
    changes.emit()
    // Too much for the next start is still good for this one.
    if (text.length > MAX_TEXT) return
    await keyValueStore.setItem(KEY_PREFIX + userId, text).catch(() => undefined)
    if (clears !== clearsBefore) await keyValueStore.removeItem(KEY_PREFIX + userId).catch(() => undefined)
  })
}

function normalizeSnapshot(value: unknown): RemoteResourceSnapshot {
  const record = asRecord(value)
  const collections = Object.entries(asRecord(record?.items) ?? {}).slice(0, MAX_COLLECTIONS)
  const items = collections.map(([id, rows]) => [id, readFitting(rows, (row) => readRow(row, id), MAX_ROWS)])
  const readMarks = Object.entries(asRecord(record?.read) ?? {}).slice(-MAX_READ_MARKS)
  return {
    home: readFitting(record?.home, readHomeCollection, MAX_COLLECTIONS),
    items: Object.fromEntries(items),
    read: Object.fromEntries(readMarks.filter((mark): mark is [string, number] => Number.isFinite(mark[1]))),
  }
}

function readRow(value: unknown, collectionId: string): RemoteCollectionRow | null {
  const record = asRecord(value)
  const host = readRemoteResourceTarget(record?.host)
  const [item] = normalizeRemoteCollectionItems({ items: [record?.item] }, collectionId)
  return host && item ? toRemoteCollectionRow(host, item) : null
}

function readHomeCollection(value: unknown): RemoteHomeCollection | null {
  const record = asRecord(value)
  const id = readName(record?.id, MAX_NAME)
  const title = readText(record?.title)
  const resourceKind = readName(record?.resourceKind, MAX_NAME)
  if (!id || title === null || !resourceKind || !isMobileRemoteCollectionSupported(id)) return null
  const targets = readFitting(record?.targets, readRemoteResourceTarget, MAX_COLLECTIONS)
  return { id, title, resourceKind, placement: 'home-scope', targets }
}

export async function clearRemoteResourceCache(): Promise<void> {
  clears += 1
  snapshots.clear()
  changes.emit()
  const keys = await keyValueStore.getAllKeys().catch(() => [])
  await keyValueStore.multiRemove(keys.filter((key) => key.startsWith(KEY_PREFIX))).catch(() => undefined)
}
