/*
 * Picks the sessions whose history is read ahead and shapes the copies kept of it. Requests are
 * merged, selection orders the sessions and skips those already read in their present state, and
 * the page that comes back is joined with the cached copy and shrunk until it fits. Selection and
 * coverage rest on the same two measures: whether a turn is running and when something last
 * happened. Nothing is stored here; what was read and what fits is asked through callbacks.
 */
import { historyViewLeaves, historyWorkSummaries } from 'tamber-shared/history/history-items'
import type { HistoryViewItem, HistoryViewPage } from 'tamber-shared/records'
import { readNumber } from '@/lib/read-record'
import type { RemoteSession } from '../../store/remote-session'
import type { HistoryViewSnapshot } from '../history-view-types'
import { historyViewEndMs } from '../rows/history-live-rows'
import { retainHistoryViewPrefix } from './history-page-reads'

export interface HistoryPrefetchRequest {
  /** The sessions that were at work last. */
  recent: boolean
  targets: ReadonlySet<string>
}

export const HISTORY_PREFETCH_SESSION_LIMIT = 5

/**
 * A wish for the recent sessions survives later calls that name targets. A call without targets
 * means the recent ones; `['a']` after such a call gives `recent: true` and targets `{a}`.
 */
export function mergeHistoryPrefetchRequest(
  previous: HistoryPrefetchRequest | undefined,
  targets?: Iterable<string>,
  recent = targets === undefined,
): HistoryPrefetchRequest {
  return {
    recent: recent || previous?.recent === true,
    targets: new Set([...(previous?.targets ?? []), ...(targets ?? [])]),
  }
}

type Times = { updatedAt: string; lastTurnEndedAt?: unknown; activeTurnStartedAt?: unknown }
const turnTimes = ({ lastTurnEndedAt, activeTurnStartedAt }: Times) => ({
  ended: readNumber(lastTurnEndedAt) ?? 0,
  started: readNumber(activeTurnStartedAt) ?? 0,
})
const isRunning = (session: Times) => turnTimes(session).started > turnTimes(session).ended
const activityOf = (session: Times) => {
  const { ended, started } = turnTimes(session)
  // `Date.parse` gives NaN for an unreadable date, which would spoil the maximum and the sort. It
  // becomes 0, and selection leaves the session out unless a turn time is known.
  return Math.max(Date.parse(session.updatedAt) || 0, ended, started)
}

/** Names the state in which a session rests; none while it is at work. */
export const historyPrefetchVersion = (session: Times): string | undefined =>
  isRunning(session) ? undefined : String(activityOf(session))

/** The sessions whose history is worth reading before somebody opens them. */
export function selectHistoryPrefetchSessions<Session extends RemoteSession>(
  sessions: readonly Session[],
  options: {
    limit?: number
    targets?: ReadonlySet<string>
    eligible: (session: Session) => boolean
    prefetchedAt: (sessionId: string) => string | undefined
  },
): Session[] {
  const { limit = HISTORY_PREFETCH_SESSION_LIMIT, targets, eligible, prefetchedAt } = options
  // The order of these steps matters. The limit is applied before the version check, so a session
  // already read still uses up its place and no older one moves up: with a limit of 5 and those
  // five read and at rest, only targets can follow. Targets get in beyond the limit, but just
  // while at rest. A running session has no version and so passes the last filter each time.
  return sessions
    .filter((session) => activityOf(session) > 0 && eligible(session))
    .sort((a, b) => Number(isRunning(b)) - Number(isRunning(a)) || activityOf(b) - activityOf(a))
    .filter((session, at) => at < limit || (targets?.has(session.id) === true && !isRunning(session)))
    .filter((session) => {
      const version = historyPrefetchVersion(session)
      return version === undefined || version !== prefetchedAt(session.id)
    })
}

/** The copy already tells all that happened in the session. */
export const historySnapshotCovers = (snapshot: HistoryViewSnapshot | null, session: Times): boolean =>
  snapshot !== null && !isRunning(session) && historyViewEndMs(snapshot) >= activityOf(session)

