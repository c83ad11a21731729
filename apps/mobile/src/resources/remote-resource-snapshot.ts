/*
 * Keeps one snapshot of listed resources and read marks for each account, in memory and under one
 * storage key. Changes to a snapshot pass through one update function, which queues them by
 * account, normalizes the result, compares it, tells listeners and then writes to disk. Peeks,
 * unread checks and bot lookups use memory alone, so they find nothing until a read or a change
 * has loaded the account. Clearing raises a counter that work already under way compares, so that
 * old data does not come back after signing out.
 */
import type { AuthRealm } from '@/auth/account-key'
import { Listeners } from '@/lib/listeners'
import { parseJson, readText } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { SingleFlight } from '@/lib/single-flight'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { conversationSessionId, type RemoteCollectionRow, type RemoteHomeCollection } from './remote-collection-rows'
import type { RemoteResource } from './remote-resource'
import { diskCopyOf } from './snapshot-disk-copy'
import { EMPTY_REMOTE_RESOURCE_SNAPSHOT, normalizeSnapshot, type RemoteResourceSnapshot } from './snapshot-record'

const KEY_PREFIX = 'zephyn.mobile.remoteResources.v1.'
/**
 * Used for writing and for reading, so that a copy cut to this length is not turned down at the
 * next start.
 */
const MAX_TEXT = 1_000_000

/** What each account last saw: shown at once after a start, and while a computer is away. */
const snapshots = new Map<string, RemoteResourceSnapshot>()
const changes = new Listeners()
const queues = new Map<string, ReturnType<typeof createSerialQueue>>()
/** At a start several screens ask at once. */
const reads = new SingleFlight<string, RemoteResourceSnapshot>()
/** The last write failed: the next change is written even if it changes nothing. */
const unwritten = new Set<string>()
/**
 * Asynchronous work notes this number before it waits; a different number afterwards means that
 * the cache was cleared meanwhile.
 */
let clears = 0
let revision = 0

export const subscribeRemoteResourceCache = (listener: () => void): (() => void) => changes.add(listener)
/** Another number after every change. */
export const remoteResourceCacheRevision = (): number => revision
export const peekRemoteResourceSnapshot = (userId: string): RemoteResourceSnapshot | undefined => snapshots.get(userId)

function tell(): void {
  // Raised before the listeners run, so that one reading the revision already gets the new number.
  revision += 1
  changes.emit()
}

export async function readRemoteResourceSnapshot(userId: string): Promise<RemoteResourceSnapshot> {
  const known = snapshots.get(userId)
  // An empty user id gets the shared empty snapshot without a look at the disk.
  if (!userId || known) return known ?? EMPTY_REMOTE_RESOURCE_SNAPSHOT
  return reads.run(userId, () => loadSnapshot(userId))
}

async function loadSnapshot(userId: string): Promise<RemoteResourceSnapshot> {
  const clearsBefore = clears
  const text = await keyValueStore.getItem(KEY_PREFIX + userId).catch(() => null)
  // The text was read for a state that has since been cleared, so it must not enter memory again.
  if (clears !== clearsBefore) return EMPTY_REMOTE_RESOURCE_SNAPSHOT
  const loaded = normalizeSnapshot(parseJson(readText(text, MAX_TEXT) ?? ''))
  // Stored even when the disk had nothing or the read failed, so later reads are answered from
  // memory. Listeners are told only if there was text.
  snapshots.set(userId, loaded)
  if (text) tell()
  return loaded
}

