/*
 * Takes sessions, or single messages of them, out of all the stores that hold something about
 * them. Each public method stands for one kind of loss and calls the parts in turn, and the wider
 * ones share dropWindowState and dropRuntimeDetails. Disk work is started in the background and
 * not awaited, so the state in memory changes within the call. Where a method announces its change
 * through noteChange, it does so as its last step.
 */
import type { RemoteMessage } from '../messages/message-identity'
import { inBackground } from '../session-belongings'
import type { SessionParts } from '../session-parts'

/** What must go when messages, sessions or their computers do. */
export class SessionRemoval {
  private readonly parts: SessionParts

  constructor(parts: SessionParts) {
    this.parts = parts
  }

  /** Ids or client ids of rows that the host has deleted. */
  removeMessages(sessionId: string, ids: readonly string[], deviceId?: string): void {
    const {
      access,
      belongings,
      budget,
      core,
      coverage,
      deleted,
      lists,
      liveRows,
      projections,
      tasks,
      windows,
      writes,
    } = this.parts
    // Empty ids must go, because isGone reads a missing id as an empty string: with one in the
    // set, each row that lacks an id or a client id would count as deleted.
    const gone = new Set(ids.filter(Boolean))
    if (!sessionId || gone.size === 0) return
    const device = deviceId ?? lists.getSessionDeviceId(sessionId)
    inBackground(belongings.clearHistoryDisk(device, sessionId))
    deleted.note(sessionId, gone)
    projections.settleRemoved(sessionId, [...gone])
    const held = windows.getMessages(sessionId)
    const isGone = (row: RemoteMessage) => gone.has(row.id ?? '') || gone.has(row.clientId ?? '')
    const removed = held.filter(isGone)
    const left = held.filter((row) => !isGone(row))
    const hadMarker = windows.dropSyncMarker(sessionId)
    coverage.forget(sessionId)
    // Tasks can hang on a removed row by its tool use or its parent, so those names are passed to
    // the tasks along with the deleted ids.
    const related = removed.flatMap((row) => [row.toolUseId, row.agentMeta?.parentUuid])
    const names = new Set([...gone, ...related.filter((name): name is string => typeof name === 'string')])
    const hadTasks = tasks.removeRelated(sessionId, names)
    liveRows.noteFinished(sessionId, gone)
    // When the window held none of the deleted rows, the rows left say nothing about what the
    // cached copy contains, so the copy is cleared instead of rewritten. The same goes for
    // sessions with schedule retention. Otherwise the copy is replaced by what is left, provided
    // that the device is known.
    if (access.getSessionRetention(sessionId) === 'schedule' || removed.length === 0)
      writes.clearCachedCopy(sessionId, device)
    else if (device) inBackground(belongings.replaceCachedSessionMessages(device, sessionId, left))
    if (removed.length > 0) {
      // The shortened window goes in first, so that retention is applied to the rows that remain.
      windows.put(sessionId, left)
      budget.applyMessageWriteRetention(sessionId)
    }
    belongings.resetRemoteHistoryViews(deviceId, sessionId)
    if (hadMarker || hadTasks) this.noteChange(core, sessionId)
  }

  /** The history was changed on the computer: nothing of it may be shown before it was read again. */
  invalidateSessionMessageWindow(sessionId: string, deviceId?: string): void {
    const { belongings, core, lists, questions, windows, writes } = this.parts
    const device = deviceId ?? lists.getSessionDeviceId(sessionId)
    const hadQuestions = questions.forget(sessionId)
    inBackground(belongings.clearHistoryDisk(device, sessionId))
    belongings.resetRemoteHistoryViews(deviceId, sessionId)
    // Called on a line of its own, not inside the condition below, where a true hadQuestions would
    // skip it and leave the rows standing.
    const hadState = this.dropWindowState(sessionId)
    // Must be asked before the invalidation is set. A repeated call that finds nothing left to
    // drop then announces nothing.
    const isNews = !windows.getHistoryInvalidation(sessionId)
    if (isNews) windows.invalidateHistory(sessionId)
    writes.clearCachedCopy(sessionId, device)
    if (hadQuestions || hadState || isNews) this.noteChange(core, sessionId)
  }

