/*
 * Boils a run of rows down to what a folded item shows: its ends, times, counts, a revision and
 * its last few lines. The projection calls summarize for each run and previewOf for one that still
 * goes on; previewOf cuts off the newest steps and summarizes them again. Rows come in oldest
 * first and are not changed. Times are milliseconds, with 0 for a time that cannot be read.
 */
import { basename } from 'node:path'
import { isRecord, type PlainRecord } from 'tamber-shared/is-record'
import type { HistoryRow, WorkLine, WorkSummary } from './history-items.ts'

const LIVE_ID = 'history-live:'
const LINES = 5
const LINE_CHARACTERS = 160
const PREVIEW_STEPS = 5

export const timeOf = (row: HistoryRow | undefined) => (row ? Date.parse(row.createdAt) || 0 : 0)
export const nameOf = ({ content }: HistoryRow) => (isRecord(content) ? String(content.toolName ?? '') : '')
const isStep = ({ role }: HistoryRow) => role === 'thinking' || role === 'tool_use'
const isLive = ({ id }: HistoryRow) => id.startsWith(LIVE_ID)

/** `startedAtMs`: when what stands before this work was said; work counts from there. */
export function summarize(rows: readonly HistoryRow[], isStreaming: boolean, startedAtMs: number): WorkSummary {
  // There must be at least one row; an empty run would fail at first.id.
  const [first] = rows as [HistoryRow, ...HistoryRow[]]
  const last = rows.at(-1) as HistoryRow
  // Named after the first step and not the first row, so that a result or remark in front doesn't
  // decide the key. Rows added behind it leave the key alone.
  const anchor = rows.find(isStep) ?? first
  // The stored and live ids are given just when some row is live. If all are live, the stored ends
  // are left out.
  const stored = rows.filter((row) => !isLive(row))
  return {
    key: `work-${anchor.clientId}`,
    anchorClientId: anchor.clientId,
    firstMessageId: first.id,
    lastMessageId: last.id,
    ...(stored.length < rows.length && {
      ...(stored[0] && { firstStoredMessageId: stored[0].id, lastStoredMessageId: stored.at(-1)?.id }),
      liveMessageIds: rows.filter(isLive).map(({ id }) => id),
    }),
    startedAtMs: startedAtMs || timeOf(first),
    endedAtMs: Math.max(...rows.map(endOf)),
    messageCount: rows.length,
    toolCount: rows.filter(({ role }) => role === 'tool_use').length,
    isStreaming,
    revision: `${last.id}:${rows.length}:${hashOf(rows)}`,
    lines: linesOf(rows, isStreaming),
  }
}

/** The newest steps of work that goes on, which can be opened on their own. */
export function previewOf(rows: readonly HistoryRow[], work: WorkSummary): WorkSummary {
  const steps = rows.flatMap((row, at) => (isStep(row) ? [at] : []))
  // Cuts at the fifth step from the end and keeps the results that follow. Seven calls, each with
  // its result, have their steps at 0, 2 and so on to 12; the cut falls at 4 and leaves 10 rows.
  // With fewer than five steps it starts at the first.
  const tail = rows.slice(steps.at(-PREVIEW_STEPS) ?? steps[0] ?? 0)
  // The key follows the whole work, so it stays the same while the steps shown move on.
  return { ...summarize(tail, true, work.startedAtMs), key: `preview-${work.key}` }
}

function endOf(row: HistoryRow): number {
  // Thinking can go on long after its row was created, so its own finishing time counts if there
  // is one.
  const finishedAt = row.role === 'thinking' && isRecord(row.content) ? row.content.finishedAt : null
  return typeof finishedAt === 'number' ? finishedAt : timeOf(row)
}

/** FNV-1a over the rows' JSON. */
function hashOf(rows: readonly HistoryRow[]): number {
  let hash = 2_166_136_261
  for (const row of rows) {
    const text = JSON.stringify(row)
    // Math.imul keeps the product within 32 bits; a plain product would lose its low digits. All
    // rows are hashed, so a change in the middle gives a new revision although last id and count
    // stay the same.
    for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16_777_619)
  }
  return hash >>> 0
}

function linesOf(rows: readonly HistoryRow[], isStreaming: boolean): WorkLine[] {
  const results = new Map(rows.filter(({ role }) => role === 'tool_result').map((row) => [row.toolUseId, row.content]))
  const lines = rows.filter(isStep).map((row): WorkLine => {
    const content = isRecord(row.content) ? row.content : {}
    if (row.role === 'thinking') {
      // White space shrinks before the length is measured: 160 characters stay whole, and of 161
      // the last is cut and truncated is set.
      const text = String(content.text ?? row.content).replace(/\s+/g, ' ')
      const truncated = text.length > LINE_CHARACTERS && { truncated: true as const }
      return { kind: 'thinking', key: row.clientId, text: text.slice(0, LINE_CHARACTERS), ...truncated }
    }
    const toolName = nameOf(row)
    // A call without a result is running just while the work goes on. Once the work is over it
    // counts as done, or it would seem to run for good.
    const result = results.get(row.toolUseId)
    return {
      kind: 'tool',
      key: row.clientId,
      toolName,
      descriptor: describe(toolName, isRecord(content.input) ? content.input : {}),
      status: result === undefined && isStreaming ? 'running' : 'done',
      ...(isRecord(result) && result.isError === true && { hasError: true as const }),
    }
  })
  return lines.slice(-LINES)
}

function describe(toolName: string, input: PlainRecord): object {
  // Keeps long commands and patterns from swelling each summary; a missing value becomes an empty
  // text.
  const short = (value: unknown) => String(value ?? '').slice(0, 300)
  const filePath = short(input.file_path ?? input.path)
  const file = { toolName, filePath, fileName: basename(filePath) }
  if (toolName === 'Bash')
    return { kind: 'command', toolName, command: short(input.command), description: short(input.description) }
  if (toolName === 'Read') return { kind: 'file', action: 'read', ...file }
  if (toolName === 'Edit') return { kind: 'file', action: 'edit', ...file }
  if (toolName === 'Write') return { kind: 'file', action: 'create', ...file }
  if (toolName === 'Grep') return { kind: 'search', toolName, mode: 'grep', pattern: short(input.pattern) }
  // Other tools show just their name.
  return { kind: 'generic', toolName }
}
