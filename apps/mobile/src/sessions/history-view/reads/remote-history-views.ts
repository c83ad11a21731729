import type { HistoryDetailPage, HistoryViewPage, HistoryWorkReference } from 'tamber-shared/records'
import { isHistoryViewUnavailable } from '@/device-link/provider/calls/history-view-availability'
import { systemClock, type Timer } from '@/lib/clock'
import { log } from '@/lib/log'
import { recentTaskKey } from '@/ui/navigation/recent-task-key'
import { getRecentTasks, subscribeRecentTasks } from '../../store/lists/recent-tasks'
import { clearMessageReadingPositions } from '../../store/messages/reading-positions'
import { clearHistoryDisk, type HistoryDiskAuthority, historyDiskAuthority } from '../disk/history-disk-authority'
import { readHistoryDisk, writeHistoryDisk } from '../disk/stored-history-view'
import { HistoryViewController } from '../history-view-controller'
import type { HistoryViewSnapshot } from '../history-view-types'

/** One computer's host, as far as histories go. */
export interface RemoteHistoryReader {
  /** Null when the computer has no history views. */
  readHistoryView(sessionId: string, cursor?: string): Promise<HistoryViewPage | null>
  readWorkDetails(sessionId: string, work: HistoryWorkReference, cursor?: string): Promise<HistoryDetailPage>
  setHistoryExpanded(sessionId: string, works: HistoryWorkReference[]): Promise<unknown>
}
export interface RemoteHistoryViewEntry {
  readonly deviceId: string
  readonly sessionId: string
  readonly view: HistoryViewController
  /** Null until a screen brings it. */
  reader: RemoteHistoryReader | null
  /** How many screens show it. */
  consumers: number
  /** What the copy on disk says. */
  kept: KeptHistory | null
}
interface KeptHistory {
  authority: HistoryDiskAuthority
  snapshot: HistoryViewSnapshot
}

/** While a session streams it changes all the time; it is saved when it rests. */
const SAVE_DELAY_MS = 1_200

const entries = new Map<string, RemoteHistoryViewEntry>()
const keyOf = (deviceId: string, sessionId: string) => recentTaskKey({ deviceId, sessionId })

/** All screens of a session share one view. A new one is registered when it is mounted. */
export function getRemoteHistoryView(
  deviceId: string,
  sessionId: string,
  reader: RemoteHistoryReader,
): RemoteHistoryViewEntry {
  return entries.get(keyOf(deviceId, sessionId)) ?? createEntry(deviceId, sessionId, reader)
}

/** For a session that is about to be opened: its copy on disk is read while the screen is still being made. */
export function restoreRemoteHistoryAhead(deviceId: string, sessionId: string): void {
  const key = keyOf(deviceId, sessionId)
  if (entries.has(key)) return
  const entry = createEntry(deviceId, sessionId, null)
  entries.set(key, entry)
  entry.view.setActive(false)
  void restoreCopy(entry)
}

function createEntry(deviceId: string, sessionId: string, reader: RemoteHistoryReader | null): RemoteHistoryViewEntry {
  const readerNow = async () => {
    if (!entry.reader) throw new Error('No screen has shown this history yet')
    return entry.reader
  }
  const entry: RemoteHistoryViewEntry = {
    ...{ deviceId, sessionId, reader, consumers: 0, kept: null },
    view: new HistoryViewController({
      refreshOnResume: false,
      // A later screen may bring another connection.
      page: async (cursor) => (await readerNow()).readHistoryView(sessionId, cursor),
      details: async (work, cursor) => (await readerNow()).readWorkDetails(sessionId, work, cursor),
      expanded: async (works) => (await readerNow()).setHistoryExpanded(sessionId, works),
      diagnostic: (record) =>
        log('debug', 'recovery', 'history view changed', {
          hostRef: deviceId.slice(0, 8),
          sessionRef: sessionId.slice(0, 8),
          ...record,
        }),
    }),
  }
  return entry
}

function restoreCopy(entry: RemoteHistoryViewEntry): Promise<void> {
  const authority = historyDiskAuthority(entry.deviceId, entry.sessionId)
  return entry.view.restoreCachedView(async () => {
    const snapshot = await readHistoryDisk(authority)
    entry.kept = snapshot && { authority, snapshot }
    return snapshot
  })
}

const KEPT_MEMBERS = ['items', 'details', 'expanded', 'nextCursor', 'hasMore', 'readReceipt'] as const

