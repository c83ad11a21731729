/*
 * Turns rows read from the host or from disk into a session's stored window. Setting, hydrating
 * and merging first ask whether the caller may still write, then flush streamed text that is
 * waiting, build the next list and end in `commit`, which stores only a list that differs. Older
 * pages go through the same merge and then extend the coverage. The state itself lives in the
 * parts handed in, so the order of the calls between them is what this code is responsible for.
 */
import { shallowRecordEqual } from '../record-equality'
import { inBackground } from '../session-belongings'
import type { SessionParts } from '../session-parts'
import { finishMessageStreamingAtCompactBoundary } from './live-rows'
import {
  findSameMessage,
  isPersistedAssistantMessage,
  messageKey,
  messageNames,
  preferCompleteMessage,
  type RemoteMessage,
} from './message-identity'
import { MessageMerge, normalizeMessages, remoteMessageListsEqual } from './message-merge'
import type { MessageAuthority } from './session-message-lifecycle'

interface WriteOptions {
  authority?: MessageAuthority | null
}

type Needs = Pick<
  SessionParts,
  | 'access'
  | 'belongings'
  | 'budget'
  | 'coverage'
  | 'deleted'
  | 'lists'
  | 'liveRows'
  | 'origins'
  | 'plans'
  | 'projections'
  | 'text'
  | 'windows'
>

/** Rows that were asked for: whole windows, older pages, copies from disk. Newest pages have rules of their own. */
export class MessageWindowWrites {
  private readonly parts: Needs

  constructor(parts: Needs) {
    this.parts = parts
  }

  /** The rows are the whole window from now on. */
  setMessages(sessionId: string, rows: readonly RemoteMessage[], { authority }: WriteOptions = {}): void {
    const { access, budget, coverage, deleted, liveRows, projections, text } = this.parts
    // A refused write returns before the flush, so it leaves the session's state as it was.
    if (!access.messageWriteAllowed(sessionId, authority)) return
    text.flushPendingTextDelta(sessionId)
    const next = budget.normalizeWindowForRetention(sessionId, normalizeMessages(deleted.without(sessionId, rows)))
    projections.settleInputProjectionFromMessages(sessionId, next)
    coverage.coverWhole(sessionId, next)
    // An empty answer also empties the copy on disk, or a later hydration could bring the old rows
    // back. This stands before `commit`, which returns early when the window was empty already.
    if (next.length === 0) this.clearCachedCopy(sessionId)
    this.commit(sessionId, next)
    // Gets only the session id, so it has to run after `commit` has put the new rows in place.
    liveRows.forgetMissing(sessionId)
  }

  /** Fills a window in which nothing was read yet. */
  hydrateMessagesIfEmpty(sessionId: string, cached: readonly RemoteMessage[], { authority }: WriteOptions = {}): void {
    const { access, origins, text, windows } = this.parts
    if (access.getSessionRetention(sessionId) === 'schedule') return
    if (!access.messageWriteAllowed(sessionId, authority)) return
    text.flushPendingTextDelta(sessionId)
    // Taking the keys also removes them: from here on these rows are no longer marked as having
    // come for the list alone.
    const listed = windows.takeListMessageKeys(sessionId)
    const held = windows.getMessages(sessionId)
    // With rows a and b held and only b listed, a is history that was read, and the cached copy
    // stays out. An empty window passes.
    if (!held.every((row) => listed.has(messageKey(row)))) return
    // Half an answer of an earlier run is not being written any more.
    const kept = cached.map(finishMessageStreamingAtCompactBoundary)
    // A held row wins over its cached twin: cached a and b with held b give the cached a and the
    // held b.
    const next = normalizeMessages([...kept.filter((row) => !findSameMessage(held, row)), ...held])
    // Leaves before the origins are touched, since `noteRemembered` also drops what was noted as
    // pushed.
    if (next.length === 0) return
    origins.noteRemembered(sessionId, cached)
    this.commit(sessionId, next)
  }

  /**
   * Rows that the window holds and `rows` lacks stay; absence means deletion only in
   * `setMessages`.
   */
  mergeMessages(sessionId: string, rows: readonly RemoteMessage[], { authority }: WriteOptions = {}): void {
    const { access, budget, deleted, projections, text, windows } = this.parts
    if (!access.messageWriteAllowed(sessionId, authority)) return
    text.flushPendingTextDelta(sessionId)
    projections.settleInputProjectionFromMessages(sessionId, rows)
    const merge = new MessageMerge(windows.getMessages(sessionId))
    for (const row of deleted.without(sessionId, rows)) this.mergeRow(sessionId, merge, row)
    this.commit(sessionId, budget.normalizeWindowForRetention(sessionId, merge.list()))
  }

