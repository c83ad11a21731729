/*
 * Bounds the rows held in memory in two stages. After a write, the session is marked as just used,
 * its window is cut to one page if nobody uses it or a schedule owns it, and then the total over
 * all regular windows is checked. If that is over either limit, whole windows are given up, oldest
 * use first, until both limits hold or no candidate is left. Rows that exist only here survive
 * both stages, so the limits can be exceeded.
 */
import { MESSAGE_PAGE_SIZE } from '@/device-link/remote-sync/message-window-paging'
import type { SessionParts } from '../session-parts'
import type { RemoteMessage } from './message-identity'
import { normalizeMessages, remoteMessageListsEqual } from './message-merge'
import { isIntrinsicProtectedRow, messageListBudgetStats } from './message-size'

/** Over all windows together; about what a phone with little memory can spare. */
export const MESSAGE_BUDGET_MAX_ROWS = 4_000
/**
 * Compared with estimated sizes, and a total of exactly this much is still allowed.
 */
export const MESSAGE_BUDGET_MAX_BYTES = 48 * 1_048_576

type Needs = Pick<SessionParts, 'access' | 'belongings' | 'core' | 'coverage' | 'lifecycle' | 'liveRows' | 'windows'>

/** Keeps the windows within memory: cuts those that nobody looks at, and gives up whole ones, least recently used first. */
export class MessageBudget {
  private readonly parts: Needs

  constructor(parts: Needs) {
    this.parts = parts
  }

  /** The newest rows, and every one that exists only here. */
  trimMessageWindow(sessionId: string, rows: readonly RemoteMessage[]): RemoteMessage[] {
    if (rows.length <= MESSAGE_PAGE_SIZE) return [...rows]
    const isProtected = (row: RemoteMessage) =>
      isIntrinsicProtectedRow(row) || this.parts.liveRows.isPendingLiveAssistantMessage(sessionId, row)
    const others = rows.filter((row) => !isProtected(row))
    // With 100 rows of which 5 are protected and a page of 80, room is 75 and the slice starts at
    // 20 of the 95 others. When protected rows alone fill the page, room is 0 and the slice is
    // empty; a slice from minus room would then return everything.
    const room = Math.max(0, MESSAGE_PAGE_SIZE - (rows.length - others.length))
    // Putting the protected rows first breaks the order, so the list is sorted again.
    return normalizeMessages([...rows.filter(isProtected), ...others.slice(others.length - room)])
  }

  normalizeWindowForRetention(sessionId: string, rows: readonly RemoteMessage[]): readonly RemoteMessage[] {
    return this.parts.access.getSessionRetention(sessionId) === 'schedule'
      ? this.trimMessageWindow(sessionId, rows)
      : rows
  }

  /** After every write of a window. */
  applyMessageWriteRetention(sessionId: string): void {
    const { access, lifecycle, windows } = this.parts
    // Must come before the budget check, which sorts by last use: the window just written is then
    // the last to be given up.
    windows.touch(sessionId)
    const isInUse = lifecycle.isVisible(sessionId) || lifecycle.hasLocalWork(sessionId)
    if (access.getSessionRetention(sessionId) === 'schedule' || !isInUse) this.trim(sessionId)
    this.enforceRegularMessageBudget()
  }

  /** Cuts the window back to one page; what was read beyond it is not vouched for any more. */
  trim(sessionId: string): void {
    const { coverage, windows } = this.parts
    const rows = windows.getMessages(sessionId)
    if (rows.length <= MESSAGE_PAGE_SIZE) return
    const trimmed = this.trimMessageWindow(sessionId, rows)
    // Nothing was dropped, for example because every row is protected, so coverage still holds and
    // no write is needed.
    if (remoteMessageListsEqual(trimmed, rows)) return
    coverage.forget(sessionId)
    windows.put(sessionId, trimmed)
  }

  enforceRegularMessageBudget(): void {
    const { access, liveRows, windows } = this.parts
    let rows = 0
    let bytes = 0
    const regular: { sessionId: string; rows: number; bytes: number; isKept: boolean }[] = []
    for (const [sessionId, list] of windows.entries()) {
      // Windows of other retention neither count towards the total nor get evicted.
      if (access.getSessionRetention(sessionId) !== 'regular') continue
      const stats = messageListBudgetStats(list)
      rows += stats.count
      bytes += stats.bytes
      // Such a window still counts in full; it is only barred from being chosen.
      const isKept = stats.hasIntrinsicProtectedRows || liveRows.hasPending(sessionId)
      regular.push({ sessionId, rows: stats.count, bytes: stats.bytes, isKept })
    }
    // Reads the running totals at each call, so the loop below stops as soon as enough has been
    // given up.
    const isOver = () => rows > MESSAGE_BUDGET_MAX_ROWS || bytes > MESSAGE_BUDGET_MAX_BYTES
    if (!isOver()) return
    const candidates = regular
      .filter(({ sessionId, isKept }) => !isKept && !access.isProtected(sessionId))
      .sort((a, b) => windows.lastAccess(a.sessionId) - windows.lastAccess(b.sessionId))
    for (const candidate of candidates) {
      if (!isOver()) return
      this.evict(candidate.sessionId)
      rows -= candidate.rows
      bytes -= candidate.bytes
    }
  }

  /**
   * Everything that belongs to the window goes before the version is raised and listeners are
   * told, so they find the session already empty.
   */
  private evict(sessionId: string): void {
    const { belongings, core, coverage, windows } = this.parts
    windows.evict(sessionId)
    coverage.drop(sessionId)
    belongings.clearRemoteHistoryViews(undefined, sessionId)
    belongings.releaseDetailProjections(sessionId)
    core.bumpMessageVersion(sessionId)
    core.emit()
  }
}