/** Changes of one account come one after the other; a clearing in between ends them. */
export function updateRemoteResourceSnapshot(
  userId: string,
  change: (snapshot: RemoteResourceSnapshot) => RemoteResourceSnapshot,
): Promise<void> {
  if (!userId) return Promise.resolve()
  // Taken when the change is asked for, not when its turn comes, so changes still waiting in the
  // queue are dropped by a clearing too.
  const clearsBefore = clears
  const queue = queues.get(userId) ?? createSerialQueue()
  queues.set(userId, queue)
  return queue(async () => {
    const before = await readRemoteResourceSnapshot(userId)
    if (clears !== clearsBefore) return
    // The result of a change goes through the same normalizing as text from the disk, so both keep
    // to the same limits.
    const after = keepCloudHomes(before, normalizeSnapshot(change(before)))
    const isSame = JSON.stringify(after) === JSON.stringify(before)
    // An unchanged snapshot keeps its old object and costs no write, unless the last write failed
    // and the disk is still behind.
    if (isSame && !unwritten.has(userId)) return
    // Memory and listeners come before the disk, so screens do not wait for storage and a failed
    // write does not undo the change.
    snapshots.set(userId, after)
    if (!isSame) tell()
    const isWritten = await keyValueStore.setItem(KEY_PREFIX + userId, diskCopyOf(after, MAX_TEXT)).then(
      () => true,
      () => false,
    )
    // The clearing may have removed the keys before this write landed, so the key is removed once
    // more.
    if (clears !== clearsBefore) await keyValueStore.removeItem(KEY_PREFIX + userId).catch(() => undefined)
    else if (isWritten) unwritten.delete(userId)
    else unwritten.add(userId)
  })
}

/** Whoever compares records must see that a companion's home is the same. */
function keepCloudHomes(before: RemoteResourceSnapshot, after: RemoteResourceSnapshot): RemoteResourceSnapshot {
  if (!after.cloudHomes) return after
  // Normalizing builds new objects, so for each realm the earlier one is put back when its
  // contents are equal.
  const homes = Object.entries(after.cloudHomes).map(([realm, home]) => {
    const known = before.cloudHomes?.[realm as AuthRealm]
    return [realm, JSON.stringify(known) === JSON.stringify(home) ? known : home]
  })
  return { ...after, cloudHomes: Object.fromEntries(homes) }
}

export const cacheRemoteResourceHome = (userId: string, home: readonly RemoteHomeCollection[]): Promise<void> =>
  updateRemoteResourceSnapshot(userId, (snapshot) => ({ ...snapshot, home }))

export const cacheRemoteCollectionRows = (
  userId: string,
  collectionId: string,
  rows: readonly RemoteCollectionRow[],
): Promise<void> =>
  updateRemoteResourceSnapshot(userId, (snapshot) => {
    // What was said before the phone first saw somebody is no news.
    const known = rows.map(({ host, item }) => [readKey(host.deviceId, item.ref.id), item.display.lastReplyAt ?? 0])
    // The new rows replace the whole list, while marks already kept win over new ones. Somebody
    // first listed with a last reply at 1 gets the mark 1 and is not unread; listed later with 5,
    // the mark stays 1 and the reply counts as unread.
    return {
      ...snapshot,
      items: { ...snapshot.items, [collectionId]: rows },
      read: { ...Object.fromEntries(known), ...snapshot.read },
    }
  })

/** Its computer has told again how it is called and looks: whoever shows it as it was listed sees that, too. */
export const cacheRemoteResourceFace = (
  userId: string,
  deviceId: string,
  { ref, display: { title, subtitle, avatar } }: Pick<RemoteResource, 'ref' | 'display'>,
): Promise<void> =>
  updateRemoteResourceSnapshot(userId, (snapshot) => {
    const rows = snapshot.items[ref.collectionId] ?? []
    const isIt = ({ host, item }: RemoteCollectionRow) =>
      host.deviceId === deviceId && item.ref.kind === ref.kind && item.ref.id === ref.id
    // A subtitle or avatar that is missing from the news leaves the earlier one in place.
    const face = { title, ...(subtitle && { subtitle }), ...(avatar && { avatar }) }
    const renew = ({ item }: RemoteCollectionRow) => ({ ...item, display: { ...item.display, ...face } })
    const renewed = rows.map((row) => (isIt(row) ? { ...row, item: renew(row) } : row))
    // With no matching row the same snapshot is returned, which the update then recognizes as
    // unchanged.
    return rows.some(isIt) ? { ...snapshot, items: { ...snapshot.items, [ref.collectionId]: renewed } } : snapshot
  })

/**
 * Encoding the pair as JSON keeps its parts apart: 'a' with 'b:c' and 'a:b' with 'c' give
 * different keys, which joining by a colon would not.
 */
const readKey = (deviceId: string, resourceId: string): string => JSON.stringify([deviceId, resourceId])

/** Numbers of replies have no fixed length. */
const isLater = (a: string, b: string): boolean => BigInt(a) > BigInt(b)

