/*
 * Pure rules turn a plan and its steps into the small answers that screens show: a step's state,
 * whether a turn can be passed over, how a waiting plan goes on, and what a composer or a list
 * line says. The current step is found by its `position`, not by its index in `steps`. A null
 * result means there is nothing to show or offer. Two further helpers join and shorten file paths
 * by text alone, without touching a disk.
 */
import type { BotGroupMember, BotGroupPlan, BotGroupPlanStep } from 'tamber-shared/bot-groups/chat-data'

/**
 * 'stopped' and 'queued' are worked out from the plan's status and the step's `executionStatus`;
 * the rest is the stored status as it stands.
 */
export type BotGroupPlanStepState = BotGroupPlanStep['status'] | 'stopped' | 'queued'

const currentStepOf = ({ currentStep, steps }: BotGroupPlan) =>
  currentStep === null ? undefined : steps.find(({ position }) => position === currentStep)

export function botGroupPlanStepState(
  { kind, status }: Pick<BotGroupPlan, 'kind' | 'status'>,
  step: BotGroupPlanStep,
): BotGroupPlanStepState {
  if (kind !== 'talk') return step.status
  // Stopping wins over queueing: a turn still marked running with a queued execution reads
  // 'stopped' once its talk has stopped.
  if (step.status === 'running' && status === 'stopped') return 'stopped'
  if (step.status === 'running' && step.executionStatus === 'queued') return 'queued'
  // A turn that ended without a message counts as skipped. The test is for null exactly, so an
  // undefined `resultMessageId` leaves it 'done'.
  return step.status === 'done' && step.resultMessageId === null ? 'skipped' : step.status
}

/** A turn of a talk can be passed over as long as its bot has not begun. */
export function canSkipBotGroupPlanStep(plan: BotGroupPlan, step: BotGroupPlanStep): boolean {
  const { kind, canManage, currentStep, status, supportsPendingSkip } = plan
  // `canManage` must be true itself; an undefined value refuses the skip.
  if (kind !== 'talk' || canManage !== true || currentStep === null) return false
  const isOpen = status === 'running' || status === 'waiting'
  // Turns still ahead can be skipped while the talk runs or waits. With `currentStep` 1, a pending
  // turn at position 3 qualifies, one at position 0 does not.
  if (supportsPendingSkip && isOpen && step.position > currentStep && step.status === 'pending') return true
  // The current turn is open to skipping until its queued execution starts, and it needs an
  // `executionId`.
  const waitsForItsBot = step.status === 'running' && step.executionStatus === 'queued' && Boolean(step.executionId)
  return status === 'running' && step.position === currentStep && waitsForItsBot
}

export type BotGroupPlanFollowUp =
  { kind: 'retry'; failed: BotGroupPlanStep } | { kind: 'continue'; next: BotGroupPlanStep }

/** What a plan that waits can go on with. */
export function botGroupPlanFollowUp(plan: BotGroupPlan | null | undefined): BotGroupPlanFollowUp | null {
  const current = plan?.status === 'waiting' ? currentStepOf(plan) : undefined
  if (!plan || !current) return null
  if (current.status === 'failed') return { kind: 'retry', failed: current }
  // A talk goes on after a skipped turn as it does after a finished one; in other plans a skipped
  // current step offers no follow-up.
  if (current.status !== 'done' && !(plan.kind === 'talk' && current.status === 'skipped')) return null
  // The search starts behind the current step, so a pending step earlier in the array is not
  // picked up.
  const next = plan.steps.slice(plan.steps.indexOf(current) + 1).find(({ status }) => status === 'pending')
  return next ? { kind: 'continue', next } : null
}

export type BotGroupComposerPlanState =
  | { kind: 'proposed' }
  | { kind: 'running'; botName: string; talk?: true }
  | { kind: 'waiting'; botName: string; stepDone: boolean }

/** What whoever writes now should know of the plan. */
export function botGroupComposerPlanState(
  plan: BotGroupPlan | null | undefined,
  replyMode: string = 'all',
): BotGroupComposerPlanState | null {
  if (!plan) return null
  const current = currentStepOf(plan)
  const botName = replyMode === 'mentioned' ? '' : (current?.botName.trim() ?? '')
  // This comes before the talk branch, so a proposed talk is announced as proposed too.
  if (plan.status === 'proposed') return { kind: 'proposed' }
  if (plan.kind === 'talk') {
    // A talk that waits yields null. An undefined `canAdd` does not hide a running one; false
    // does.
    const isHidden = plan.status !== 'running' || plan.canAdd === false || replyMode === 'mentioned'
    return isHidden ? null : { kind: 'running', botName, talk: true }
  }
  if (plan.status === 'running') return { kind: 'running', botName }
  return plan.status === 'waiting' ? { kind: 'waiting', botName, stepDone: current?.status === 'done' } : null
}

