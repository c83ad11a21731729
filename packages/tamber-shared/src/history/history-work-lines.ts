/*
 * Boils the rows of a piece of work down to a few short lines. Rows become a list of thoughts and
 * runs of calls, from which `projectRecentWorkActivities` picks the activities to show. Each
 * activity then becomes a line that is cut to size, and the finished list is held to a byte limit
 * of its own.
 */
import { messageContentToPreview } from '../conversation/message-text.ts'
import { ellipsize } from '../cut-text.ts'
import { asRecord, readText } from '../read-record.ts'
import type { HistoryRow, HistoryWorkLine } from '../records.ts'
import { byteLength } from '../reliable-frames.ts'
import { describeToolUse } from '../tool-calls/tool-descriptor.ts'
import { isToolResultFailureLike } from '../tool-calls/tool-failure.ts'
import { parseMessageToolUse } from '../tool-calls/tool-use.ts'
import {
  type ActivityMessage,
  projectRecentWorkActivities,
  type ToolActivity,
  type WorkChild,
} from '../tool-calls/work-activities.ts'
import { isPluginCallName, parentOf, toolIdOf } from './history-source-rows.ts'

export const HISTORY_WORK_LINE_LIMIT = 5
export const HISTORY_WORK_LINE_TEXT_CHARS = 160
export const HISTORY_WORK_LINE_MAX_BYTES = 1_227
/**
 * Five tool lines of 1,227 bytes make 6,135; with four commas and two brackets the list takes
 * 6,141 and still fits.
 */
export const HISTORY_WORK_LINES_MAX_BYTES = 6_144

/** Tried one after the other until a line fits. */
const BUDGETS = [
  { text: 300, items: 20 },
  { text: 80, items: 4 },
  { text: 40, items: 1 },
] as const
type Budget = (typeof BUDGETS)[number]
const MAX_LIST = 20
const SMALLEST = 40

const bytesOf = (value: unknown) => byteLength(JSON.stringify(value))

/** The descriptor in short; diffs are never part of a line. */
function reduced(value: unknown, budget: Budget): unknown {
  if (typeof value === 'string') return ellipsize(value, budget.text)
  // Entries beyond the budget become empty records rather than vanish, so the count survives up to
  // 20. With `items` at 4, a list of 30 gives 4 reduced entries and 16 empty ones.
  if (Array.isArray(value))
    return value.slice(0, MAX_LIST).map((entry, at) => (at < budget.items ? reduced(entry, budget) : {}))
  const record = asRecord(value)
  if (!record) return value
  return Object.fromEntries(
    Object.entries(record).map(([name, member]) => [name, name === 'diff' ? '' : reduced(member, budget)]),
  )
}

function toolLine({ key, message, status, toolResult, intentOverride }: ToolActivity): HistoryWorkLine {
  const { toolName = '', toolInput } = message
  const described = describeToolUse(toolName, toolInput)
  // The override is used only for a command that has no description of its own.
  const takesIntent = intentOverride && described.kind === 'command' && !described.description
  const descriptor = takesIntent ? { ...described, intent: intentOverride } : described
  // Judged on the uncut descriptor and result, so that shortening cannot change the verdict.
  const hasError = toolResult !== undefined && isToolResultFailureLike(descriptor, toolResult)
  const input = asRecord(toolInput)
  const plugin = isPluginCallName(toolName) ? readText(input?.wisp_id) : null
  const line = (name: string, shown: unknown): HistoryWorkLine => ({
    ...{ kind: 'tool', key, toolName: name, descriptor: shown as Record<string, unknown>, status },
    ...(hasError && { hasError }),
  })
  for (const budget of BUDGETS) {
    const cut = (text: string) => ellipsize(text, budget.text)
    const candidate = {
      ...line(cut(toolName), reduced(descriptor, budget)),
      ...(plugin !== null && { wisp: { id: cut(plugin), tool: cut(readText(input?.tool) ?? '') } }),
    }
    // Measured in bytes of JSON, because escapes and characters outside ASCII take more room than
    // the character budgets show.
    if (bytesOf(candidate) <= HISTORY_WORK_LINE_MAX_BYTES) return candidate
  }
  // Not even the smallest budget was enough, for instance with a record of very many members.
  // Descriptor and plugin details give way to the bare name; key, status and error mark remain.
  const name = ellipsize(toolName, SMALLEST)
  return line(name, { kind: 'generic', toolName: name })
}

function workChildren(rows: readonly HistoryRow[]): WorkChild[] {
  const children: WorkChild[] = []
  // All runs share this map and it is filled as the rows go by, so a result reaches its call even
  // after a later run has begun. It is keyed by the call's `clientId`, which `callNames` finds
  // from the tool use id.
  const results = new Map<string, string>()
  const callNames = new Map<string, string>()
  let run: ActivityMessage[] | null = null
  for (const row of rows) {
    if (parentOf(row)) continue
    const { clientId, content } = row
    const id = toolIdOf(row)
    if (row.role === 'thinking') {
      const record = asRecord(content)
      const text = readText(content) ?? readText(record?.text) ?? ''
      const message = { clientId, content: text, thinkingRedacted: record?.isRedacted === true }
      children.push({ kind: 'thinking', key: clientId, message })
      // Only a thought ends a run. Call, result, call gives one child with two calls.
      run = null
    } else if (row.role === 'tool_use') {
      const { toolName, input } = parseMessageToolUse(row)
      if (!run) {
        run = []
        children.push({ kind: 'tools', key: clientId, toolCalls: run, resultMap: results })
      }
      run.push({ clientId, content: '', toolName, toolInput: input })
      if (id) callNames.set(id, clientId)
    } else if (row.role === 'tool_result') {
      // A result is left out when its call has not come before it.
      const call = callNames.get(id ?? '')
      if (call) results.set(call, messageContentToPreview(content))
    }
  }
  return children
}

/** The few lines that tell what a folded piece of work was about. */
export function projectHistoryWorkLines(
  rows: readonly HistoryRow[],
  isStreaming: boolean,
  limit = HISTORY_WORK_LINE_LIMIT,
): HistoryWorkLine[] {
  const activities = projectRecentWorkActivities(workChildren(rows), isStreaming, limit)
  const lines = activities.map((activity): HistoryWorkLine => {
    if (activity.kind === 'tool') return toolLine(activity)
    // Exactly 160 characters are not truncated. When this is false, spreading it adds no field.
    const truncated = activity.content.length > HISTORY_WORK_LINE_TEXT_CHARS && { truncated: true as const }
    const text = ellipsize(activity.content, HISTORY_WORK_LINE_TEXT_CHARS)
    return { kind: 'thinking', key: activity.key, text, ...truncated }
  })
  // Takes lines from the front until the rest fits. This ends at the latest with the empty list,
  // which is two bytes long.
  while (bytesOf(lines) > HISTORY_WORK_LINES_MAX_BYTES) lines.shift()
  return lines
}
