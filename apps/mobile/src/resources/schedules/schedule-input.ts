/*
 * Turns a validated draft into the input a computer accepts, then adapts that input to what the
 * particular computer supports. The build starts from members common to all automations and
 * spreads further ones over them, depending on whether it runs a script, drives a bound task or
 * has tasks of its own. Order counts there, since a later spread replaces an earlier member, and a
 * member left out means something different from one sent as null. The adaptation comes second and
 * either rewrites members or throws when the wish cannot be expressed.
 */
import type { AgentKind } from 'tamber-shared/agent-kind'
import { asRecord, readText, type UnknownRecord } from '@/lib/read-record'
import { boundSessionId } from './schedule-binding'
import {
  MOBILE_SCHEDULE_EFFORT_VALUES,
  type MobileScheduleDraft,
  type ScheduleFastMode,
  type ScheduleWorkspaceKind,
} from './schedule-draft'
import { usableInterval } from './schedule-interval'

/** An automation as a computer takes it. */
export interface MobileScheduleInput {
  readonly name: string
  readonly prompt: string
  readonly kind: 'cron'
  readonly cronExpr: string
  readonly timezone: string
  readonly recurring: boolean
  readonly manual: boolean
  /** Null clears a stored interval. */
  readonly intervalMs?: number | null
  readonly agentKind: AgentKind
  readonly workspaceKind: ScheduleWorkspaceKind
  readonly workingDir?: string
  readonly useWorktree: boolean
  readonly persistentSession: boolean
  readonly targetSessionId?: string
  readonly silentWhenIdle: boolean
  readonly preRunHook?: UnknownRecord
  readonly notify: { readonly desktop: boolean; readonly feishu: boolean; readonly wecomGroup: boolean }
  readonly modelAgentDeviceId?: string
  readonly modelAgentKind?: AgentKind
  readonly model?: string
  readonly providerId?: string
  readonly effort?: string
  readonly fastMode?: ScheduleFastMode
}

/** Takes a draft that passed validation. */
export function buildMobileScheduleInput(draft: MobileScheduleDraft): MobileScheduleInput {
  const recurring = draft.runMode === 'recurring'
  const interval = recurring ? usableInterval(draft.intervalMinutes) : null
  const targetSessionId = boundSessionId(draft)
  // The bound agent's kind is used only if its session is the target, so an agent remembered from
  // another task cannot slip in.
  const isAgentOfTask = draft.executionMode === 'agent' && targetSessionId !== ''
  // Conditional spreads leave a member out altogether instead of sending it as undefined.
  const common: MobileScheduleInput = {
    name: draft.name.trim(),
    prompt: draft.prompt,
    kind: 'cron',
    cronExpr: interval?.cronExpr ?? draft.cronExpr.trim(),
    timezone: draft.timezone.trim(),
    recurring,
    manual: !recurring,
    intervalMs: recurring ? (interval?.intervalMs ?? untouchedInterval(draft)) : null,
    agentKind:
      isAgentOfTask && draft.boundAgent?.sessionId === targetSessionId ? draft.boundAgent.agentKind : draft.agentKind,
    workspaceKind: draft.workspaceKind,
    useWorktree: draft.workspaceKind === 'project' && draft.useWorktree,
    persistentSession: draft.persistentSession,
    ...(targetSessionId && { targetSessionId }),
    silentWhenIdle: draft.silentWhenIdle,
    ...(draft.preRunHook && { preRunHook: draft.preRunHook }),
    notify: {
      desktop: draft.notifyDesktop,
      feishu: draft.notifyFeishu,
      wecomGroup: draft.notifyWecomGroup === true,
    },
  }
  // Returns before any choice for a task is looked at; the script members come last and so
  // override the workspace and session flags from `common`.
  if (draft.executionMode === 'script') return { ...common, ...scriptMembers(draft) }
  const chosen = chosenModel(draft)
  // The bound members follow `chosen`, so their model and effort replace the ones it set.
  if (targetSessionId) return { ...common, ...chosen, ...boundMembers(draft) }
  return { ...common, ...chosen, ...ownTaskMembers(draft) }
}

/** An interval that the phone has no timetable for goes back as it came, until the user changes when it runs. */
const untouchedInterval = ({ intervalMinutesTouched, sourceIntervalMs }: MobileScheduleDraft): number | null =>
  intervalMinutesTouched ? null : (sourceIntervalMs ?? null)

const modelMembers = (draft: MobileScheduleDraft) => ({
  model: draft.model.trim(),
  providerId: draft.providerId.trim(),
  effort: draft.effort.trim(),
  fastMode: draft.fastMode,
})

/**
 * Model members go along only if a device was chosen for the agent; a script without one names no
 * model at all.
 */
