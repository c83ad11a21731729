/*
 * Reads the steps of a plan out of the input of a tool call, in whichever of several shapes the
 * agent wrote them. Lists of records and plain text lines all become entries of content and
 * status. A form that yields no step gives null, not an empty list, which lets the next form be
 * tried with `??`. A separate check tells an input that is plainly empty from one that merely gave
 * no steps.
 */
import { jsonText } from 'tamber-shared/conversation/message-text'
import type { MessageRow } from 'tamber-shared/records'
import { asRecord, readFitting, readOneOf, readText, type UnknownRecord } from '@/lib/read-record'
import type { PlanTodo } from '../items/render-items'

const textForm = (value: unknown): string =>
  typeof value === 'object' && value !== null ? jsonText(value) : String(value ?? '')

/**
 * A status that is unknown or missing counts as pending.
 */
function todoStatus(status: unknown): PlanTodo['status'] {
  if (status === 'running' || status === 'inProgress') return 'in_progress'
  return readOneOf(status, ['completed', 'in_progress']) ?? 'pending'
}

const orNull = <Entry>(list: Entry[]): Entry[] | null => (list.length > 0 ? list : null)

function todoStep(entry: UnknownRecord): PlanTodo {
  const activeForm = readText(entry.activeForm)
  const step: PlanTodo = { content: textForm(entry.content), status: todoStatus(entry.status) }
  return activeForm === null ? step : { ...step, activeForm }
}

/** The list that a "TodoWrite" call writes. */
export function extractTodos(input: unknown): PlanTodo[] | null {
  return orNull(readFitting(asRecord(input)?.todos, asRecord).map(todoStep))
}

/** The same straight from the row; every entry gives a step, and statuses are taken as written. */
export function extractTodosFromSourceMessage(row: MessageRow): PlanTodo[] | null {
  const todos = asRecord(asRecord(row.content)?.input)?.todos
  if (!Array.isArray(todos)) return null
  return orNull(
    todos.map((value) => {
      // What is no record becomes an empty one, so it still gives a step, with empty content.
      const entry = asRecord(value) ?? {}
      return { ...todoStep(entry), status: readOneOf(entry.status, ['completed', 'in_progress']) ?? 'pending' }
    }),
  )
}

const plannedSteps = (entries: unknown): PlanTodo[] =>
  readFitting(entries, asRecord).flatMap((entry) => {
    // `??` passes over null and undefined only: in `{ content: '', text: 'x' }` the empty content
    // wins and the entry is dropped.
    const content = textForm(entry.content ?? entry.text ?? entry.step ?? entry.title).trim()
    return content ? [{ content, status: todoStatus(entry.status) }] : []
  })

/** Without the mark of a list entry. */
const normalizePlanLine = (line: string) => line.replace(/^\s*(?:[-*+•]|\d+[.)])\s+/, '').trim()

function writtenSteps(text: unknown): PlanTodo[] {
  const lines = (readText(text) ?? '').split('\n').map(normalizePlanLine).filter(Boolean)
  // Text tells no statuses, so the first line is taken as the one being worked on.
  return lines.map((content, at) => ({ content, status: at === 0 ? 'in_progress' : 'pending' }))
}

/** The steps that a call writes at once; null for calls that change single tasks. */
export function extractPlanTodos(toolName: string, toolInput: unknown): PlanTodo[] | null {
  if (toolName === 'TodoWrite') return extractTodos(toolInput)
  const input = asRecord(toolInput)
  if (toolName !== 'update_plan' || !input) return null
  // `items` goes before `plan` and `plan` before `text`, but a list whose entries are all dropped
  // gives way to the next.
  return orNull(plannedSteps(input.items)) ?? orNull(plannedSteps(input.plan)) ?? orNull(writtenSteps(input.text))
}

export function isExplicitPlanClear(toolName: string, toolInput: unknown): boolean {
  const input = asRecord(toolInput)
  const isEmpty = (value: unknown) => Array.isArray(value) && value.length === 0
  if (!input) return false
  if (toolName === 'TodoWrite') return isEmpty(input.todos)
  if (toolName !== 'update_plan') return false
  const isBlank = typeof input.text === 'string' && input.text.trim() === ''
  // For "update_plan" an input without any keys is a clear as well; an input that is no record was
  // turned away above.
  return isEmpty(input.items) || isEmpty(input.plan) || isBlank || Object.keys(input).length === 0
}
