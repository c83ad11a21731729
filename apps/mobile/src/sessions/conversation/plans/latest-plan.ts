/*
 * Finds the plan that stands at the end of a window of messages, and tells whether that window
 * alone is enough to know it. The last plan row is compared with the last insertion found; when
 * they differ, only an explicit clear can still settle the matter. Task plans grow over many
 * calls, so their calls are replayed in order over a map of tasks. Each check builds its own map,
 * and nothing is carried from one check to the next.
 */
import type { MessageRow } from 'tamber-shared/records'
import {
  normalizeTaskStatus,
  type TaskStatus,
  taskContent,
  taskId,
  taskListResultClearsPlan,
  taskListResultIsAuthoritative,
  taskRecordsFromResult,
} from '../agents/task-records'
import type { PlanTodo } from '../items/render-items'
import { toolInputOf, toolNameOf } from '../messages/row-readers'
import { hasSubagentParent, isPlanUserBoundary } from './plan-boundaries'
import { findMessageTodoInsertions, isAllDone, type TodoInsertion, type TodoInsertionOptions } from './plan-insertions'
import { buildToolResultLookup, planSourceOf, resultOf } from './plan-rows'
import { isExplicitPlanClear } from './plan-steps'
import {
  applyTaskPlanTool,
  currentTaskTodos,
  type TaskState,
  taskInputOf,
  taskToolStatus,
  taskToolTargetsExistingTask,
} from './task-plan'

/** The plan at the end of a window of messages, if the window tells for sure. */
export interface LatestTodoState {
  /**
   * Null when the latest plan row has no insertion or is not resolved; an older insertion is not
   * offered in its place.
   */
  insertion: TodoInsertion | null
  hasPlanEvent: boolean
  /** False: only older messages could tell what the plan is. */
  isResolved: boolean
  latestPlanIndex: number
  latestInsertionIndex: number
}

export const isExplicitPlanClearEvent = (row: MessageRow): boolean =>
  isExplicitPlanClear(toolNameOf(row), toolInputOf(row))

export function getLatestMessageTodoState(
  rows: readonly MessageRow[],
  options: TodoInsertionOptions & { taskHistoryMayBeIncomplete?: boolean } = {},
): LatestTodoState {
  const latestPlanIndex = rows.findLastIndex((row) => planSourceOf(toolNameOf(row)) !== null && !hasSubagentParent(row))
  const insertions = findMessageTodoInsertions(rows, options)
  // The leading -1 keeps an empty map from giving `-Infinity`.
  const latestInsertionIndex = Math.max(-1, ...insertions.keys())
  const latest = rows[latestPlanIndex]
  const isTaskResolved =
    !latest ||
    planSourceOf(toolNameOf(latest)) !== 'task' ||
    isTaskPlanWindowResolved(rows, latestPlanIndex, options.taskHistoryMayBeIncomplete === true)
  // If the last plan row is 7 and the last insertion 4, row 7 left no plan to show and the
  // insertion at 4 is out of date. With no plan at all both are -1 and count as equal, but the
  // lookup finds nothing and gives null.
  const isCurrent = latestInsertionIndex === latestPlanIndex && isTaskResolved
  const isCleared = !!latest && (isExplicitPlanClearEvent(latest) || latestTaskEventClearsPlan(rows, latestPlanIndex))
  return {
    insertion: isCurrent ? (insertions.get(latestInsertionIndex) ?? null) : null,
    hasPlanEvent: latestPlanIndex >= 0,
    isResolved: !latest || isCurrent || (isTaskResolved && isCleared),
    latestPlanIndex,
    latestInsertionIndex,
  }
}

const isTaskCall = (row: MessageRow) => planSourceOf(toolNameOf(row)) === 'task'

/** Whether the call took the last task out of a plan that was shown. */
export function latestTaskEventClearsPlan(rows: readonly MessageRow[], at: number): boolean {
  const results = buildToolResultLookup(rows)
  const row = rows[at]
  if (!row) return false
  const toolName = toolNameOf(row)
  const result = resultOf(row, results)
  if (toolName === 'TaskList') return taskListResultClearsPlan(result)
  if ((toolName !== 'TaskUpdate' && toolName !== 'TaskGet') || taskToolStatus(row, result) !== 'deleted') return false

  const state: TaskState = new Map()
  let last: PlanTodo[] | null = null
  // Only the calls before the row are replayed, so the state is what the plan held just before it.
  // A call that yields no steps keeps the former `last`.
  for (const call of rows.slice(0, at).filter(isTaskCall)) {
    last = replay(state, call, resultOf(call, results), last) ?? last
  }
  if (!last) return false
  beginAnewWhenDone(state, row, result, last)
  // This must be read before the call is applied, because applying it can empty the state.
  // Deleting the only task goes from 1 to 0 and clears the plan; with two tasks one is left, and
  // the answer is false.
  const hadTasks = state.size > 0
  return applyTaskPlanTool(state, row, result) === null && hadTasks && state.size === 0
}