const scriptMembers = (draft: MobileScheduleDraft): Partial<MobileScheduleInput> => ({
  ...(draft.modelAgentDeviceId !== undefined && {
    modelAgentDeviceId: draft.modelAgentDeviceId,
    ...(draft.modelAgentKind && { modelAgentKind: draft.modelAgentKind }),
    ...modelMembers(draft),
  }),
  workspaceKind: 'project',
  workingDir: draft.workingDir.trim(),
  useWorktree: false,
  persistentSession: false,
  silentWhenIdle: false,
})

/**
 * Without a model no agent kind or model members are sent. `draft.modelAgentKind` only shows that
 * a choice was made here; the kind that is sent comes from `draft.agentKind`.
 */
function chosenModel(draft: MobileScheduleDraft): Partial<MobileScheduleInput> {
  const hasModel = draft.model.trim() !== ''
  return {
    ...(draft.modelAgentDeviceId !== undefined && { modelAgentDeviceId: hasModel ? draft.modelAgentDeviceId : '' }),
    ...(draft.modelAgentKind && hasModel && { modelAgentKind: draft.agentKind, ...modelMembers(draft) }),
  }
}

/**
 * An effort outside the supported values yields undefined, and the callers decide whether that
 * means leaving it out or clearing it.
 */
function knownEffort({ effort }: MobileScheduleDraft): string | undefined {
  return MOBILE_SCHEDULE_EFFORT_VALUES.find((value) => value === effort.trim())
}

/** The bound task has a model of its own: only a choice made here may replace it, an emptied one included. */
function boundMembers(draft: MobileScheduleDraft): Partial<MobileScheduleInput> {
  // Without a choice and with no model text, `model` is left out and the task keeps its own. With
  // a choice, both members are sent even if nothing remains in them.
  const isChosen = draft.modelAgentKind !== undefined
  const model = draft.model.trim()
  const effort = knownEffort(draft)
  return {
    useWorktree: false,
    ...((isChosen || model) && { model }),
    ...((isChosen || effort) && { effort: effort ?? '' }),
  }
}

/**
 * Adds only members that have a value, so a blank field is not sent as a setting from here. A
 * working directory belongs to project workspaces alone.
 */
function ownTaskMembers(draft: MobileScheduleDraft): Partial<MobileScheduleInput> {
  const { model, providerId } = modelMembers(draft)
  const effort = knownEffort(draft)
  return {
    ...(providerId && { providerId }),
    ...(draft.workspaceKind === 'project' && { workingDir: draft.workingDir.trim() }),
    ...(model && { model }),
    ...(effort && { effort }),
    ...(['codex', 'pi'].includes(draft.agentKind) && { fastMode: draft.fastMode }),
  }
}

/** What the computer that gets the automation understands. */
export interface ScheduleWireSupport {
  readonly supportsAgentDeviceSelection: boolean
  readonly supportsPreRunHook: boolean
  readonly supportsModelSelection: boolean
  readonly supportsIntervalNullClear: boolean
}
/**
 * Separate classes let a caller tell by `instanceof` which feature the computer lacks.
 */
export class ScheduleModelSelectionUnsupportedError extends Error {}
export class SchedulePreRunHookUnsupportedError extends Error {}

/** Says it the way an older computer understands, or fails where that would mean something else. */
export function applyScheduleWireCompat(input: MobileScheduleInput, support: ScheduleWireSupport): MobileScheduleInput {
  // Tests for undefined rather than truthiness: any device value that is present needs the
  // support, while an absent one passes on every computer.
  if (input.modelAgentDeviceId !== undefined && !support.supportsAgentDeviceSelection) {
    throw new ScheduleModelSelectionUnsupportedError('Scheduled Agent location selection requires a newer desktop')
  }
  if (input.preRunHook && !support.supportsPreRunHook) {
    throw new SchedulePreRunHookUnsupportedError('Scheduled pre-run checks require a newer desktop')
  }
  let adapted = input
  if (input.modelAgentKind && !support.supportsModelSelection) {
    // The rewrite below puts the chosen kind in `agentKind`, which for a bound task can carry the
    // kind of that task's own agent, so it is refused instead.
    if (input.targetSessionId) {
      throw new ScheduleModelSelectionUnsupportedError('Scheduled model selection requires a newer desktop')
    }
    // The chosen kind replaces the general one: agentKind A with modelAgentKind B goes out as
    // agentKind B, and the model members stay.
    const { modelAgentKind: agentKind, ...rest } = input
    adapted = { ...rest, agentKind }
  }
  // Works on `adapted`, so it adds to the rewrite above. Only null is removed; a number goes out
  // unchanged.
  if (adapted.intervalMs === null && !support.supportsIntervalNullClear) {
    const { intervalMs: _, ...rest } = adapted
    adapted = rest
  }
  return adapted
}

/** A computer confirms a new automation by its record; any other answer leaves open whether there is one. */
export const isScheduleCreated = (answer: unknown): boolean => readText(asRecord(answer)?.id) !== null