export function historySnapshotFromPage(
  page: HistoryViewPage,
  cached: HistoryViewSnapshot | null | undefined,
): HistoryViewSnapshot {
  const { items, nextCursor, hasMore } = cached ? retainHistoryViewPrefix(page, cached) : page
  const details = new Map(
    historyWorkSummaries(items).flatMap(({ key, revision }) => {
      // A detail is carried over only if it was read to its end and belongs to the revision that
      // the new items name; otherwise the work would open on outdated messages.
      const detail = cached?.details.get(key)
      const isWhole = detail?.complete && !detail.loading && !detail.error && detail.revision === revision
      return isWhole ? [[key, detail] as const] : []
    }),
  )
  const expanded = new Set([...details.keys()].filter((key) => cached?.expanded.has(key)))
  return { items, details, expanded, nextCursor, hasMore, loading: false, ready: true, error: null }
}

/** As much of it as there is room for. */
export function historySnapshotForCache(
  page: HistoryViewPage,
  cached: HistoryViewSnapshot | null | undefined,
  fits: (snapshot: HistoryViewSnapshot) => boolean,
  firstPage: HistoryViewPage = page,
): HistoryViewSnapshot | null {
  const openOnly = (snapshot: HistoryViewSnapshot): HistoryViewSnapshot => ({
    ...snapshot,
    details: new Map([...snapshot.details].filter(([key]) => snapshot.expanded.has(key))),
  })
  const whole = historySnapshotFromPage(page, cached)
  // The cached copy goes in without its items, so just its details and open keys can be taken
  // over.
  const newest = () => openOnly(historySnapshotFromPage(firstPage, cached && { ...cached, items: [] }))
  // From the fullest to the barest, each built when its turn comes: everything, the details of
  // open work only, the newest page alone, and that page without details. When even the last
  // doesn't fit, the result is null.
  const variants = [
    () => whole,
    () => openOnly(whole),
    newest,
    () => ({ ...newest(), details: new Map(), expanded: new Set<string>() }),
  ]
  for (const variant of variants) {
    const snapshot = variant()
    if (fits(snapshot)) return snapshot
  }
  return null
}

/** The view without what happened before a point in time. */
export function historyAfter<Snapshot extends HistoryViewSnapshot | null | undefined>(
  snapshot: Snapshot,
  cutOffMs: number | null | undefined,
): Snapshot {
  if (!snapshot || cutOffMs === null || cutOffMs === undefined) return snapshot
  const isAfter = (row: { createdAt: string }) => Date.parse(row.createdAt) >= cutOffMs
  const cut = (items: readonly HistoryViewItem[]): HistoryViewItem[] =>
    items.flatMap((item): HistoryViewItem[] => {
      if (item.type === 'work') {
        // Work that ended at or after the cut stays even if it began before; its summary is left
        // as it was and the children are cut.
        if (item.summary.endedAtMs < cutOffMs) return []
        return [item.children ? { ...item, children: cut(item.children) } : item]
      }
      const messages = item.messages.filter(isAfter)
      return messages.length > 0 ? [{ ...item, messages }] : []
    })
  const items = cut(snapshot.items)
  const details = new Map(
    [...snapshot.details].map(([key, detail]) => [key, { ...detail, messages: detail.messages.filter(isAfter) }]),
  )
  // Messages are counted as well as items, because a block that loses some of its messages stays
  // one item: three messages cut to two go from 4 to 3. Once something was cut, older pages lie
  // before the cut too, so paging ends.
  const isCut = sizeOf(items) < sizeOf(snapshot.items)
  return { ...snapshot, items, details, ...(isCut && { hasMore: false, nextCursor: null }) }
}

const sizeOf = (items: readonly HistoryViewItem[]): number =>
  historyViewLeaves(items).reduce((size, leaf) => size + (leaf.type === 'messages' ? 1 + leaf.messages.length : 1), 0)
