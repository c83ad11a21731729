import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import { asRecord, readOneOf, readText, type UnknownRecord } from '@/lib/read-record'
import { intervalMinutesText } from './schedule-interval'

export const MOBILE_SCHEDULE_EFFORT_VALUES = ['minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra'] as const
/** Stands for the task while the user means to bind one and has not picked it yet. */
export const MOBILE_SCHEDULE_PENDING_SESSION_ID = '__pending__'
const DEFAULT_CRON = '0 9 * * *'
const DEFAULT_TIMEZONE = 'Asia/Shanghai'
const DEFAULT_AGENT: AgentKind = 'claude-code'

export type ScheduleRunMode = 'recurring' | 'manual'
export type ScheduleWorkspaceKind = 'project' | 'dialogue'
/** Each run in a task of its own, all runs in one, or in a task that the user chose. */
export type ScheduleSessionMode = 'fresh' | 'persistent' | 'bound'
export type ScheduleFastMode = boolean | 'ultrafast'

/** An automation while it is edited. Texts stand as they were typed. */
export interface MobileScheduleDraft {
  readonly name: string
  readonly prompt: string
  readonly executionMode: 'agent' | 'script'
  readonly runMode: ScheduleRunMode
  readonly cronExpr: string
  readonly timezone: string
  readonly intervalMinutes: string
  /** The user changed when it runs. */
  readonly intervalMinutesTouched?: boolean
  /** The stored interval, which may be one that the phone has no timetable for. */
  readonly sourceIntervalMs?: number
  readonly agentKind: AgentKind
  /** There once a model was chosen for an agent. */
  readonly modelAgentKind?: AgentKind
  /** The computer whose agent runs it; empty once that choice was reset. */
  readonly modelAgentDeviceId?: string
  /** Whose agent the bound task was last seen to have. */
  readonly boundAgent?: { readonly sessionId: string; readonly agentKind: AgentKind }
  readonly model: string
  readonly providerId: string
  readonly effort: string
  readonly fastMode: ScheduleFastMode
  readonly workspaceKind: ScheduleWorkspaceKind
  readonly workingDir: string
  readonly useWorktree: boolean
  readonly notifyDesktop: boolean
  readonly notifyFeishu: boolean
  readonly notifyWecomGroup?: boolean
  readonly targetSessionId: string
  readonly persistentSession: boolean
  readonly silentWhenIdle: boolean
  /** The computer's check before each run; the phone reads its time limit only. */
  readonly preRunHook?: UnknownRecord
}

/** Sessions call one of the agents by its old, short name. */
const readAgentKind = (value: unknown): AgentKind | null =>
  value === 'cc' ? 'claude-code' : readOneOf(value, AGENT_KINDS)

export function createMobileScheduleDraft(
  schedule?: UnknownRecord | null,
  options: { fallbackWorkingDir?: string } = {},
): MobileScheduleDraft {
  return schedule ? draftOf(schedule) : newDraft(options.fallbackWorkingDir?.trim() ?? '')
}

const newDraft = (workingDir: string): MobileScheduleDraft => ({
  name: '',
  prompt: '',
  executionMode: 'agent',
  runMode: 'recurring',
  cronExpr: DEFAULT_CRON,
  timezone: DEFAULT_TIMEZONE,
  intervalMinutes: '',
  agentKind: DEFAULT_AGENT,
  model: '',
  providerId: '',
  effort: '',
  fastMode: false,
  workspaceKind: workingDir ? 'project' : 'dialogue',
  workingDir,
  useWorktree: false,
  notifyDesktop: true,
  notifyFeishu: false,
  targetSessionId: '',
  persistentSession: false,
  silentWhenIdle: false,
})

