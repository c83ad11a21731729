/*
 * Reads tasks out of what task tools answer, be it JSON or plain lines. JSON is tried first, and
 * lines are parsed when it holds nothing that looks like a task. Two further questions tell
 * whether a list leaves nothing of the plan and whether it replaces all that was known before.
 */
import { asRecord, parseJson, readFitting, readName, readOneOf, type UnknownRecord } from '@/lib/read-record'

/** A task as a task tool reports it. */
export type TaskRecord = UnknownRecord
export type TaskStatus = 'pending' | 'in_progress' | 'completed' | 'deleted'

/**
 * Both lists are in order of preference: the first field with text that is not blank wins.
 */
const ID_FIELDS = ['taskId', 'task_id', 'id']
const TEXT_FIELDS = ['subject', 'content', 'description', 'activeForm', 'active_form', 'title', 'text']

function firstString(record: UnknownRecord | null | undefined, names: readonly string[]): string | undefined {
  for (const name of names) {
    const text = readName(record?.[name])?.trim()
    if (text) return text
  }
  return undefined
}
export const taskId = (record: UnknownRecord | null | undefined) => firstString(record, ID_FIELDS)
export const taskContent = (record: UnknownRecord | null | undefined) => firstString(record, TEXT_FIELDS)

/**
 * An unknown status gives undefined and not a default, so the caller can tell it from a pending
 * one.
 */
export function normalizeTaskStatus(status: unknown): TaskStatus | undefined {
  if (status === 'running' || status === 'inProgress') return 'in_progress'
  return readOneOf(status, ['pending', 'in_progress', 'completed', 'deleted']) ?? undefined
}

/**
 * Plain ASCII white space, spelled out because \s would also take in others such as the
 * non-breaking space.
 */
const WHITE = '[\\t\\n\\v\\f\\r ]'
const trim = (text: string) => text.replace(new RegExp(`^${WHITE}+|${WHITE}+$`, 'g'), '')
const CREATED = new RegExp(`^task${WHITE}+#([^\\s]+)${WHITE}+created successfully:(.*)$`, 'i')
const SNAPSHOT = new RegExp(`^#([^\\s]+)${WHITE}+\\[([^\\]]+)\\](.*)$`)

/** "Task #3 created successfully: Write the docs" */
export function parsePlainTaskCreatedLine(line: string): TaskRecord | null {
  const [, id, rest = ''] = CREATED.exec(line) ?? []
  const subject = trim(rest)
  return id && subject ? { id, status: 'pending', subject } : null
}

/** "#3 [in_progress] Write the docs [blocked by #2]" */
export function parsePlainTaskSnapshotLine(line: string): TaskRecord | null {
  const [, id, status = '', rest = ''] = SNAPSHOT.exec(line) ?? []
  const text = trim(rest)
  // A note is looked for only when the text ends with a bracket. "Write the docs [blocked by #2]"
  // gives "Write the docs", while a subject that is just "[draft]" has no space before its bracket
  // and stays whole.
  const note = text.endsWith(']') ? text.lastIndexOf(' [') : -1
  const subject = note > 0 ? trim(text.slice(0, note)) : text
  // The status is passed on as written; normalizeTaskStatus maps it to a known one.
  return id && subject ? { id, status: trim(status), subject } : null
}

export function taskRecordsFromPlainResult(result: string | undefined): TaskRecord[] {
  const lines = (result ?? '').split('\n').map(trim)
  return lines
    .map((line) => parsePlainTaskCreatedLine(line) ?? parsePlainTaskSnapshotLine(line))
    .filter((task) => !!task)
}

const tryParseJsonRecord = (text: string | undefined) => asRecord(text === undefined ? null : parseJson(text))

export function taskRecordsFromResult(result: string | undefined): TaskRecord[] {
  const record = tryParseJsonRecord(result)
  // An empty list ends the search here with no tasks, and the text is not tried as plain lines.
  if (Array.isArray(record?.tasks)) return readFitting(record.tasks, asRecord)
  const task = asRecord(record?.task)
  if (task) return [task]
  if (record && (taskId(record) || taskContent(record))) return [record]
  return taskRecordsFromPlainResult(result)
}

/** The list says that no task is left. */
export function taskListResultClearsPlan(result: string | undefined): boolean {
  const tasks = tryParseJsonRecord(result)?.tasks
  // An empty list also clears the plan, since every() holds for no elements. A result that is not
  // JSON never does.
  return Array.isArray(tasks) && tasks.every((task) => normalizeTaskStatus(asRecord(task)?.status) === 'deleted')
}

/** The list names every task there is, so nothing older can matter. */
export const taskListResultIsAuthoritative = (result: string | undefined): boolean =>
  Array.isArray(tryParseJsonRecord(result)?.tasks) || taskRecordsFromPlainResult(result).length > 0
