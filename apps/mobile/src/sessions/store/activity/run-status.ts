import type { RunUsage } from 'tamber-shared/session-events'
import type { UnknownRecord } from '@/lib/read-record'
import { shallowRecordEqual } from '../record-equality'
import type { SessionParts } from '../session-parts'

/** Whether a session's agent is at work, since when, and how it is getting on. */
export interface SessionRunStatus {
  readonly isRunning: boolean
  /** By the phone's clock. */
  readonly startedAt: number | null
  readonly sideTaskRunning: boolean
  readonly reconnectAttempt: UnknownRecord | null
  readonly outputTokens: number
  readonly tokenSpeed: RunUsage['tokenSpeed'] | null
  readonly generationDurationMs: number
  readonly generationActive: boolean
  /** The figures may be used for a rate. */
  readonly generationReliable: boolean
  readonly hasTerminalError: boolean
  readonly terminalError: unknown
}

export const IDLE_RUN_STATUS: SessionRunStatus = Object.freeze({
  isRunning: false,
  startedAt: null,
  sideTaskRunning: false,
  reconnectAttempt: null,
  outputTokens: 0,
  tokenSpeed: null,
  generationDurationMs: 0,
  generationActive: false,
  generationReliable: true,
  hasTerminalError: false,
  terminalError: null,
})
const NO_FIGURES = {
  outputTokens: 0,
  tokenSpeed: null,
  generationDurationMs: 0,
  generationActive: false,
  generationReliable: true,
}

type Needs = Pick<
  SessionParts,
  'anchors' | 'clock' | 'core' | 'lifecycle' | 'liveRows' | 'projections' | 'stateSources'
>

export class RunStatuses {
  private readonly parts: Needs
  private readonly statuses = new Map<string, SessionRunStatus>()
  /** Sessions of which the host itself said that their turn runs, not only that something is going on. */
  private readonly tamberTurns = new Set<string>()

  constructor(parts: Needs) {
    this.parts = parts
  }

  getSessionRunStatus = (sessionId: string): SessionRunStatus => this.statuses.get(sessionId) ?? IDLE_RUN_STATUS
  isSessionRunning = (sessionId: string, deviceId?: string): boolean =>
    this.getSessionRunStatus(sessionId).isRunning &&
    this.parts.stateSources.sessionStateReadAllowed(sessionId, deviceId, 'runs')
  isTamberTurnRunning = (sessionId: string): boolean => this.tamberTurns.has(sessionId)

  /** The host's word that a turn began or ended. */
  setSessionRunning(sessionId: string, isRunning: boolean, agentMeta?: object): void {
    if (!sessionId) return
    this.parts.projections.noteRun(sessionId, isRunning)
    if (!isRunning) this.parts.liveRows.flushAndFinalizeRemoteStreamingMessages(sessionId, agentMeta)
    this.writeTamberTurnRunning(sessionId, isRunning)
    if (isRunning) this.start(sessionId)
    else this.stop(sessionId)
  }

  /** Works, whoever said so; what a run counts begins anew with it. */
  start(sessionId: string, change: Partial<SessionRunStatus> = {}): void {
    const held = this.getSessionRunStatus(sessionId)
    const startedAt = held.startedAt ?? this.parts.clock.now()
    this.writeSessionRunStatus(sessionId, {
      ...held,
      ...(held.isRunning ? {} : NO_FIGURES),
      isRunning: true,
      startedAt,
      ...change,
    })
  }

  stop(sessionId: string, change: Partial<SessionRunStatus> = {}): void {
    const over = { isRunning: false, startedAt: null, sideTaskRunning: false, reconnectAttempt: null }
    this.writeSessionRunStatus(sessionId, { ...this.getSessionRunStatus(sessionId), ...over, ...change })
  }

  update(sessionId: string, change: Partial<SessionRunStatus>): void {
    this.writeSessionRunStatus(sessionId, { ...this.getSessionRunStatus(sessionId), ...change })
  }

  writeTamberTurnRunning(sessionId: string, isRunning: boolean): void {
    if (isRunning) {
      this.tamberTurns.add(sessionId)
      return
    }
    this.parts.anchors.dropUnboundRound(sessionId)
    if (this.tamberTurns.delete(sessionId)) this.parts.lifecycle.retryPendingReclaim(sessionId)
  }

  /** Nobody can say any more what the session does. An error that ended its last run stays true. */
  reset(sessionId: string, keepError = false): void {
    const { hasTerminalError, terminalError } = this.getSessionRunStatus(sessionId)
    this.writeSessionRunStatus(
      sessionId,
      keepError && hasTerminalError ? { ...IDLE_RUN_STATUS, hasTerminalError, terminalError } : IDLE_RUN_STATUS,
    )
  }

  forget(sessionId: string): void {
    this.writeTamberTurnRunning(sessionId, false)
    this.reset(sessionId)
    this.statuses.delete(sessionId)
  }
  clear(): void {
    if ([...this.statuses.values()].some((status) => status.isRunning)) this.parts.core.bumpHomeStatusVersion()
    this.statuses.clear()
    this.tamberTurns.clear()
  }

  /** The only write. A new run takes the error of the last one away. */
  private writeSessionRunStatus(sessionId: string, status: SessionRunStatus): void {
    const { core, lifecycle } = this.parts
    const before = this.getSessionRunStatus(sessionId)
    const isNewRun = status.isRunning && !before.isRunning
    const next = isNewRun ? { ...status, hasTerminalError: false, terminalError: null } : status
    if (shallowRecordEqual(before, next)) return
    this.statuses.set(sessionId, next)
    if (!next.isRunning) lifecycle.retryPendingReclaim(sessionId)
    if (next.isRunning !== before.isRunning) core.bumpHomeStatusVersion()
    core.emit()
  }
}
