/*
 * Walks the rows once, in order, and gathers the calls that write or change a plan into cards,
 * keyed by the index of the row where each card stands. One plan per source is open at a time, and
 * a call either carries it on or begins another, depending on seals, user boundaries and finished
 * steps. Task calls are replayed into a shared state, which is emptied when a new task plan
 * begins, so rows must come in the order of the conversation.
 */
import type { MessageRow } from 'tamber-shared/records'
import { asRecord } from '@/lib/read-record'
import type { PlanTodo } from '../items/render-items'
import { planRowSealOf, toolInputOf, toolNameOf } from '../messages/row-readers'
import { hasSubagentParent, isPlanUserBoundary } from './plan-boundaries'
import { buildToolResultLookup, type PlanSource, planSourceOf, resultOf, type ToolResults } from './plan-rows'
import { extractPlanTodos } from './plan-steps'
import { applyTaskPlanTool, type TaskState, taskToolTargetsExistingTask } from './task-plan'

/** A plan's card. It stands where the plan last changed. */
export interface TodoInsertion {
  key: string
  todos: PlanTodo[]
  /** Of the call that began the plan. */
  sourceClientId: string
  sourceClientIds: string[]
  createdAt: string
  updatedAtMs?: number
  source: PlanSource
  sealed?: true
  sealedAtMs?: number
  turnFailed?: true
}
export interface TodoInsertionOptions {
  keyPrefix?: string
  /** Results that are not among the rows. */
  results?: ToolResults
}

interface Plan {
  todos: PlanTodo[]
  clientIds: string[]
  last: number
  source: PlanSource
  /** Where the user had spoken last when it began. */
  boundary: number
}

/**
 * A `turnCompleted` on the row itself decides, even when it is undefined; the one in the content
 * counts only if the row has no such key. A missing value is no failure, only a plain false is.
 */
export const planRowTurnFailed = (row: MessageRow): boolean =>
  (Object.hasOwn(row, 'turnCompleted') ? row.turnCompleted : asRecord(row.content)?.turnCompleted) === false

export const isAllDone = (todos: readonly PlanTodo[]): boolean => todos.every(({ status }) => status === 'completed')
const rowName = (row: MessageRow) => row.clientId || row.id || ''

export function findMessageTodoInsertions(
  rows: readonly MessageRow[],
  { keyPrefix = 'todo', results: known }: TodoInsertionOptions = {},
): Map<number, TodoInsertion> {
  const results = buildToolResultLookup(rows, known)
  const plans: Plan[] = []
  const current = new Map<PlanSource, Plan>()
  const tasks: TaskState = new Map()
  // Lies before every row, so a plan begun ahead of the first user message is still closed by one
  // at index 0 or later.
  let boundary = -1

  // A seal closes a plan for every call. Short of that, a call on a held task carries the plan on
  // past user messages and even when all is done.
  const startsNew = (plan: Plan | undefined, actsOnHeldTask: boolean) => {
    if (!plan || planRowSealOf(rows[plan.last]).sealed) return true
    return !actsOnHeldTask && (boundary > plan.boundary || isAllDone(plan.todos))
  }
  for (const [at, row] of rows.entries()) {
    if (row.role === 'user') {
      if (isPlanUserBoundary(row)) boundary = at
      continue
    }
    const toolName = toolNameOf(row)
    const source = planSourceOf(toolName)
    if (!source || hasSubagentParent(row)) continue
    const result = resultOf(row, results)
    const plan = current.get(source)
    // Must be asked before the tasks are cleared, since it looks for the task among those held.
    const isNew = startsNew(plan, source === 'task' && taskToolTargetsExistingTask(row, result, tasks))
    if (isNew && source === 'task') tasks.clear()
    const todos = extractPlanTodos(toolName, toolInputOf(row)) ?? applyTaskPlanTool(tasks, row, result)
    // A call that leaves no steps neither moves nor ends the open card.
    if (!todos) continue
    if (plan && !isNew) {
      plan.todos = todos
      plan.clientIds.push(rowName(row))
      plan.last = at
    } else {
      const begun: Plan = { todos, clientIds: [rowName(row)], last: at, source, boundary }
      plans.push(begun)
      current.set(source, begun)
    }
  }
  // A row joins at most one plan, so no two cards can claim the same index.
  return new Map(plans.map((plan) => [plan.last, insertionOf(plan, rows[plan.last] as MessageRow, keyPrefix)]))
}

function insertionOf({ todos, clientIds, source }: Plan, last: MessageRow, keyPrefix: string): TodoInsertion {
  // The first call names the card, so its key holds while later calls move it.
  const [sourceClientId = ''] = clientIds
  const { sealed, sealedAtMs } = planRowSealOf(last)
  return {
    ...{ key: `${keyPrefix}-${sourceClientId}`, todos, sourceClientId, sourceClientIds: clientIds, source },
    createdAt: last.createdAt,
    ...(typeof last.planUpdatedAtMs === 'number' && { updatedAtMs: last.planUpdatedAtMs }),
    ...(sealed && { sealed }),
    ...(sealedAtMs !== undefined && { sealedAtMs }),
    ...(planRowTurnFailed(last) && { turnFailed: true as const }),
  }
}
