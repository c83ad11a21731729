/*
 * Takes a host's answer about its running sessions and brings activities, runs and streamed
 * messages into line with it. The answer may be older than pushes that came while it was under
 * way, so an epoch, counted in pushes, shows which sessions have newer activity.
 */
import { asRecord, readFlag, readName, readText } from '@/lib/read-record'
import type { SessionParts } from '../session-parts'
import { isWorking, readLiveActivityPhase } from './live-activities'

interface ActiveSession {
  isRunning: boolean
  phase: string | null
  /** Null: the host says nothing of what the list should show. */
  attention: boolean | null
}

type Needs = Pick<SessionParts, 'activities' | 'lists' | 'liveRows' | 'runs' | 'stateSources'>

/** A computer's answer to what it is working on, applied without undoing what its pushes said meanwhile. */
export class ActiveSessionSnapshots {
  private readonly parts: Needs

  constructor(parts: Needs) {
    this.parts = parts
  }

  /**
   * Pass an epoch captured before the host was asked. The default is the present one, against
   * which no push counts as newer.
   */
  setActiveSessionSnapshots(
    deviceId: string,
    snapshot: unknown,
    epoch: number = this.parts.activities.captureActiveSessionSnapshotEpoch(),
  ): void {
    const { activities, lists, stateSources } = this.parts
    const record = asRecord(snapshot)
    // Only this format vouches for naming all that runs, so only then may silence about a session
    // stop it. Anything else is read as a bare list, and a value that is no array yields no
    // entries.
    const isComplete = record?.format === 'active-sessions-v2' && Array.isArray(record.sessions)
    const entries = this.readEntries(deviceId, isComplete ? record.sessions : snapshot)
    for (const [sessionId, entry] of entries) {
      stateSources.acceptSessionStateSource(sessionId, deviceId, 'runs')
      this.apply(sessionId, entry, activities.hasPushSince(sessionId, epoch))
    }
    if (!isComplete) return
    for (const { id } of lists.getSessions()) {
      // With epoch 4, a session last pushed at 5 is left alone, while one last pushed at 3 and
      // missing from the answer is stopped.
      const isAnswered = entries.has(id) || activities.hasPushSince(id, epoch)
      if (!isAnswered && stateSources.sessionStateWriteAllowed(id, deviceId)) this.stop(id)
    }
  }

  private readEntries(deviceId: string, value: unknown): Map<string, ActiveSession> {
    const entries = new Map<string, ActiveSession>()
    for (const candidate of Array.isArray(value) ? value : []) {
      const entry = asRecord(candidate)
      const sessionId = readName(entry?.sessionId)
      const isRunning = readFlag(entry?.isTurnRunning)
      if (!entry || !sessionId || isRunning === null) continue
      if (!this.parts.stateSources.sessionStateWriteAllowed(sessionId, deviceId)) continue
      const attention = readFlag(entry.activityAttention)
      // If the answer names a session twice, the later entry replaces the earlier.
      entries.set(sessionId, { isRunning, phase: readText(entry.activityPhase), attention })
    }
    return entries
  }

  private apply(sessionId: string, { isRunning, phase, attention }: ActiveSession, isPushNewer: boolean): void {
    const { activities, liveRows, runs } = this.parts
    if (!isRunning) {
      liveRows.flushAndFinalizeRemoteStreamingMessages(sessionId)
      runs.writeTamberTurnRunning(sessionId, false)
    }
    const known = readLiveActivityPhase(phase)
    // 'idle' is no known phase and so leads to the delete below. Null attention, or a phase that
    // can't be read, leaves the held activity as it is.
    if (!isPushNewer && attention !== null && (known || phase === 'idle')) {
      // 'completed' is kept with attention and removed without it; 'running' is kept either way.
      if (known && (isWorking(known) || attention)) {
        const held = activities.getSessionLiveActivity(sessionId)
        // The answer brings no details, so held ones are reused while the phase is the same. After
        // a change of phase they would describe earlier work.
        const details = held?.phase === known ? held : { compactDetail: '' }
        activities.set({ ...details, sessionId, phase: known, attention })
      } else activities.delete(sessionId)
    }
    if (isRunning) runs.start(sessionId, isPushNewer ? {} : { reconnectAttempt: null })
    else runs.stop(sessionId)
  }

  /**
   * Unlike `apply`, this removes the activity whatever its attention, because a complete answer no
   * longer names the session.
   */
  private stop(sessionId: string): void {
    const { activities, liveRows, runs } = this.parts
    liveRows.flushAndFinalizeRemoteStreamingMessages(sessionId)
    runs.writeTamberTurnRunning(sessionId, false)
    activities.delete(sessionId)
    runs.stop(sessionId)
  }
}