/** Writing a whole history costs a moment in which nothing moves: only what the disk does not have yet is written. */
async function keepCopy(entry: RemoteHistoryViewEntry, copy: KeptHistory): Promise<void> {
  const { kept } = entry
  if (kept?.authority.current() && KEPT_MEMBERS.every((name) => kept.snapshot[name] === copy.snapshot[name])) return
  // Another part of the screen asks for the same while it is being written.
  entry.kept = copy
  const isWritten = await writeHistoryDisk(copy.authority, copy.snapshot)
  if (!isWritten && entry.kept === copy) entry.kept = kept
}

/** A screen shows the view: it is restored from disk, and saved whenever it has settled. Returns the unmount. */
export function mountRemoteHistoryView(
  entry: RemoteHistoryViewEntry,
  reader: RemoteHistoryReader,
  active: boolean,
): () => void {
  const { deviceId, sessionId, view } = entry
  entries.set(keyOf(deviceId, sessionId), entry)
  entry.reader = reader
  entry.consumers++
  const readAuthority = historyDiskAuthority(deviceId, sessionId)
  let writeAuthority = readAuthority
  let pending = view.getSnapshot()
  let timer: Timer | null = null
  const save = () => {
    systemClock.clearTimeout(timer)
    timer = null
    void keepCopy(entry, { authority: writeAuthority, snapshot: pending })
  }
  const noteChange = () => {
    systemClock.clearTimeout(timer)
    timer = null
    const snapshot = view.getSnapshot()
    // What was reset must not come back from disk.
    if (!snapshot.ready) pending = snapshot
    if (!readAuthority.ownerCurrent()) return
    if (isHistoryViewUnavailable(snapshot.error)) void clearHistoryDisk(deviceId, sessionId)
    if (!snapshot.ready || snapshot.loading || snapshot.error) return
    pending = snapshot
    writeAuthority = historyDiskAuthority(deviceId, sessionId)
    if (view.isActive()) timer = systemClock.setTimeout(save, SAVE_DELAY_MS)
    else save()
  }
  const unsubscribe = view.subscribe(noteChange)
  noteChange()
  if (isHistoryViewUnavailable(view.getSnapshot().error)) view.reset()
  view.setActive(active)
  void restoreCopy(entry)

  let isMounted = true
  return () => {
    if (!isMounted) return
    isMounted = false
    unsubscribe()
    save()
    entry.consumers--
    if (entry.consumers > 0) return
    view.setActive(false)
    if (entries.get(keyOf(deviceId, sessionId)) === entry) prune()
  }
}

/** Conversations that were opened lately keep their views in memory. */
function prune(): void {
  const recent = new Set(getRecentTasks().map(({ params }) => recentTaskKey(params)))
  for (const [key, { consumers }] of entries) if (consumers === 0 && !recent.has(key)) entries.delete(key)
}
subscribeRecentTasks(prune)

export const isRemoteHistoryViewMounted = (deviceId: string, sessionId: string): boolean =>
  (entries.get(keyOf(deviceId, sessionId))?.consumers ?? 0) > 0

export const findRemoteHistoryView = (deviceId: string, sessionId: string): HistoryViewController | undefined =>
  entries.get(keyOf(deviceId, sessionId))?.view

/** What is left in memory of a session that no screen shows. */
export function detachedRemoteHistorySnapshot(deviceId: string, sessionId: string): HistoryViewSnapshot | null {
  const entry = entries.get(keyOf(deviceId, sessionId))
  const snapshot = entry?.consumers === 0 ? entry.view.getSnapshot() : null
  return snapshot?.ready ? snapshot : null
}

export function dropDetachedRemoteHistoryView(deviceId: string, sessionId: string): void {
  const key = keyOf(deviceId, sessionId)
  if (entries.get(key)?.consumers === 0) entries.delete(key)
}

const matching = (deviceId: string | undefined, sessionId: string | undefined) =>
  [...entries].filter(
    ([, entry]) =>
      (deviceId === undefined || entry.deviceId === deviceId) &&
      (sessionId === undefined || entry.sessionId === sessionId),
  )

export function resetRemoteHistoryViews(deviceId: string | undefined, sessionId: string): void {
  clearMessageReadingPositions(deviceId, sessionId)
  for (const [, { view }] of matching(deviceId, sessionId)) view.reset()
}

export function clearRemoteHistoryViews(deviceId?: string, sessionId?: string): void {
  // Those of an account end with it by themselves.
  if (deviceId !== undefined || sessionId !== undefined) clearMessageReadingPositions(deviceId, sessionId)
  for (const [key, entry] of matching(deviceId, sessionId)) {
    if (entry.consumers === 0) entries.delete(key)
    entry.view.setActive(false)
    entry.view.reset()
  }
}

/** The views as the device link finds them when a computer tells of a change. */
export const remoteHistoryViews = { find: findRemoteHistoryView }
