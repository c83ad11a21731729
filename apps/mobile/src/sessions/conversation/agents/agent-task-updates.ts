/*
 * Keeps what is known of agent tasks up to date as events about them arrive. A raw event is first
 * reduced to the members that can be read, then joined with each record that shares an id with it,
 * and the outcome is stored under all these ids in a new map. An event may name its task by the
 * task's id, by the call that started it or by both, so much of the work lies in finding the
 * records that belong together.
 */
import { asRecord, readFitting, readFlag, readName, readNumber, readOneOf, readText } from '@/lib/read-record'

export type AgentTaskProvider = 'claude-code' | 'codex' | 'pi'
export type AgentTaskStatus = 'running' | 'completed' | 'failed' | 'stopped'

export interface WorkflowProgressEntry {
  type: 'workflow_phase' | 'workflow_agent'
  index: number
  [member: string]: string | number | boolean
}
/** What an agent that another agent started has last told of itself. */
export interface AgentTaskUpdate {
  provider: AgentTaskProvider
  /** The host's id of the task, or that of the call which started it. */
  taskId: string
  parentToolUseId?: string
  status: AgentTaskStatus
  title?: string
  description?: string
  summary?: string
  outputFile?: string
  lastToolName?: string
  taskType?: string
  workflowName?: string
  reasoningEffort?: string
  /** Null: the task has no model of its own any more. */
  model?: string | null
  usage?: { totalTokens?: number; toolUses?: number; durationMs?: number; costUsd?: number }
  receiverThreadIds?: string[]
  workflowProgress?: WorkflowProgressEntry[]
  createdAt?: string
  updatedAt?: string
}
/** By every id that a task is known under. */
export type AgentTaskUpdates = ReadonlyMap<string, AgentTaskUpdate>

const TEXTS = [
  'title',
  'description',
  'summary',
  'outputFile',
  'lastToolName',
  'taskType',
  'workflowName',
  'reasoningEffort',
  'createdAt',
  'updatedAt',
] as const
const FIGURES = ['totalTokens', 'toolUses', 'durationMs', 'costUsd'] as const
const MAX_PROGRESS_ENTRIES = 2_000
/**
 * The greatest length kept of each text, with the ellipsis counted in.
 */
const PROGRESS_TEXTS: Record<string, number> = {
  title: 200,
  label: 200,
  phaseTitle: 200,
  agentId: 200,
  model: 200,
  state: 200,
  lastToolName: 200,
  agentType: 200,
  lastToolSummary: 160,
  resultPreview: 300,
  promptPreview: 300,
  error: 300,
}
const PROGRESS_NUMBERS = ['phaseIndex', 'queuedAt', 'startedAt', 'lastProgressAt', 'attempt']

export function normalizeAgentTaskUpdate(raw: unknown, agentKind?: unknown): AgentTaskUpdate | null {
  const record = asRecord(raw)
  const parentToolUseId = readName(record?.parentToolUseId)
  // The id of the call stands in for a missing task id; isSameAgentTaskAlias relies on this when
  // it compares the two crosswise.
  const taskId = readName(record?.taskId) ?? parentToolUseId
  if (!record || !taskId) return null
  // A missing or unknown status becomes "running", even for a task that had ended. The agentKind
  // is asked only when the event itself names no known provider.
  const update: AgentTaskUpdate = {
    provider:
      readOneOf(record.provider, ['claude-code', 'codex', 'pi']) ??
      readOneOf(agentKind, ['codex', 'pi']) ??
      'claude-code',
    taskId,
    status: readOneOf(record.status, ['completed', 'failed', 'stopped']) ?? 'running',
  }
  // From here on a member is set only when it has a value: one set to undefined would wipe out the
  // known value when mergeAgentTaskUpdate spreads it.
  if (parentToolUseId) update.parentToolUseId = parentToolUseId
  for (const name of TEXTS) {
    const text = readName(record[name])
    if (text) update[name] = text
  }
  // Null is kept and clears the known model, a name replaces it, and anything else leaves it
  // alone.
  const model = record.model === null ? null : (readName(record.model) ?? undefined)
  if (model !== undefined) update.model = model
  const usage: AgentTaskUpdate['usage'] = {}
  for (const name of FIGURES) {
    const figure = asRecord(record.usage)?.[name]
    if (typeof figure === 'number') usage[name] = figure
  }
  // Merging replaces usage as a whole, so an empty object would erase the figures known so far.
  if (Object.keys(usage).length > 0) update.usage = usage
  // An empty list is kept, so an event can clear the threads.
  if (Array.isArray(record.receiverThreadIds))
    update.receiverThreadIds = readFitting(record.receiverThreadIds, readText)
  const workflowProgress = normalizeWorkflowProgressEntries(record.workflowProgress)
  if (workflowProgress) update.workflowProgress = workflowProgress
  return update
}