/** A room of the chat service stands under the empty device id. */
export const markRemoteResourceRead = (
  userId: string,
  deviceId: string,
  resourceId: string,
  readAt: number,
  sequence?: string,
): Promise<void> =>
  updateRemoteResourceSnapshot(userId, (snapshot) => {
    const key = readKey(deviceId, resourceId)
    // Taking the key out and adding it again moves it to the end. Trimming cuts marks from the
    // front, so those set lately last longest.
    const { [key]: before = 0, ...read } = snapshot.read
    const { [key]: sequenceBefore, ...readSequences } = snapshot.readSequences
    // Sequences only move forward. With '9' kept, '10' replaces it, although it would sort lower
    // as text; with '12' kept, '10' changes nothing.
    const latest = sequence && (!sequenceBefore || isLater(sequence, sequenceBefore)) ? sequence : sequenceBefore
    return {
      ...snapshot,
      read: { ...read, [key]: Math.max(before, readAt) },
      readSequences: { ...readSequences, ...(latest && { [key]: latest }) },
    }
  })

/**
 * If both sequences are known, they alone decide: '13' against a kept '12' is unread, and '12' is
 * not. Otherwise the times are compared, and a missing mark or reply time means not unread.
 */
export function isRemoteResourceUnread(
  userId: string,
  deviceId: string,
  resourceId: string,
  lastReplyAt: number | undefined,
  lastReplySequence?: string,
): boolean {
  const snapshot = snapshots.get(userId)
  const key = readKey(deviceId, resourceId)
  const sequence = snapshot?.readSequences[key]
  // Numbers can be relied on where clocks cannot.
  if (sequence && lastReplySequence) return isLater(lastReplySequence, sequence)
  const readAt = snapshot?.read[key]
  return readAt !== undefined && lastReplyAt !== undefined && lastReplyAt > readAt
}

/** Access to it has ended: nothing that was kept shows it any more. */
export const forgetRemoteResource = (userId: string, resourceId: string): Promise<void> =>
  updateRemoteResourceSnapshot(userId, ({ chatRosters, ...snapshot }) => {
    // Matches by id alone, so rows go from every collection, computer and chat roster of the
    // account.
    const isOther = ({ item }: RemoteCollectionRow) => item.ref.id !== resourceId
    const items = Object.entries(snapshot.items).map(([id, rows]) => [id, rows.filter(isOther)])
    const rosters = Object.entries(chatRosters ?? {}).map(([realm, roster]) => [
      realm,
      { ...roster, items: roster.items.filter(isOther) },
    ])
    return { ...snapshot, items: Object.fromEntries(items), chatRosters: Object.fromEntries(rosters) }
  })

/**
 * The same id may be listed by several computers, so rows are narrowed to one computer before a
 * bot is looked up.
 */
const rowsOf = (userId: string, collectionId: string, deviceId: string): readonly RemoteCollectionRow[] =>
  (snapshots.get(userId)?.items[collectionId] ?? []).filter(({ host }) => host.deviceId === deviceId)

export const cachedBotItem = (
  userId: string,
  collectionId: string,
  deviceId: string,
  botId: string,
): RemoteResource | null =>
  rowsOf(userId, collectionId, deviceId).find(({ item }) => item.ref.id === botId)?.item ?? null

export const cachedBotIdForSession = (
  userId: string,
  collectionId: string,
  deviceId: string,
  sessionId: string,
): string | undefined =>
  rowsOf(userId, collectionId, deviceId).find((row) => conversationSessionId(row) === sessionId)?.item.ref.id

export async function clearRemoteResourceCache(): Promise<void> {
  // Raised before the first wait, so that loads and changes under way see it. The queues are kept
  // on purpose of order: a change made after the clearing still runs behind those begun before it.
  clears += 1
  snapshots.clear()
  reads.clear()
  unwritten.clear()
  tell()
  const keys = await keyValueStore.getAllKeys().catch(() => [])
  // Removes the snapshots of all accounts but leaves other keys alone. A storage failure is
  // swallowed, so the promise still resolves.
  await keyValueStore.multiRemove(keys.filter((key) => key.startsWith(KEY_PREFIX))).catch(() => undefined)
}