  /** Pushed by a computer that lost track of what the phone has: the next read starts from scratch. */
  invalidateHistory(sessionId: string): void {
    // Milder than invalidateSessionMessageWindow: the rows, questions and disk copies are not
    // touched here, and the change is announced even when the session was already marked.
    const { core, coverage, windows } = this.parts
    windows.dropSyncMarker(sessionId)
    coverage.collapse(sessionId)
    windows.invalidateHistory(sessionId)
    this.noteChange(core, sessionId)
  }

  /** A session left its computer's list. Its copy on disk stays when it was only archived. */
  cleanupRemovedSession(deviceId: string, sessionId: string, isDeleted: boolean): void {
    const { access, activities, belongings, core, lists, questions, windows, writes } = this.parts
    questions.forget(sessionId)
    // The history on disk goes in either case; isDeleted decides only about the cached copy
    // further down.
    inBackground(belongings.clearHistoryDisk(deviceId, sessionId))
    belongings.clearRemoteHistoryViews(deviceId, sessionId)
    activities.delete(sessionId)
    lists.forgetTitlePreview(sessionId)
    this.dropWindowState(sessionId)
    windows.dropInvalidation(sessionId)
    this.dropRuntimeDetails(sessionId)
    access.forget(sessionId)
    if (isDeleted) writes.clearCachedCopy(sessionId, deviceId)
    // Raises the version without calling emit, unlike noteChange.
    core.bumpMessageVersion(sessionId)
  }

  /** What only an open session needs besides its messages. */
  dropRuntimeDetails(sessionId: string): boolean {
    const { goals, plans, projections, tasks } = this.parts
    // Calls forget on every part before looking at the answers; a chain of || would stop at the
    // first true and leave the rest in place.
    const dropped = [plans, tasks, goals].map((part) => part.forget(sessionId))
    // The drop stands first so that it runs whatever the other parts answered.
    return projections.drop(sessionId) || dropped.includes(true)
  }

  /** Everything that hangs on the rows of a session, with the rows. */
  dropWindowState(sessionId: string): boolean {
    const { anchors, coverage, liveRows, origins, plans, tasks, text, windows } = this.parts
    const discarded = text.discard(sessionId)
    origins.forget(sessionId)
    // Collected in an array for the same reason as in dropRuntimeDetails: every part must be
    // emptied, and the result only says whether one of them held something.
    const dropped = [windows.drop(sessionId), coverage.drop(sessionId)]
    for (const part of [plans, tasks, liveRows, anchors]) dropped.push(part.forget(sessionId))
    return discarded || dropped.includes(true)
  }

  /** All that is held of a session that no computer knows any more. */
  removeSessionRuntimeState(sessionId: string): void {
    const {
      access,
      activities,
      belongings,
      deleted,
      interactions,
      lists,
      projections,
      questions,
      runs,
      stateSources,
      windows,
    } = this.parts
    // Goes further than cleanupRemovedSession: the noted deletions, interactions, runs, activity
    // epoch and listing device are given up too. No device is named for the disk and the history
    // views, since none is left to ask for. Nothing is announced from here, so a caller that needs
    // a redraw has to see to it.
    stateSources.forget(sessionId)
    questions.forget(sessionId)
    inBackground(belongings.clearHistoryDisk(undefined, sessionId))
    belongings.clearRemoteHistoryViews(undefined, sessionId)
    this.dropWindowState(sessionId)
    windows.dropInvalidation(sessionId)
    deleted.forget(sessionId)
    interactions.forget(sessionId)
    this.dropRuntimeDetails(sessionId)
    projections.forget(sessionId)
    activities.delete(sessionId)
    activities.forgetEpoch(sessionId)
    runs.forget(sessionId)
    access.forget(sessionId)
    lists.forgetListingDevice(sessionId)
    lists.forgetTitlePreview(sessionId)
  }

  /**
   * The version rises before emit, so a listener that compares versions when it is called finds
   * the new one.
   */
  private noteChange(core: SessionParts['core'], sessionId: string): void {
    core.bumpMessageVersion(sessionId)
    core.emit()
  }
}
