import type { SessionParts } from '../session-parts'
import type { ReanchorOptions } from './live-row-anchors'
import { findSameMessage, type RemoteMessage } from './message-identity'
import { MessageMerge, normalizeMessages, remoteMessageListsEqual } from './message-merge'
import { isIntrinsicProtectedRow } from './message-size'
import type { MessageAuthority } from './session-message-lifecycle'

export interface LatestPageOptions {
  authority?: MessageAuthority | null
  /** The host has rows older than the page. */
  moreBeyondWindow?: boolean
}

type Needs = Pick<
  SessionParts,
  | 'access'
  | 'anchors'
  | 'budget'
  | 'coverage'
  | 'deleted'
  | 'liveRows'
  | 'origins'
  | 'projections'
  | 'runs'
  | 'text'
  | 'windows'
  | 'writes'
>

/**
 * The newest rows as the host lists them now. They stand for their whole span: what the phone holds there and the page
 * lacks is gone at the host. Older rows stay where they join the page without a hole.
 */
export class LatestMessagePages {
  private readonly parts: Needs

  constructor(parts: Needs) {
    this.parts = parts
  }

  /** False for a page that must not be written: nobody shows the session, or it is older than what is held. */
  setLatestMessageWindow(
    sessionId: string,
    rows: readonly RemoteMessage[],
    { authority, moreBeyondWindow }: LatestPageOptions = {},
  ): boolean {
    const { access, anchors, budget, coverage, deleted, liveRows, origins, projections, text, windows, writes } =
      this.parts
    if (!access.messageWriteAllowed(sessionId, authority)) return false
    text.flushPendingTextDelta(sessionId)
    const known = deleted.without(sessionId, rows)
    if (rows.length > 0 && known.length === 0) return false
    const page = budget.normalizeWindowForRetention(sessionId, normalizeMessages(known))
    projections.settleInputProjectionFromMessages(sessionId, page)
    const [first] = page
    const last = page.at(-1)
    if (!first || !last) return this.emptyWindow(sessionId)
    const oldest = first.createdAt
    const newest = last.createdAt
    if (newest < (coverage.get(sessionId)?.since ?? '')) return false

    this.dropAbandonedRows(sessionId, page)
    if (last.role !== 'user') anchors.reanchorPendingLiveAssistantRows(sessionId, newest, { consumePending: false })
    const held = windows.getMessages(sessionId)
    const joined = coverage.joinable(sessionId, held, page, oldest)
    const overlaps = moreBeyondWindow !== true && page.some((row) => findSameMessage(held, row))
    const isKept = (row: RemoteMessage) =>
      (row.createdAt >= newest && !origins.isRemembered(sessionId, row)) ||
      (row.createdAt < oldest && (overlaps || (joined !== null && row.createdAt >= joined.since))) ||
      isIntrinsicProtectedRow(row) ||
      liveRows.isPendingLiveAssistantMessage(sessionId, row)
    const merge = new MessageMerge(held.filter(isKept))
    for (const row of page) writes.mergeRow(sessionId, merge, row)
    const next = budget.normalizeWindowForRetention(sessionId, merge.list())
    coverage.coverLatestPage(sessionId, oldest, newest, joined)
    origins.noteConfirmed(sessionId, (name) => liveRows.isPending(sessionId, name))
    if (!remoteMessageListsEqual(next, held)) windows.put(sessionId, next)
    liveRows.forgetMissing(sessionId)
    const place = last.role === 'user' && this.placeBehind(sessionId, page, last, moreBeyondWindow !== true)
    if (place) anchors.reanchorPendingLiveAssistantRows(sessionId, newest, place)
    budget.applyMessageWriteRetention(sessionId)
    return true
  }

  /** Whether older pages must be read before this one joins what the phone holds. */
  latestMessageWindowNeedsBridge(sessionId: string, page: readonly RemoteMessage[], moreBeyondPage: boolean): boolean {
    const { access, coverage, windows } = this.parts
    if (!moreBeyondPage || access.getSessionRetention(sessionId) === 'schedule') return false
    const span = coverage.get(sessionId)
    const [oldest] = normalizeMessages(page)
    return !!span && !!oldest && windows.getMessages(sessionId).length > 0 && oldest.createdAt > span.until
  }

  /** Streamed text from before an outage whose turn has ended since: its finished row is in the page or nowhere. */
  dropAbandonedRows(sessionId: string, page: readonly RemoteMessage[] = []): void {
    const { liveRows, origins, runs, windows } = this.parts
    const rows = windows.getMessages(sessionId)
    const hasNewTurn = page.some((row) => row.role === 'user' && !findSameMessage(rows, row))
    if (runs.isSessionRunning(sessionId) && !hasNewTurn) return
    const left = rows.filter(
      (row) =>
        !liveRows.isPendingLiveAssistantMessage(sessionId, row) ||
        !origins.isRemembered(sessionId, row) ||
        findSameMessage(page, row),
    )
    if (left.length < rows.length) windows.put(sessionId, left)
  }

  /** Which of the page's messages the waiting rows answer; null when it is known to end before their turn. */
  private placeBehind(
    sessionId: string,
    page: readonly RemoteMessage[],
    last: RemoteMessage,
    afterMessagesStartIsComplete: boolean,
  ): ReanchorOptions | null {
    const { anchors } = this.parts
    if (anchors.latestUserSendAt(sessionId) === null)
      return { afterMessage: last, consumePending: false, afterMessagesStartIsComplete }
    if (!anchors.userMessageMatchesLatestSend(sessionId, last)) return null
    return { afterMessages: page.filter((row) => row.role === 'user'), afterMessagesStartIsComplete }
  }

  /** The host had no messages when it was asked. */
  private emptyWindow(sessionId: string): boolean {
    const { coverage, liveRows, origins, windows, writes } = this.parts
    if (liveRows.hasLiveAssistantMessage(sessionId)) return false
    const held = windows.getMessages(sessionId)
    const left = held.filter((row) => isIntrinsicProtectedRow(row) || origins.wasPushed(sessionId, row))
    if (left.length === held.length) return true
    coverage.forget(sessionId)
    if (left.length === 0) writes.clearCachedCopy(sessionId)
    writes.commit(sessionId, left)
    return true
  }
}