function draftOf(schedule: UnknownRecord): MobileScheduleDraft {
  const text = (key: string) => readText(schedule[key]) ?? ''
  const agentKind = readAgentKind(schedule.agentKind) ?? DEFAULT_AGENT
  const modelAgentKind = readAgentKind(schedule.modelAgentKind)
  const modelAgentDeviceId = readText(schedule.modelAgentDeviceId)
  const workspaceKind =
    readOneOf(schedule.workspaceKind, ['project', 'dialogue']) ?? (text('workingDir') ? 'project' : 'dialogue')
  const notify = asRecord(schedule.notify)
  const preRunHook = asRecord(schedule.preRunHook)
  return {
    name: text('name'),
    prompt: text('prompt'),
    executionMode: readOneOf(schedule.executionMode, ['agent', 'script']) ?? 'agent',
    runMode: schedule.manual ? 'manual' : 'recurring',
    cronExpr: text('cronExpr').trim() || DEFAULT_CRON,
    timezone: text('timezone').trim() || DEFAULT_TIMEZONE,
    intervalMinutes: intervalMinutesText(schedule.intervalMs),
    ...(typeof schedule.intervalMs === 'number' && { sourceIntervalMs: schedule.intervalMs }),
    agentKind: modelAgentKind ?? agentKind,
    ...(modelAgentKind && { modelAgentKind }),
    ...(modelAgentDeviceId !== null && { modelAgentDeviceId }),
    ...(text('targetSessionId') && { boundAgent: { sessionId: text('targetSessionId'), agentKind } }),
    model: text('model'),
    providerId: text('providerId'),
    effort: text('effort'),
    fastMode: schedule.fastMode === 'ultrafast' ? 'ultrafast' : schedule.fastMode === true,
    workspaceKind,
    workingDir: text('workingDir'),
    useWorktree: workspaceKind === 'project' && !!schedule.useWorktree,
    notifyDesktop: notify?.desktop !== false,
    notifyFeishu: notify?.feishu === true,
    ...(notify?.wecomGroup === true && { notifyWecomGroup: true }),
    targetSessionId: text('targetSessionId'),
    persistentSession: !!schedule.persistentSession,
    silentWhenIdle: !!schedule.silentWhenIdle,
    ...(preRunHook && { preRunHook }),
  }
}

export const updateDraftIntervalMinutes = (draft: MobileScheduleDraft, intervalMinutes: string) =>
  withTiming(draft, { intervalMinutes })
export const updateDraftCronExpr = (draft: MobileScheduleDraft, cronExpr: string) => withTiming(draft, { cronExpr })
export const updateDraftTimezone = (draft: MobileScheduleDraft, timezone: string) => withTiming(draft, { timezone })

const withTiming = (draft: MobileScheduleDraft, change: Partial<MobileScheduleDraft>): MobileScheduleDraft => ({
  ...draft,
  ...change,
  intervalMinutesTouched: true,
})

export function updateDraftRunMode(draft: MobileScheduleDraft, runMode: ScheduleRunMode): MobileScheduleDraft {
  if (runMode === draft.runMode) return draft
  return runMode === 'manual' ? withTiming(draft, { runMode, intervalMinutes: '' }) : { ...draft, runMode }
}

export function updateDraftWorkspaceKind(
  draft: MobileScheduleDraft,
  workspaceKind: ScheduleWorkspaceKind,
): MobileScheduleDraft {
  if (workspaceKind === draft.workspaceKind) return draft
  return { ...draft, workspaceKind, useWorktree: workspaceKind === 'project' && draft.useWorktree }
}

/** Models belong to their agent: another agent starts without one. */
export function updateDraftAgentKind(draft: MobileScheduleDraft, agentKind: AgentKind): MobileScheduleDraft {
  if (agentKind === draft.agentKind) return draft
  const isExplicit = draft.modelAgentKind !== undefined || draft.targetSessionId.trim() !== ''
  return {
    ...draft,
    agentKind,
    ...(isExplicit && { modelAgentKind: agentKind }),
    ...(draft.modelAgentDeviceId !== undefined && { modelAgentDeviceId: '' }),
    model: '',
    providerId: '',
    effort: '',
    fastMode: false,
  }
}
