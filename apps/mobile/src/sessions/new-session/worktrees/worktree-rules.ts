/*
 * Turns untyped answers of the computer into decisions about worktrees. A detection ends in an
 * eligibility whether it answered or failed, and the caption is chosen from that. An eligible
 * result carries the two fields of a plan; the create request adds the ids and a name to them, and
 * the create answer is later held against that same request. Nothing here keeps state or calls the
 * computer.
 */
import type { WorktreeBranchPref } from 'tamber-shared/channels'
import { errorCode, errorMessage } from '@/lib/coded-error'
import { asRecord, readFitting, readInteger, readTrimmed } from '@/lib/read-record'
import { isDeviceUnresponsiveRemoteError, isTransientRemoteError } from '@/lib/remote-error'

/** Whether a new task in this folder can have a worktree of its own. */
export type WorktreeEligibility =
  | { status: 'probing' | 'recovering' | 'detect-failed' | 'unsupported' }
  | { status: 'ineligible'; reason: 'gitMissing' | 'notGitRepo' | 'alreadyInWorktree' }
  | { status: 'eligible'; baseRepo: string; sourceBranch: string }

/** What the computer found out about a folder. */
export function resolveWorktreeEligibility(value: unknown, workingDir: string): WorktreeEligibility {
  const found = asRecord(value) ?? {}
  // The order decides which obstacle is named when several apply. Only an exact true counts, so an
  // answer that is no record ends as unsupported, not as a missing git.
  if (found.supportsRecoveryKeyDiscard !== true) return { status: 'unsupported' }
  if (found.gitInstalled !== true) return { status: 'ineligible', reason: 'gitMissing' }
  if (found.isGitRepo !== true) return { status: 'ineligible', reason: 'notGitRepo' }
  if (found.isInsideWorktree === true) return { status: 'ineligible', reason: 'alreadyInWorktree' }
  const baseRepo = readTrimmed(found.repoRoot) ?? workingDir
  // Without a readable branch name, git's own HEAD stands in, which means whatever is checked out
  // there.
  return { status: 'eligible', baseRepo, sourceBranch: readTrimmed(found.currentBranch) ?? 'HEAD' }
}

/**
 * The marker may stand in the error's code or only in its message, so both are searched as one
 * text.
 */
export const isWorktreeChannelNotAllowedError = (error: unknown): boolean =>
  `${errorCode(error) ?? ''} ${errorMessage(error)}`.includes('CHANNEL_NOT_ALLOWED')

export function worktreeEligibilityFromError(error: unknown): WorktreeEligibility {
  if (isWorktreeChannelNotAllowedError(error)) return { status: 'unsupported' }
  const passes = isDeviceUnresponsiveRemoteError(error) || isTransientRemoteError(error)
  return { status: passes ? 'recovering' : 'detect-failed' }
}

/**
 * The keys are the statuses without a payload plus the three reasons for 'ineligible'. A new
 * status or reason needs an entry here, or the lookup below no longer type-checks.
 */
const CAPTIONS = {
  probing: 'session.new.worktreeDetecting',
  recovering: 'session.new.worktreeRecovering',
  'detect-failed': 'session.new.worktreeDetectFailed',
  unsupported: 'session.new.worktreeUnsupported',
  gitMissing: 'session.new.worktreeGitMissing',
  notGitRepo: 'session.new.worktreeNotGitRepo',
  alreadyInWorktree: 'session.new.worktreeAlreadyInWorktree',
} as const

export function worktreeEligibilityCaptionKey(eligibility: WorktreeEligibility): string | null {
  if (eligibility.status === 'eligible') return null
  return CAPTIONS[eligibility.status === 'ineligible' ? eligibility.reason : eligibility.status]
}

export interface WorktreePlan {
  baseRepo: string
  sourceBranch: string
}
interface WorktreeCreateRequest extends WorktreePlan {
  sessionId: string
  name: string
  recoveryKey: string
}

/**
 * Six base-36 digits of a millisecond clock come round after 36^6 ms, about 25 days, so the name
 * alone does not identify a worktree for good.
 */
const worktreeName = (now: number) => `auto-${now.toString(36).slice(-6)}`

export const buildWorktreeCreateRequest = (
  plan: WorktreePlan,
  { sessionId, recoveryKey, now }: { sessionId: string; recoveryKey: string; now: number },
): WorktreeCreateRequest => ({
  sessionId,
  baseRepo: plan.baseRepo,
  name: worktreeName(now),
  sourceBranch: plan.sourceBranch,
  recoveryKey,
})

/** The new folder, or why git refused; null for an answer about something else. */
export function parseWorktreeCreateResult(
  value: unknown,
  request: WorktreeCreateRequest,
): { path: string } | { refusal: string } | null {
  const answer = asRecord(value)
  const meta = asRecord(answer?.meta)
  const error = asRecord(answer?.error)
  if (answer?.ok === false) {
    const message = readTrimmed(error?.message)
    // A refusal needs both a message and a kind, and must not carry `meta`. The hint is optional
    // and goes on a second line.
    if (answer.meta !== undefined || !message || !readTrimmed(error?.kind)) return null
    return { refusal: [message, readTrimmed(error?.hint)].filter(Boolean).join('\n') }
  }
  if (answer?.ok !== true || !meta || answer.error !== undefined) return null
  const names = ['name', 'path', 'branch', 'createdAt'] as const
  // Both ids must match exactly, while the folder and branch are compared trimmed, because the
  // request carries them as they came. The name is not compared with the one asked for; it only
  // has to be present.
  const isAsked =
    meta.sessionId === request.sessionId &&
    meta.recoveryKey === request.recoveryKey &&
    readTrimmed(meta.baseRepo) === request.baseRepo.trim() &&
    readTrimmed(meta.sourceBranch) === request.sourceBranch.trim()
  const path = readTrimmed(meta.path)
  return isAsked && path && names.every((name) => readTrimmed(meta[name])) ? { path } : null
}

/**
 * The set keeps the first of equal names and leaves the order as it was.
 */
export const readBranches = (value: unknown): string[] => [
  ...new Set(readFitting(asRecord(value)?.branches, readTrimmed)),
]

/** The computer's remembered branch for one of its repositories. */
export function isValidWorktreeBranchPreferenceSnapshot(value: unknown, baseRepo: string): value is WorktreeBranchPref {
  // This is only a check: the value passes through unchanged, so its strings may still have blanks
  // around them.
  const snapshot = asRecord(value)
  return (
    readTrimmed(snapshot?.baseRepo) === baseRepo.trim() &&
    readTrimmed(snapshot?.sourceBranch) !== null &&
    readInteger(snapshot?.revision, 0) !== null
  )
}
