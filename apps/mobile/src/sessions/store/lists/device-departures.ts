/*
 * Clears up after a computer that is offline, was removed, or belonged to an account that has been
 * left. Going offline ends streams and runs but keeps what can be read. Removal splits the
 * sessions in two: those that the computer listed, and those that it only streamed into. In both
 * groups, state is dropped in full only when no other computer still needs it. `clear` empties the
 * parts without such distinctions.
 */
import { findMessageIndexByIdentity } from '../messages/message-identity'
import { inBackground } from '../session-belongings'
import type { SessionParts } from '../session-parts'

/** Computers that go: for a while, or for good. What another one is still streaming is never touched. */
export class DeviceDepartures {
  private readonly parts: SessionParts

  constructor(parts: SessionParts) {
    this.parts = parts
  }

  /** Lists and messages stay readable; what only a live connection keeps true goes. */
  markDevicesOffline(deviceIds: readonly string[]): void {
    const { anchors, lists, liveRows, text } = this.parts
    const away = new Set(deviceIds)
    lists.noteOffline(away)
    for (const deviceId of away) {
      // Goes by who is streaming, not by who lists: a computer may be writing into a session that
      // another one lists. The listed sessions follow in the loop below.
      for (const sessionId of [...text.sessionsOf(deviceId), ...liveRows.sessionsOf(deviceId)])
        this.endStreaming(sessionId)
      for (const sessionId of anchors.sessionsOf(deviceId))
        anchors.freezeUnboundPendingHostAnchorsForOffline(sessionId, deviceId)
    }
    for (const { id } of lists.getSessions()) if (away.has(lists.getSessionDeviceId(id) ?? '')) this.sweepSession(id)
  }

  /** The connection broke, if only for a moment: rows may have come and gone. Without a session, of every one. */
  noteLiveStreamInterrupted(sessionId?: string): void {
    const { coverage, origins, text, windows } = this.parts
    // Has to come first: text still in the buffer would otherwise be missing from the rows that
    // `noteRemembered` is given.
    text.flushAll()
    for (const id of sessionId === undefined ? [...windows.entries()].map(([held]) => held) : [sessionId]) {
      coverage.endLiveTail(id)
      origins.noteRemembered(id, windows.getMessages(id))
    }
  }

  removeDevice(deviceId: string): void {
    const { anchors, belongings, core, epochs, interactions, lists, liveRows, removal, text, worktrees } = this.parts
    inBackground(belongings.clearHistoryDisk(deviceId))
    belongings.clearRemoteHistoryViews(deviceId)
    // Makes list answers that were asked for before the removal out of date.
    epochs.bump(deviceId)
    // Collected before `dropDevice`, after which the lists can no longer tell which sessions were
    // this computer's.
    const listed = lists.getSessions().flatMap(({ id }) => (lists.getSessionDeviceId(id) === deviceId ? [id] : []))
    const hadPreferences = worktrees.removeDevice(deviceId)
    const hadList = lists.dropDevice(deviceId)
    // Computers without a list, preferences or sessions may still have been streaming, so the
    // second loop can turn this true.
    let isChanged = hadList || hadPreferences || listed.length > 0
    // Read before the loops below, which discard the very state that these three are asked about.
    const streamed = [...text.sessionsOf(deviceId), ...anchors.sessionsOf(deviceId), ...liveRows.sessionsOf(deviceId)]
    for (const sessionId of listed) {
      interactions.forgetLoaded(sessionId)
      // The session only loses its listing and this computer's rows here. Dropping its whole state
      // would break off the other computer's stream.
      if (this.isStreamedByAnother(sessionId, deviceId)) {
        lists.forgetListingDevice(sessionId)
        this.discardTransportOwnedPendingSessionState(sessionId, deviceId)
      } else removal.removeSessionRuntimeState(sessionId)
    }
    // A session can turn up in several of the three sources; the set handles it once.
    for (const sessionId of new Set(streamed)) {
      if (listed.includes(sessionId)) continue
      // The call stands on the left because it must run for each session; after `isChanged ||` it
      // would be skipped once something had changed.
      isChanged = this.discardTransportOwnedPendingSessionState(sessionId, deviceId) || isChanged
      // Kept if some list still shows it or something is still coming in. Otherwise nothing leads
      // to it any more, and its state goes.
      if (lists.getSession(sessionId) || this.isStreamed(sessionId)) continue
      interactions.forgetLoaded(sessionId)
      removal.removeSessionRuntimeState(sessionId)
    }
    if (!isChanged) return
    core.bumpMessageVersion()
    lists.recompute()
  }