export function normalizeWorkflowProgressEntries(raw: unknown): WorkflowProgressEntry[] | undefined {
  const entries = readFitting(raw, readProgressEntry, MAX_PROGRESS_ENTRIES)
  // Undefined and not an empty list, so that an event without entries keeps the progress already
  // known.
  return entries.length > 0 ? entries : undefined
}

function readProgressEntry(value: unknown): WorkflowProgressEntry | null {
  const record = asRecord(value)
  const type = readOneOf(record?.type, ['workflow_phase', 'workflow_agent'])
  const index = readNumber(record?.index)
  // Compared with null because 0 is a valid index.
  if (!record || !type || index === null) return null
  const entry: WorkflowProgressEntry = { type, index }
  for (const [name, limit] of Object.entries(PROGRESS_TEXTS)) {
    const text = readName(record[name])
    // One character is given up for the ellipsis: of 250 with a limit of 200, 199 and the ellipsis
    // remain.
    if (text) entry[name] = text.length > limit ? `${text.slice(0, limit - 1)}…` : text
  }
  for (const name of PROGRESS_NUMBERS) {
    const figure = readNumber(record[name])
    if (figure !== null) entry[name] = figure
  }
  const cached = readFlag(record.cached)
  if (cached !== null) entry.cached = cached
  return entry
}

/** What the newer one leaves out stays known; a task was created when it was first heard of. */
export function mergeAgentTaskUpdate(previous: AgentTaskUpdate | undefined, next: AgentTaskUpdate): AgentTaskUpdate {
  if (!previous) return next
  // The newer members lie on top, save createdAt, where the older one wins if it is there.
  return { ...previous, ...next, ...(previous.createdAt && { createdAt: previous.createdAt }) }
}

export function isSameAgentTaskAlias(a: AgentTaskUpdate, b: AgentTaskUpdate): boolean {
  if (a.taskId === b.taskId || a.parentToolUseId === b.taskId || b.parentToolUseId === a.taskId) return true
  // Two tasks that both lack a parent id must not match through undefined.
  return a.parentToolUseId !== undefined && a.parentToolUseId === b.parentToolUseId
}

/** Null when the event is no update. All ids of a task lead to one record afterwards. */
export function applyAgentTaskUpdateEvent(
  known: AgentTaskUpdates | undefined,
  raw: unknown,
  agentKind: unknown,
  now: string,
): AgentTaskUpdates | null {
  const update = normalizeAgentTaskUpdate(raw, agentKind)
  if (!update) return null
  // The copy leaves the caller's map as it was.
  const next = new Map(known)
  const namesOf = ({ taskId, parentToolUseId }: AgentTaskUpdate) => [
    taskId,
    ...(parentToolUseId ? [parentToolUseId] : []),
  ]
  const names = new Set(namesOf(update))
  // A record that was renamed since is still found under its older names.
  const sameRecords = new Set(namesOf(update).map((name) => next.get(name)))
  // Gathers every id that leads to the task: the keys of matching records and the ids inside them.
  // An event that carries two ids can thereby join two records that were separate until now.
  for (const [name, other] of next) {
    if (isSameAgentTaskAlias(update, other) || sameRecords.has(other))
      for (const alias of [name, ...namesOf(other)]) names.add(alias)
  }
  // A record appears here once for each of its names; merging it again changes nothing.
  const stored = [...names].flatMap((name) => next.get(name) ?? [])
  const stamped = {
    ...update,
    createdAt: update.createdAt ?? stored[0]?.createdAt ?? now,
    updatedAt: update.updatedAt ?? now,
  }
  // Each stored record is laid beneath what has been gathered, so the event's own members win over
  // all of them.
  const folded = stored.reduce((result, previous) => mergeAgentTaskUpdate(previous, result), stamped)
  // All names get the same object, which is what the identity check above depends on with the next
  // event.
  for (const name of names) next.set(name, folded)
  return next
}
