import type { PullRequest } from '../channels/pull-requests.ts'
import type { Schedule, StoredRun } from '../schedules/scheduler.ts'
import { PR_CARDS_SESSION } from './pr-cards.ts'

/** Beside the task that opened them: one that is checked, one with a fault, and one that is done. */
export const PULL_REQUESTS: readonly PullRequest[] = [
  {
    prNumber: 1,
    priority: 3,
    status: { status: 'open', checks: { total: 4, passed: 4, failed: 0, pending: 0, skipped: 0 } },
  },
  {
    prNumber: 2,
    priority: 2,
    status: { status: 'open', checks: { total: 4, passed: 3, failed: 1, pending: 0, skipped: 0 } },
  },
  { prNumber: 3, priority: 1, status: { status: 'merged', checks: null } },
].map((one) => ({
  ...{ id: `mock-pr-${one.prNumber}`, sessionId: PR_CARDS_SESSION, owner: 'example', repo: 'project' },
  ...{ lastSeenAt: 1, pinned: false, ...one, status: { unresolvedCount: 0, ...one.status } },
}))

export const SCHEDULE: Schedule = {
  ...{ id: 'visual-schedule-1', name: 'Visual Baseline Schedule', prompt: 'Keep visual fixtures fresh' },
  ...{
    status: 'active',
    targetSessionId: 'visual-automation-running',
    nextFireAt: null,
    recurring: false,
    manual: true,
  },
}

/** One that somebody has read, and one after it that nobody has. */
export const runsAt = (now: number): StoredRun[] =>
  [180_000, 90_000].map((ago, at) => ({
    ...{ id: `visual-run-${at + 1}`, scheduleId: SCHEDULE.id, sessionId: SCHEDULE.targetSessionId },
    ...{ firedAt: now - ago, finishedAt: now - ago + 10_000, status: 'success', readAt: at === 0 ? now : null },
    resultText: 'Visual automation completed',
  }))