  /** Nothing stays that belongs to the account; who listens goes on listening. */
  clear(): void {
    // `held` gathers the parts that only need their own `clear`; the ones named here take part in
    // another way. `core` is not cleared, which keeps its subscribers.
    const { access, belongings, core, directory, epochs, lists, notices, ...held } = this.parts
    belongings.clearAllInteractionDrafts()
    belongings.clearRemoteHistoryViews()
    epochs.reset()
    notices.dropReseedHandlers()
    directory.clear()
    for (const part of [
      held.activities,
      held.anchors,
      held.coverage,
      held.deleted,
      held.goals,
      held.interactions,
      held.liveRows,
      held.origins,
      held.plans,
      held.projections,
      held.questions,
      held.runs,
      held.stateSources,
      held.tasks,
      held.text,
      held.windows,
      held.worktrees,
      lists,
    ])
      part.clear()
    access.clear()
    core.bumpMessageVersion()
    // The one explicit announcement, made after the parts are empty, so a listener that reads on
    // hearing it finds nothing of the old account.
    core.emit()
  }

  private sweepSession(sessionId: string): void {
    const { activities, core, interactions, removal, runs, windows } = this.parts
    this.noteLiveStreamInterrupted(sessionId)
    const hadMarker = windows.dropSyncMarker(sessionId)
    const hadDetails = removal.dropRuntimeDetails(sessionId)
    windows.dropInvalidation(sessionId)
    interactions.drop(sessionId)
    activities.delete(sessionId)
    activities.forgetEpoch(sessionId)
    this.endStreaming(sessionId)
    // If the turn stayed marked, the first running status after a reconnect would not count as a
    // new turn and stale tasks would not be swept.
    runs.writeTamberTurnRunning(sessionId, false)
    // `true` keeps an error that ended the last run, so the session still shows it while the
    // computer is away.
    runs.reset(sessionId, true)
    // Decides only about the message version; `reset` announces a changed run status by itself.
    if (!hadMarker && !hadDetails) return
    core.bumpMessageVersion(sessionId)
    core.emit()
  }

  private endStreaming(sessionId: string): void {
    this.parts.liveRows.flushAndFinalizeRemoteStreamingMessages(sessionId)
  }

  private isStreamed(sessionId: string): boolean {
    const { anchors, liveRows, text } = this.parts
    return text.pendingDeviceOf(sessionId) !== undefined || anchors.has(sessionId) || liveRows.hasPending(sessionId)
  }
  private isStreamedByAnother(sessionId: string, deviceId: string): boolean {
    const { anchors, liveRows, text } = this.parts
    // Buffered text has at most one computer here, while live rows may have several, so both are
    // looked at along with the anchors.
    const others = [text.pendingDeviceOf(sessionId), ...liveRows.devicesOf(sessionId)]
    return others.some((other) => other && other !== deviceId) || anchors.hasOtherDevice(sessionId, deviceId)
  }

  /** Rows that only this computer was writing go with it. */
  private discardTransportOwnedPendingSessionState(sessionId: string, deviceId: string): boolean {
    const { anchors, liveRows, text, windows } = this.parts
    const hadText = text.discard(sessionId, deviceId)
    const gone = new Set([...anchors.removeDevice(sessionId, deviceId), ...liveRows.rowsOf(sessionId, deviceId)])
    // Without rows of its own, the computer may still have had buffered text, and dropping that
    // counts as a change.
    if (gone.size === 0) return hadText
    const rows = windows.getMessages(sessionId)
    // Names are turned into positions before filtering, while the indices still fit. With rows r1,
    // a, b and 'a' gone, place 1 is left out and r1, b remain.
    const places = new Set([...gone].map((name) => findMessageIndexByIdentity(rows, name)))
    const left = rows.filter((_, at) => !places.has(at))
    // An emptied window is evicted rather than stored as an empty list; one that lost no row is
    // not written at all.
    if (left.length === 0) windows.evict(sessionId)
    else if (left.length < rows.length) windows.put(sessionId, left)
    liveRows.noteFinished(sessionId, gone)
    return true
  }
}