function beginAnewWhenDone(state: TaskState, call: MessageRow, result: string | undefined, last: PlanTodo[] | null) {
  // Tasks are dropped when no steps have been shown yet, or when all are done and the call names
  // none of them. A call on a held task continues even a finished plan.
  if (!last || (isAllDone(last) && !taskToolTargetsExistingTask(call, result, state))) state.clear()
}
function replay(state: TaskState, call: MessageRow, result: string | undefined, last: PlanTodo[] | null) {
  beginAnewWhenDone(state, call, result, last)
  return applyTaskPlanTool(state, call, result)
}

/** Whether every task of the plan at the given row is known from the rows up to it. */
export function isTaskPlanWindowResolved(
  rows: readonly MessageRow[],
  at: number,
  historyMayBeIncomplete: boolean,
): boolean {
  const results = buildToolResultLookup(rows)
  const state: TaskState = new Map()
  /** Tasks that calls name, but whose text has not been seen. */
  const unresolved = new Map<string, TaskStatus>()
  let last: PlanTodo[] | null = null
  let hasSeenCall = false
  // `boundary` is the latest user boundary passed, `windowBoundary` the one in force when the
  // current plan began. A greater `boundary` means that the user has spoken since.
  let boundary = -1
  let windowBoundary = -1
  let isResolved = !historyMayBeIncomplete

  for (const [position, row] of rows.slice(0, at + 1).entries()) {
    if (isPlanUserBoundary(row)) {
      boundary = position
      continue
    }
    if (!isTaskCall(row)) continue
    const toolName = toolNameOf(row)
    const result = resultOf(row, results)
    const records = taskRecordsFromResult(result)
    const target = taskId(taskInputOf(row)) ?? taskId(records[0])
    // Judged before this call is applied, since the question is whether the plan so far was
    // finished. Tasks with unseen text count too, by their status.
    const isDone =
      (last !== null || unresolved.size > 0) &&
      isAllDone(last ?? []) &&
      [...unresolved.values()].every((status) => status === 'completed' || status === 'deleted')
    const actsOnHeldTask = taskToolTargetsExistingTask(row, result, state)
    const endsDone = isDone && !actsOnHeldTask && !unresolved.has(target ?? '')
    // With `boundary` 5 and `windowBoundary` 2, a call on a task that is not held begins a new
    // plan, while one on a held task carries the old plan across the user's message.
    const opensTurn = !hasSeenCall || (boundary > windowBoundary && !actsOnHeldTask)
    if (opensTurn || endsDone) {
      state.clear()
      unresolved.clear()
      // If older rows may be missing, a fresh start is trusted only after a finished plan seen in
      // this window, or when a `TaskCreate` opens the plan after a user boundary. Otherwise tasks
      // from before the window might still belong to it.
      isResolved =
        !historyMayBeIncomplete ||
        (hasSeenCall && endsDone) ||
        (toolName === 'TaskCreate' && boundary >= 0 && opensTurn)
      windowBoundary = boundary
    }
    hasSeenCall = true
    if (toolName === 'TaskList') {
      // An authoritative list settles the history in the middle of a plan, without a new start.
      if (taskListResultIsAuthoritative(result)) isResolved = true
      if (records.length > 0 || taskListResultClearsPlan(result)) unresolved.clear()
      for (const record of records) {
        const id = taskId(record)
        const status = normalizeTaskStatus(record.status) ?? 'pending'
        // A listed task without text is noted as missing unless the state already holds it;
        // deleted ones need no text.
        if (id && status !== 'deleted' && !taskContent(record) && !state.has(id)) unresolved.set(id, status)
      }
    } else if (toolName !== 'TaskCreate' && target && !state.has(target)) {
      unresolved.set(target, taskToolStatus(row, result) ?? 'pending')
    }
    const steps = applyTaskPlanTool(state, row, result)
    // This has to follow the applied call, so that a task which the call itself brought into the
    // state is no longer counted as missing.
    for (const id of state.keys()) unresolved.delete(id)
    // An empty list means a plan known to hold nothing, null one whose tasks are partly unknown.
    // `isDone` and the next round depend on that difference.
    last = steps ?? currentTaskTodos(state) ?? (unresolved.size === 0 ? [] : null)
  }
  return isResolved && unresolved.size === 0
}
