/*
 * Works out how a session stands from its record and its live signals. projectSessionActivity
 * merges them into one picture, in which a pending interruption overrides the phase that phaseOf
 * picks, and resolveSessionRightStatus reduces that picture to the mark of a row. The mark of a
 * collapsed group and the rank of a live task are separate rules that work on values already
 * decided by the caller.
 */
import type { OpenRecord } from 'tamber-shared/records'
import { getSessionListActivityAt } from '@/labels/tasks/session-times'
import { readMoment, readName, readNumber } from '@/lib/read-record'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { type SessionWorkflow, sessionWorkflowFromTitle } from './session-workflow'

export const sessionActivityAt = (session: RemoteSession): string =>
  getSessionListActivityAt(session) || session.createdAt

/** The last turn broke off, and nothing has ended or cleared it since. */
export function hasPendingSessionInterruption(session: OpenRecord | null | undefined): boolean {
  // With interruptedTurnStartedAt and activeTurnStartedAt both 500, lastTurnEndedAt 400 and no
  // clearedAt, the turn counts as broken off. A turn end at 500 or later, or another
  // activeTurnStartedAt, makes the answer false.
  const interruptedAt = readNumber(session?.interruptedTurnStartedAt)
  if (!session || !interruptedAt || interruptedAt <= 0 || session.status !== 'active') return false
  // A clearedAt that reads as null rules the interruption out, since it cannot be told which of
  // the two came later.
  const clearedAt = session.clearedAt ? readMoment(session.clearedAt) : 0
  return (
    clearedAt !== null &&
    session.activeTurnStartedAt === interruptedAt &&
    interruptedAt > (readNumber(session.lastTurnEndedAt) ?? 0) &&
    interruptedAt > clearedAt
  )
}

interface SessionActivityInput {
  sessionId: string
  interruption?: OpenRecord | null
  terminal?: 'error' | 'completed'
  livePhase?: string
  waitingForUser?: boolean
  running?: boolean
  recordStatus?: string
  startedAtMs?: number | null
  lastActivityAtMs?: number | null
  currentActionSummary?: string | null
  interactionKind?: string
  attention?: boolean
  title?: string
  turnGeneration?: number | null
  gracefulStopState?: string
  source?: string
}

/** Everything known about a session's work in one picture. */
export interface SessionActivity {
  sessionId: string
  /** "error", "needs-interaction", "running", "completed", "idle", or a phase that only newer hosts know. */
  phase: string
  currentTurnActive: boolean
  recordStatus?: string
  startedAtMs: number | null
  lastActivityAtMs: number | null
  currentActionSummary: string | null
  interactionKind?: string
  attention: boolean
  workflow: SessionWorkflow | null
  turnGeneration: number | null
  gracefulStopState: string
  source: string
}

export function projectSessionActivity(input: SessionActivityInput): SessionActivity {
  // An interruption raises attention along with the phase, because resolveSessionRightStatus shows
  // an error only with attention. currentTurnActive is decided apart from both and can be true
  // while the phase is "error" or "needs-interaction".
  const isInterrupted = hasPendingSessionInterruption(input.interruption)
  return {
    sessionId: input.sessionId,
    phase: isInterrupted ? 'error' : phaseOf(input),
    currentTurnActive: input.running === true || input.livePhase === 'running',
    ...(input.recordStatus !== undefined && { recordStatus: input.recordStatus }),
    startedAtMs: input.startedAtMs ?? null,
    lastActivityAtMs: input.lastActivityAtMs ?? null,
    currentActionSummary: readName(input.currentActionSummary?.trim()),
    ...(input.interactionKind !== undefined && { interactionKind: input.interactionKind }),
    attention: isInterrupted || input.attention === true,
    workflow: sessionWorkflowFromTitle(input.title),
    turnGeneration: input.turnGeneration ?? null,
    gracefulStopState: input.gracefulStopState ?? 'none',
    source: input.source ?? 'fallback',
  }
}

/** What is worse or more urgent hides the rest. */
function phaseOf({ terminal, livePhase, waitingForUser, running }: SessionActivityInput): string {
  if (terminal === 'error' || livePhase === 'error') return 'error'
  if (waitingForUser || livePhase === 'needs-interaction') return 'needs-interaction'
  if (running || livePhase === 'running') return 'running'
  // A completed turn counts only here, after waiting and running are ruled out. A phase that none
  // of the checks knows passes through unchanged, and a missing one becomes "idle".
  return terminal ?? (livePhase || 'idle')
}

/** The mark at the right of a row; "time" stands for none. */
export type SessionRightStatus = 'error' | 'awaiting' | 'running' | 'done' | 'time'

/**
 * Waiting and running show whatever attention says; an error or a completed turn shows only while
 * attention is set. So "completed" gives "done" with attention and "time" without it.
 */
export function resolveSessionRightStatus({ phase, attention }: SessionActivity): SessionRightStatus {
  if (phase === 'needs-interaction') return 'awaiting'
  if (phase === 'running') return 'running'
  if (!attention) return 'time'
  if (phase === 'error') return 'error'
  return phase === 'completed' ? 'done' : 'time'
}

export function resolveCollapsedGroupRightStatus(group: {
  collapsed: boolean
  latestKind: SessionRightStatus
  tone?: 'error' | 'done'
}): SessionRightStatus {
  // An open group shows latestKind as it is. In a collapsed one an error tone beats everything,
  // while a done tone only fills an empty place: with latestKind "running" the mark stays
  // "running".
  if (!group.collapsed) return group.latestKind
  if (group.tone === 'error') return 'error'
  return group.tone === 'done' && group.latestKind === 'time' ? 'done' : group.latestKind
}

/** The lower, the more urgent. */
export const LIVE_TASK_PRIORITY = { waiting: 0, unread: 1, running: 2, rest: 3 } as const

/**
 * A task that is both running and unread ranks as running, 2; the rank 1 is for unread tasks that
 * neither wait nor run.
 */
export function liveTaskPriorityRank(task: { waiting: boolean; unread: boolean; running: boolean }): number {
  if (task.waiting) return LIVE_TASK_PRIORITY.waiting
  if (task.running) return LIVE_TASK_PRIORITY.running
  return task.unread ? LIVE_TASK_PRIORITY.unread : LIVE_TASK_PRIORITY.rest
}
