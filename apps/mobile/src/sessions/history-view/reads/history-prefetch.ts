/*
 * Reads histories ahead, computer by computer, and leaves them on disk for the next opening. The
 * entry point keeps one run per computer in a shared map; calls that come meanwhile add their
 * wishes, which the run takes up in another round. Sessions go through one after the other: the
 * copy in memory or on disk first, then the computer if that copy lags behind, then the write. A
 * second map remembers in which state a session was read, so that selection passes over it until
 * something happens there.
 */
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { recentTaskKey } from '@/ui/navigation/recent-task-key'
import type { RemoteSession } from '../../store/remote-session'
import { remoteSessionStore } from '../../store/remote-session-store'
import { type HistoryDiskAuthority, historyDiskAuthority } from '../disk/history-disk-authority'
import { fitsHistoryDisk, readHistoryDisk, writeHistoryDisk } from '../disk/stored-history-view'
import { readContinuousHistoryPage } from './history-page-reads'
import {
  HISTORY_PREFETCH_SESSION_LIMIT,
  type HistoryPrefetchRequest,
  historyPrefetchVersion,
  historySnapshotCovers,
  historySnapshotForCache,
  mergeHistoryPrefetchRequest,
  selectHistoryPrefetchSessions,
} from './history-prefetch-selection'
import { nextHistoryCacheReceipt } from './history-receipts'
import {
  detachedRemoteHistorySnapshot,
  dropDetachedRemoteHistoryView,
  isRemoteHistoryViewMounted,
  type RemoteHistoryReader,
} from './remote-history-views'

interface Run {
  again: boolean
  request: HistoryPrefetchRequest
}
type Reader = Pick<RemoteHistoryReader, 'readHistoryView'>

const runs = new Map<string, Run>()
/** In which state each session was read; forgotten with its copy on disk. */
const prefetched = new Map<string, { version: string; isKept: () => boolean }>()

function prefetchedAt(deviceId: string, sessionId: string): string | undefined {
  const known = prefetched.get(recentTaskKey({ deviceId, sessionId }))
  return known?.isKept() ? known.version : undefined
}

/** Reads the histories of sessions that somebody may open next. One run for each computer; never fails. */
export async function prefetchRemoteHistories(
  deviceId: string,
  reader: Reader,
  isCurrent: () => boolean,
  targets?: Iterable<string>,
  recent?: boolean,
): Promise<void> {
  if (!deviceId || isSharedTaskPeer(deviceId)) return
  const running = runs.get(deviceId)
  const request = mergeHistoryPrefetchRequest(running?.request, targets, recent)
  // The round under way has already taken its own wishes, so these are merged into what waits for
  // the next one. The caller isn't kept waiting: its promise settles before its sessions are read.
  if (running) {
    Object.assign(running, { again: true, request })
    return
  }
  const run: Run = { again: true, request }
  runs.set(deviceId, run)
  try {
    while (run.again && isCurrent()) {
      run.again = false
      const { request: wanted } = run
      // Emptied before the first await, so whatever is found here afterwards came in during this
      // round. `recent` must be false, or a further round asked for by targets alone would go
      // through the latest sessions again.
      run.request = { recent: false, targets: new Set() }
      for (const session of selectSessions(deviceId, wanted)) {
        if (!isCurrent()) return
        await prefetchSession(deviceId, session, reader, isCurrent)
      }
    }
  } catch {
    // The computer has no history views, or can't be reached: nobody waits for this.
  } finally {
    runs.delete(deviceId)
  }
}

function selectSessions(deviceId: string, { recent, targets }: HistoryPrefetchRequest): RemoteSession[] {
  const sessions = remoteSessionStore.getSessions().filter((session) => session.deviceLinkDeviceId === deviceId)
  // Without `recent` the limit is 0, which leaves just the named targets.
  return selectHistoryPrefetchSessions(sessions, {
    limit: recent ? HISTORY_PREFETCH_SESSION_LIMIT : 0,
    targets,
    eligible: ({ id, status, pendingLocalCreation }) =>
      status === 'active' &&
      !pendingLocalCreation &&
      remoteSessionStore.getSessionRetention(id) === 'regular' &&
      !isRemoteHistoryViewMounted(deviceId, id),
    prefetchedAt: (sessionId) => prefetchedAt(deviceId, sessionId),
  })
}

async function prefetchSession(
  deviceId: string,
  session: RemoteSession,
  reader: Reader,
  isCurrent: () => boolean,
): Promise<void> {
  const { id } = session
  const authority = historyDiskAuthority(deviceId, id)
  const isWanted = () => isCurrent() && authority.current() && !isRemoteHistoryViewMounted(deviceId, id)
  if (!(await refreshCopy(deviceId, session, authority, reader, isWanted))) return
  // A session at work has no version and isn't remembered, so a later run may read it again.
  const version = historyPrefetchVersion(session)
  if (version) prefetched.set(recentTaskKey({ deviceId, sessionId: id }), { version, isKept: authority.current })
}

/** True when the copy on disk now tells all that happened. */
async function refreshCopy(
  deviceId: string,
  session: RemoteSession,
  authority: HistoryDiskAuthority,
  reader: Reader,
  isWanted: () => boolean,
): Promise<boolean> {
  const { id } = session
  const cached = detachedRemoteHistorySnapshot(deviceId, id) ?? (await readHistoryDisk(authority))
  if (historySnapshotCovers(cached, session)) return true
  // Taken before the read begins, so the order tells when a read was asked for, not when its
  // answer came.
  const readReceipt = nextHistoryCacheReceipt()
  const latest = await reader.readHistoryView(id)
  const readOlder = (cursor: string) => reader.readHistoryView(id, cursor)
  const page = latest && (await readContinuousHistoryPage(latest, cached, readOlder, isWanted))
  // The reads take time: meanwhile the view may have been opened or the authority may have lapsed,
  // and then the disk is left alone.
  if (!page || !isWanted()) return false
  const snapshot = historySnapshotForCache(page, cached, fitsHistoryDisk, latest)
  if (!snapshot || !(await writeHistoryDisk(authority, { ...snapshot, readReceipt }))) return false
  // Dropped only once the write went through; after a failed write the copy in memory stays.
  dropDetachedRemoteHistoryView(deviceId, id)
  return true
}
