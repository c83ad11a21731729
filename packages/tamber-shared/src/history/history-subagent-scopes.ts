/*
 * Separates what subagents did from the conversation's own rows. Parent links are first gathered
 * from the calls and climbed to the outermost spawning call; each row is then filed under that
 * call or kept as the conversation's own. Both sides keep the order of the input.
 */
import { messageContentToPreview } from '../conversation/message-text.ts'
import { asRecord, readFitting, readName } from '../read-record.ts'
import type { HistoryRow } from '../records.ts'
import { parseMessageToolUse } from '../tool-calls/tool-use.ts'
import { hasFileDelivery, hasVisibleHistoryResult, parentOf, toolIdOf } from './history-source-rows.ts'

/** For each row that a subagent made, the outermost call that led to it. */
export function historySubagentScopes(rows: readonly HistoryRow[], rootToolUseId?: string): Map<string, string> {
  // A given root counts as a spawn even when its own call is not among the rows.
  const spawns = new Set(rootToolUseId ? [rootToolUseId] : [])
  const parents = new Map<string, string>()
  for (const row of rows) {
    const id = row.role === 'tool_use' ? toolIdOf(row) : undefined
    if (!id) continue
    const parent = parentOf(row)
    if (parent) parents.set(id, parent)
    if (parseMessageToolUse(row).toolName === 'Agent') spawns.add(id)
  }
  // If A spawned B and B spawned C, a row under C climbs from C to B to A and is filed under A.
  // The climb stops at a parent that is no spawn, and `seen` ends it when the links form a circle.
  const outermost = (start: string) => {
    const seen = new Set<string>()
    let scope = start
    for (;;) {
      seen.add(scope)
      const parent = parents.get(scope)
      if (!parent || !spawns.has(parent) || seen.has(parent)) return scope
      scope = parent
    }
  }
  const scopes = new Map<string, string>()
  for (const row of rows) {
    // A result without a parent takes that of its call.
    const scope = parentOf(row) ?? parents.get(toolIdOf(row) ?? '')
    if (scope && spawns.has(scope)) scopes.set(row.id, outermost(scope))
  }
  return scopes
}

export interface HistoryScopes {
  /** The conversation's own rows. */
  own: HistoryRow[]
  /**
   * `row` has its artifacts brought up to date, `original` is the row as it came in.
   */
  bySpawn: Map<string, { row: HistoryRow; original: HistoryRow }[]>
}

export function scopeHistoryRows(rows: readonly HistoryRow[]): HistoryScopes {
  const scopes = historySubagentScopes(rows)
  const results = rows.filter(({ role }) => role === 'tool_result')
  const answered = new Set(results.map(toolIdOf))
  const failed = new Set(
    results.filter(({ content }) => messageContentToPreview(content).includes('<tool_use_error>')).map(toolIdOf),
  )
  const visible = new Set([
    ...results.filter(({ content }) => hasVisibleHistoryResult(content)).map(toolIdOf),
    ...rows.filter(hasFileDelivery).map(toolIdOf),
  ])
  /** Of failed calls nothing came. */
  const withReadyArtifacts = (row: HistoryRow): HistoryRow => {
    if (!Array.isArray(row.historyArtifacts)) return row
    const historyArtifacts = readFitting(row.historyArtifacts, asRecord).flatMap((artifact) => {
      const id = readName(artifact.toolUseId) ?? undefined
      // An artifact without an id is ready at once. One with an id is ready when its call has a
      // result, and is dropped when that result is an error.
      return id && failed.has(id) ? [] : [{ ...artifact, ready: !id || answered.has(id) }]
    })
    return { ...row, historyArtifacts }
  }
  const own: HistoryRow[] = []
  const bySpawn: HistoryScopes['bySpawn'] = new Map()
  for (const original of rows) {
    const row = withReadyArtifacts(original)
    const scope = scopes.get(row.id)
    // A subagent's row stays with the conversation if its call delivers a file or its result shows
    // something. The shared id keeps both rows of such a call together.
    if (!scope || visible.has(toolIdOf(row) ?? '')) own.push(row)
    else bySpawn.set(scope, [...(bySpawn.get(scope) ?? []), { row, original }])
  }
  return { own, bySpawn }
}