const DRIVE = /^[A-Za-z]:/

/** Where a file lies that a plan names inside its folder; null for a name that leads out of it. */
export function botGroupPlanFilePath(workDir: string | null | undefined, relativePath: string): string | null {
  // Refuses a leading slash, a backslash anywhere and a drive prefix such as `C:`.
  if (!workDir || !relativePath || /^\/|\\/.test(relativePath) || DRIVE.test(relativePath)) return null
  const segments = relativePath.split('/')
  // Empty segments are refused as well, so `a//b` and `a/` give null just like `../b`.
  if (segments.some((segment) => segment === '' || segment === '.' || segment === '..')) return null
  // The folder's own style picks the separator: `C:\work` with `out/a.txt` gives
  // `C:\work\out\a.txt`, and `/srv/work/` gives `/srv/work/out/a.txt`.
  const separator = /^(?:[A-Za-z]:[\\/]|\\\\)/.test(workDir) ? '\\' : '/'
  return [workDir.replace(/[\\/]+$/, ''), ...segments].join(separator)
}
/**
 * Empty segments are passed over, so `out/docs/` gives `docs`; a path of nothing but slashes comes
 * back unchanged.
 */
export const botGroupPathBasename = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path

export interface BotGroupPlanSummary {
  planningBotId?: string | null
  members: readonly Pick<BotGroupMember, 'botId' | 'name'>[]
  organizerBotId?: string | null
  openPlan?: {
    status: BotGroupPlan['status']
    currentStep: number | null
    currentStepStatus?: BotGroupPlanStep['status'] | null
    currentBotName?: string | null
    stepCount: number
  } | null
}
export type BotGroupSidebarPlanPreview =
  | { kind: 'planning' | 'step-done' | 'step-failed'; botName: string }
  | { kind: 'running'; botName: string; step: number | null; total: number }
  | { kind: 'proposed'; organizerName: string }
  | { kind: 'waiting' }

/** What a group's line in a list says of its plan. */
export function botGroupSidebarPlanPreview(summary: BotGroupPlanSummary): BotGroupSidebarPlanPreview | null {
  const { planningBotId, openPlan, organizerBotId, members } = summary
  const nameOf = (id: string | null | undefined) => members.find(({ botId }) => botId === id)?.name.trim() ?? ''
  // Planning takes precedence over an open plan, whatever that plan's status is.
  if (planningBotId) return { kind: 'planning', botName: nameOf(planningBotId) }
  if (!openPlan) return null
  const { status, currentStep, currentStepStatus: step, stepCount: total } = openPlan
  const botName = openPlan.currentBotName?.trim() ?? ''
  // Positions count from zero: `currentStep` 1 with `stepCount` 4 becomes step 2 of 4.
  if (status === 'running' && step === 'running')
    return { kind: 'running', botName, step: currentStep === null ? null : currentStep + 1, total }
  if (status === 'proposed') return { kind: 'proposed', organizerName: nameOf(organizerBotId) }
  if (status !== 'waiting' && status !== 'running') return null
  // Without a bot name neither step message can be told; a waiting plan then falls back to
  // 'waiting' and a running one to null.
  if (botName && step === 'done') return { kind: 'step-done', botName }
  if (botName && step === 'failed') return { kind: 'step-failed', botName }
  return status === 'waiting' ? { kind: 'waiting' } : null
}

const SHOWN_STEPS = 4

/** The steps that a long list shows: the last finished one and what comes next. */
export function botGroupQueueWindow({ steps }: Pick<BotGroupPlan, 'steps'>): { start: number; end: number } {
  const count = steps.length
  if (count <= SHOWN_STEPS) return { start: 0, end: count }
  const open = steps.findIndex(({ status }) => status !== 'done' && status !== 'skipped')
  // The window opens one step before the first open one and is pushed back at the end to stay
  // full. Of 10 steps with index 5 open it is 4 to 8; with all finished it is 6 to 10. `end` is
  // exclusive.
  const start = Math.min(Math.max((open < 0 ? count - 1 : open) - 1, 0), count - SHOWN_STEPS)
  return { start, end: start + SHOWN_STEPS }
}
