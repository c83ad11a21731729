/*
 * Keeps what the lists show of each session's work, fed by pushes and by hosts' answers. A push
 * passes validation and a check of its source, then stamps its session with a rising counter,
 * updates the activity, and starts or stops the run. `set` and `delete` notify the store only when
 * something has changed.
 */
import { asRecord, readName, readOneOf, readText } from '@/lib/read-record'
import { shallowRecordEqual } from '../record-equality'
import type { SessionParts } from '../session-parts'

/**
 * Both the type and the check at runtime come from this list. A phase added here is accepted from
 * hosts at once, and belongs in `isWorking` too if the turn goes on during it.
 */
const PHASES = ['running', 'needs-interaction', 'completed', 'error'] as const
export type LiveActivityPhase = (typeof PHASES)[number]

/** What the lists show of a session's work. */
export interface SessionLiveActivity {
  readonly sessionId: string
  readonly phase: LiveActivityPhase
  readonly compactDetail: string
  readonly workingPhase?: string
  readonly interactionKind?: string
  /** Somebody has still to look at it. */
  readonly attention: boolean
}

export const readLiveActivityPhase = (value: unknown): LiveActivityPhase | null => readOneOf(value, PHASES)

export const isRemoteSessionLiveActivityPhase = (value: unknown): value is LiveActivityPhase =>
  readLiveActivityPhase(value) !== null
/**
 * Waiting for the user counts as working: the turn isn't over, so its run stays started.
 */
export const isWorking = (phase: LiveActivityPhase): boolean => phase === 'running' || phase === 'needs-interaction'

type Needs = Pick<SessionParts, 'core' | 'liveRows' | 'runs' | 'stateSources'>

export class LiveActivities {
  private readonly parts: Needs
  private readonly activities = new Map<string, SessionLiveActivity>()
  /** When each session's last push came, counted in pushes. */
  private readonly epochs = new Map<string, number>()
  private epoch = 0

  constructor(parts: Needs) {
    this.parts = parts
  }

  /**
   * Null has two meanings here: nothing is held for the session, or this device's state may not be
   * read for it.
   */
  getSessionLiveActivity = (sessionId: string, deviceId?: string): SessionLiveActivity | null =>
    this.parts.stateSources.sessionStateReadAllowed(sessionId, deviceId, 'runs')
      ? (this.activities.get(sessionId) ?? null)
      : null

  /** Taken before a computer is asked what it is doing: pushes that come meanwhile are newer than its answer. */
  captureActiveSessionSnapshotEpoch = (): number => this.epoch
  /**
   * The counter is shared by all sessions. If 7 was captured and session A is pushed next, A is
   * stamped 8 and counts as newer, while B, last stamped 5, does not. A session without a stamp
   * counts as 0.
   */
  hasPushSince = (sessionId: string, epoch: number): boolean => (this.epochs.get(sessionId) ?? 0) > epoch

  /** One push about one session. */
  applySessionActivity(deviceId: string | undefined, payload: unknown): void {
    const { liveRows, runs, stateSources } = this.parts
    const record = asRecord(payload)
    const sessionId = readName(record?.sessionId)
    const phase = readLiveActivityPhase(record?.phase)
    if (!record || !sessionId || !phase) return
    if (!stateSources.acceptSessionStateSource(sessionId, deviceId, 'runs')) return
    // Stamped after the checks above, so a malformed or refused push can't make a host's answer
    // look outdated.
    this.epochs.set(sessionId, ++this.epoch)
    // Dropped once the work is over. A false or null value adds no key in the spreads below, so
    // the field is absent rather than undefined.
    const workingPhase = isWorking(phase) && readName(record.workingPhase)
    const interactionKind = readName(record.interactionKind)
    const activity: SessionLiveActivity = {
      sessionId,
      phase,
      compactDetail: readText(record.compactDetail) ?? '',
      ...(workingPhase && { workingPhase }),
      ...(interactionKind && { interactionKind }),
      attention: record.attention === true,
    }
    // What is over stays on the list only while somebody has still to see it.
    if (isWorking(phase) || activity.attention) this.set(activity)
    else this.delete(sessionId)
    // This includes 'needs-interaction': what has streamed so far is finalised although the run
    // goes on.
    if (phase !== 'running') liveRows.flushAndFinalizeRemoteStreamingMessages(sessionId)
    if (isWorking(phase)) {
      runs.start(sessionId)
      return
    }
    runs.writeTamberTurnRunning(sessionId, false)
    runs.stop(sessionId, phase === 'error' ? { hasTerminalError: true } : {})
  }

  set(activity: SessionLiveActivity): void {
    const held = this.activities.get(activity.sessionId)
    // A repeated push with the same content ends here, without a new version or a notice to
    // subscribers.
    if (held && shallowRecordEqual(held, activity)) return
    this.activities.set(activity.sessionId, activity)
    this.parts.core.bumpHomeStatusVersion()
    this.parts.core.emit()
  }
  delete(sessionId: string): boolean {
    // False means nothing was held, and then nobody is notified.
    if (!this.activities.delete(sessionId)) return false
    this.parts.core.bumpHomeStatusVersion()
    this.parts.core.emit()
    return true
  }
  /** Sessions that no list names have nothing to show. */
  keepListed(isListed: (sessionId: string) => boolean): void {
    // Walks a copy of the keys, because `delete` changes the map and notifies subscribers within
    // the loop.
    for (const sessionId of [...this.activities.keys()]) if (!isListed(sessionId)) this.delete(sessionId)
  }

  /**
   * From here on the session counts as never pushed, until its next push stamps it again.
   */
  forgetEpoch(sessionId: string): void {
    this.epochs.delete(sessionId)
  }
  /**
   * Stamps and counter are reset together, so that no old stamp stands above the counter and
   * passes for newer. Unlike `set` and `delete`, this bumps the version without emitting.
   */
  clear(): void {
    if (this.activities.size > 0) this.parts.core.bumpHomeStatusVersion()
    this.activities.clear()
    this.epochs.clear()
    this.epoch = 0
  }
}