  /** False when the page belongs to a history that is not held any more. */
  mergeEarlierMessages(
    sessionId: string,
    rows: readonly RemoteMessage[],
    { authority, before }: WriteOptions & { before?: string | null } = {},
  ): boolean {
    const { access, coverage, windows } = this.parts
    if (access.getSessionRetention(sessionId) === 'schedule') return false
    if (!access.messageWriteAllowed(sessionId, authority)) return false
    const held = windows.getMessages(sessionId)
    // The neighbour is picked before the merge, after which the first row could be one from the
    // new page. Without `before` it is the oldest held row, or undefined in an empty window.
    const next = before ? held.find((row) => row.id === before) : held[0]
    if (before && !next) return false
    this.mergeMessages(sessionId, rows, { authority })
    const [oldest] = normalizeMessages(rows)
    // An empty page extends nothing, yet the method still returns true.
    if (oldest) coverage.extendBack(sessionId, oldest.createdAt, next?.createdAt)
    return true
  }

  /**
   * Merges one level deep: `{ a: 1, b: 2 }` patched with `{ b: 3 }` gives `{ a: 1, b: 3 }`. It
   * stores without `commit`, so no retention is applied.
   */
  patchMessageAgentMeta(sessionId: string, name: string, patch: Record<string, unknown>): void {
    const rows = this.parts.windows.getMessages(sessionId)
    const next = rows.map((row) =>
      row.clientId === name || row.id === name ? { ...row, agentMeta: { ...row.agentMeta, ...patch } } : row,
    )
    if (!remoteMessageListsEqual(next, rows)) this.parts.windows.put(sessionId, next)
  }

  /** Puts a row that the host has into the merge; streamed text that it finishes gives way to it. */
  mergeRow(sessionId: string, merge: MessageMerge, incoming: RemoteMessage): void {
    const { liveRows, plans, windows } = this.parts
    const row = plans.overlayLivePlanSnapshot(sessionId, incoming)
    const fallback = liveRows.findReplacedFallback(sessionId, row)
    // The merge comes first because it already holds earlier rows of the same batch. The lookup
    // precedes the removal below, so a fallback that is itself the earlier row can still pass on
    // its receipt.
    const earlier = merge.find(row) ?? findSameMessage(windows.getMessages(sessionId), row)
    if (fallback) merge.remove(fallback)
    merge.put(keepReceipt(earlier, preferCompleteMessage(earlier, row)))
    if (!isPersistedAssistantMessage(row)) return
    if (fallback) liveRows.retireGeneratedStreamingFallback(sessionId)
    else liveRows.excludeFromGeneratedStream(sessionId, row)
    // The message may have been known under other names, so those of all three rows count as
    // finished.
    const replaced = [row, earlier, fallback].flatMap((other) => (other ? messageNames(other) : []))
    liveRows.noteFinished(sessionId, replaced)
  }

  /** Stores the rows when they are others than before. */
  commit(sessionId: string, next: readonly RemoteMessage[]): void {
    const { budget, windows } = this.parts
    // Equal rows cause no new message version, no emit and no retention pass.
    if (remoteMessageListsEqual(next, windows.getMessages(sessionId))) return
    windows.put(sessionId, next)
    budget.applyMessageWriteRetention(sessionId)
  }

  clearCachedCopy(sessionId: string, deviceId = this.parts.lists.getSessionDeviceId(sessionId)): void {
    if (deviceId) inBackground(this.parts.belongings.replaceCachedSessionMessages(deviceId, sessionId, []))
  }
}

/** A row that comes again has been here since it first came, unless it was pushed with news. */
function keepReceipt(earlier: RemoteMessage | undefined, row: RemoteMessage): RemoteMessage {
  // If the earlier row has receipt r1, a row without one takes r1. A row with r2 takes r1 too when
  // nothing else differs, and keeps r2 when something does.
  if (!earlier?.cacheReceipt) return row
  const kept = { ...row, cacheReceipt: earlier.cacheReceipt }
  return row.cacheReceipt && !shallowRecordEqual(kept, earlier) ? row : kept
}
