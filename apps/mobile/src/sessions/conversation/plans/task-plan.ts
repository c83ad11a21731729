/*
 * Replays the calls that create, change, read and list tasks into a map that the caller owns, and
 * gives back the whole list after a call. The map is changed in place, so each call must be
 * applied once and in the order of the transcript. What a call did is pieced together from its
 * input, the records in its result and what the map already holds. Deciding whether a call
 * concerns a held task only reads the map, so that can be asked first.
 */
import type { MessageRow } from 'tamber-shared/records'
import { TASK_PLAN_TOOL_NAMES } from 'tamber-shared/tool-calls/agent-tool-names'
import { asRecord, type UnknownRecord } from '@/lib/read-record'
import {
  normalizeTaskStatus,
  type TaskRecord,
  type TaskStatus,
  taskContent,
  taskId,
  taskListResultClearsPlan,
  taskRecordsFromResult,
} from '../agents/task-records'
import type { PlanTodo } from '../items/render-items'
import { toolInputOf, toolNameOf, toolUseIdOf } from '../messages/row-readers'

/** Tasks by their ids, in the order of their creation or of the last list. */
export type TaskState = Map<string, { content: string; status: PlanTodo['status'] }>

export const taskInputOf = (row: MessageRow): UnknownRecord => asRecord(toolInputOf(row)) ?? {}

/**
 * Each task is copied, so a list given out earlier shares no objects with the state.
 */
export const currentTaskTodos = (state: TaskState): PlanTodo[] | null =>
  state.size > 0 ? [...state.values()].map((task) => ({ ...task })) : null

/**
 * Reading a task reports its status in the result. For other calls the status asked for in the
 * input goes first.
 */
export function taskToolStatus(row: MessageRow, result: string | undefined): TaskStatus | undefined {
  const [first] = taskRecordsFromResult(result)
  if (toolNameOf(row) === 'TaskGet' && first) return normalizeTaskStatus(first.status)
  return normalizeTaskStatus(taskInputOf(row).status ?? first?.status)
}

export function taskToolTargetsExistingTask(
  row: MessageRow,
  result: string | undefined,
  state: ReadonlyMap<string, unknown>,
): boolean {
  const records = taskRecordsFromResult(result)
  switch (toolNameOf(row)) {
    case 'TaskList':
      // One held task in the list is enough for it to carry on the plan.
      return records.some((record) => state.has(taskId(record) ?? ''))
    case 'TaskUpdate':
    case 'TaskGet':
      return state.has(taskId(taskInputOf(row)) ?? taskId(records[0]) ?? '')
    default:
      return false
  }
}

/** Replays one call into the state; null when it leaves no steps to show. */
export function applyTaskPlanTool(state: TaskState, row: MessageRow, result: string | undefined): PlanTodo[] | null {
  const toolName = toolNameOf(row)
  if (!TASK_PLAN_TOOL_NAMES.has(toolName)) return null
  const records = taskRecordsFromResult(result)
  if (toolName === 'TaskList') return applyTaskList(state, records, result)
  if (toolName === 'TaskCreate') createTask(state, row, records[0])
  else if (!changeTask(state, row, records[0], taskToolStatus(row, result))) return null
  return currentTaskTodos(state)
}

function applyTaskList(state: TaskState, records: readonly TaskRecord[], result: string | undefined) {
  if (records.length === 0) {
    // A list without records empties the state only if the result says so; otherwise the tasks
    // held so far stay.
    if (!taskListResultClearsPlan(result)) return currentTaskTodos(state)
    state.clear()
    return null
  }
  // Kept because a listed record may lack its text, which is then taken from the task held under
  // the same id.
  const before = new Map(state)
  state.clear()
  for (const record of records) {
    const id = taskId(record)
    const status = normalizeTaskStatus(record.status) ?? 'pending'
    const content = taskContent(record) ?? before.get(id ?? '')?.content
    if (id && content && status !== 'deleted') state.set(id, { content, status })
  }
  return currentTaskTodos(state)
}

function createTask(state: TaskState, row: MessageRow, first: TaskRecord | undefined): void {
  const input = taskInputOf(row)
  // Without an id from result or input the call lends its own, so two creations do not overwrite
  // each other: a call `t1` gives `task-create:t1`.
  const id = taskId(first) ?? taskId(input) ?? `task-create:${toolUseIdOf(row) ?? (row.clientId || row.id)}`
  const content = taskContent(input) ?? taskContent(first)
  const status = normalizeTaskStatus(first?.status)
  if (content) state.set(id, { content, status: status && status !== 'deleted' ? status : 'pending' })
}

/** False for a task of which nothing is known but its id. */
function changeTask(
  state: TaskState,
  row: MessageRow,
  first: TaskRecord | undefined,
  status: TaskStatus | undefined,
): boolean {
  const input = taskInputOf(row)
  const id = taskId(input) ?? taskId(first)
  // Nothing can be changed without an id, but the list as it stands is still shown.
  if (!id) return true
  const held = state.get(id)
  const told = taskContent(input) ?? taskContent(first)
  if (!held && !told) return false
  const isReading = toolNameOf(row) === 'TaskGet' && first !== undefined
  if (status === 'deleted') {
    // If this was the last task, the caller gets null instead of an empty list.
    state.delete(id)
    return true
  }
  const content = (isReading ? taskContent(first) : told) ?? held?.content
  // Setting a held id keeps its place in the order. An update with only the status "completed" for
  // a held "Dig" keeps that text.
  if (content) state.set(id, { content, status: status ?? held?.status ?? 'pending' })
  return true
}
