/*
 * Holds for each session the state of its run and the activity that its line shows, in two maps
 * that change independently. A change is merged or parsed first, compared by value with what is
 * stored, and dropped when it makes no difference; otherwise it is stored and core is told. A
 * missing entry stands for an idle run or no activity. Forgetting and clearing drop entries
 * without emitting.
 */
import { asRecord, readFlag, readName, readOneOf } from '@/lib/read-record'
import { deepValueEqual } from './record-equality'
import type { StoreCore } from './store-core'

/** What a session's line says that its agent is doing. */
export interface LiveActivity {
  phase: 'running' | 'needs-interaction' | 'completed' | 'error'
  compactDetail?: string
  workingPhase?: string
  interactionKind?: string
  attention?: boolean
}
export interface RunStatus {
  isRunning: boolean
  /** Tokens written so far in this run. */
  outputTokens: number | null
  retry: Record<string, unknown> | null
  terminalError: Record<string, unknown> | null
}
/**
 * Handed out by reference for sessions without an entry, so nobody may alter it; update() builds a
 * new object instead.
 */
export const IDLE_RUN_STATUS: RunStatus = { isRunning: false, outputTokens: null, retry: null, terminalError: null }

export class RunStatuses {
  private readonly core: StoreCore
  private readonly statuses = new Map<string, RunStatus>()
  private readonly activities = new Map<string, LiveActivity>()

  constructor(core: StoreCore) {
    this.core = core
  }

  get(sessionId: string): RunStatus {
    return this.statuses.get(sessionId) ?? IDLE_RUN_STATUS
  }
  activityOf(sessionId: string): LiveActivity | null {
    return this.activities.get(sessionId) ?? null
  }

  update(sessionId: string, change: Partial<RunStatus>): void {
    const before = this.get(sessionId)
    const next = { ...before, ...change }
    if (deepValueEqual(before, next)) return
    // A status equal to idle is stored as no entry, so the map holds just the sessions that differ
    // from it.
    if (deepValueEqual(next, IDLE_RUN_STATUS)) this.statuses.delete(sessionId)
    else this.statuses.set(sessionId, next)
    // Compared with the status before the change: going from 120 to 140 output tokens emits, but
    // leaves the home status alone.
    if (before.isRunning !== next.isRunning) this.core.bumpHomeStatus()
    this.core.emit()
  }

  setRunning(sessionId: string, isRunning: boolean): void {
    // A start wipes tokens, retry and error, even if the session was running already. A stop
    // clears the retry alone, so a run that ends at 120 tokens still shows 120, and its error.
    this.update(sessionId, isRunning ? { ...IDLE_RUN_STATUS, isRunning } : { isRunning, retry: null })
  }

  /** Null for what is no activity that the phone shows. */
  applyActivity(sessionId: string, payload: unknown): LiveActivity | null {
    const record = asRecord(payload)
    const phase = readOneOf(record?.phase, ['running', 'needs-interaction', 'completed', 'error'])
    // Null leaves the stored activity as it was; it does not mean that one was removed.
    if (!record || !phase) return null
    const attention = readFlag(record.attention)
    const compactDetail = readName(record.compactDetail)
    const workingPhase = readName(record.workingPhase)
    const interactionKind = readName(record.interactionKind)
    const activity: LiveActivity = {
      phase,
      ...(compactDetail && { compactDetail }),
      ...(workingPhase && { workingPhase }),
      ...(interactionKind && { interactionKind }),
      ...(attention !== null && { attention }),
    }
    // What ended stays on the list only while somebody has still to see it.
    const isOver = (phase === 'completed' || phase === 'error') && attention !== true
    // Compares with what would be stored, not with what arrived: a completed phase without
    // attention changes nothing for a session that has no activity, yet the caller still gets the
    // parsed activity back.
    if (deepValueEqual(this.activityOf(sessionId), isOver ? null : activity)) return activity
    if (isOver) this.activities.delete(sessionId)
    else this.activities.set(sessionId, activity)
    this.core.bumpHomeStatus()
    this.core.emit()
    return activity
  }

  forget(sessionId: string): void {
    this.statuses.delete(sessionId)
    this.activities.delete(sessionId)
  }
  clear(): void {
    this.statuses.clear()
    this.activities.clear()
  }
}
