import type { MessageRow } from 'tamber-shared/records'
import { isAgentPlanToolName, TASK_PLAN_TOOL_NAMES } from 'tamber-shared/tool-calls/agent-tool-names'
import { asRecord } from '@/lib/read-record'
import { toolNameOf, toolResultTextOf, toolUseIdOf } from '../messages/row-readers'

/** Agents keep plans in three ways, each with a card of its own. */
export type PlanSource = 'todo' | 'codex' | 'task'
/** Results of tool calls, by the id of the call. */
export type ToolResults = ReadonlyMap<string, string>

export function planSourceOf(toolName: string): PlanSource | null {
  if (toolName === 'TodoWrite') return 'todo'
  if (toolName === 'update_plan') return 'codex'
  return TASK_PLAN_TOOL_NAMES.has(toolName) ? 'task' : null
}

export function collectAgentPlanToolUseIds(rows: readonly MessageRow[]): Set<string> {
  return new Set(rows.flatMap((row) => (isAgentPlanToolName(toolNameOf(row)) ? (toolUseIdOf(row) ?? []) : [])))
}

function isToolResult(row: MessageRow): boolean {
  const content = asRecord(row.content)
  return [row.role, content?.role, content?.type, content?.kind].includes('tool_result')
}

export const isAgentPlanToolResult = (row: MessageRow, planToolUseIds: ReadonlySet<string>): boolean =>
  isToolResult(row) && planToolUseIds.has(toolUseIdOf(row) ?? '')

/** Of two results for one call the later one counts. */
export function buildToolResultLookup(rows: readonly MessageRow[], known?: ToolResults): ToolResults {
  const results = new Map(known)
  for (const row of rows) {
    const id = isToolResult(row) ? toolUseIdOf(row) : undefined
    const text = id && toolResultTextOf(row)
    if (id && text !== undefined) results.set(id, text)
  }
  return results
}

export const resultOf = (row: MessageRow, results: ToolResults): string | undefined =>
  results.get(toolUseIdOf(row) ?? '')
