/*
 * Turns the rows of a session into view items. Rows are classified, groupWorkRuns finds the runs
 * with the help of RULES, and its callbacks build work items through `activityItem` and
 * `completedItem`. Both cut a run with `splitRun` where a row has to stay visible, and `workItem`
 * makes the summary. With scopes, the rows of subagents are taken out before the grouping and come
 * back as `deferred` on the call that started them.
 */
import { isContinuationMessage, isSteerUserRow } from '../conversation/continuation-messages.ts'
import { readName } from '../read-record.ts'
import type { HistoryMessagesItem, HistoryRow, HistoryViewItem, HistoryWorkItem } from '../records.ts'
import { classifyHistoryRows, completesHistoryTurn, type HistorySourceEntry, toolIdOf } from './history-source-rows.ts'
import { type HistoryScopes, scopeHistoryRows } from './history-subagent-scopes.ts'
import {
  artifactsOf,
  endOfRow,
  historyRevision,
  rowRange,
  summarizeHistoryWork,
  timeOfRow,
} from './history-work-summary.ts'
import { groupWorkRuns, type WorkRunOptions } from './work-runs.ts'

const PREVIEW_STEPS = 5

/** What a turn consists of while it is folded: rows, and groups that were made of them. */
type Entry = HistorySourceEntry | { group: HistoryWorkItem }
const rowOf = (entry: Entry): HistoryRow | null => ('row' in entry ? entry.row : null)
/**
 * Groups already made are left out, so a new group is built from source rows alone.
 */
const entriesOf = (run: readonly Entry[]) => run.filter((entry) => 'row' in entry)
/**
 * Blank text and content that is not a string do not count as an answer.
 */
const isAnswer = ({ role, content }: HistoryRow) =>
  role === 'assistant' && typeof content === 'string' && content.trim() !== ''
const ofRow =
  (test: (row: HistoryRow) => boolean) =>
  (entry: Entry): boolean => {
    // A group has no row and so fails each test built with this helper.
    const row = rowOf(entry)
    return row !== null && test(row)
  }
const startOf = (entry: Entry) => ('row' in entry ? timeOfRow(entry.row) : entry.group.summary.startedAtMs)

const RULES: WorkRunOptions<Entry> = {
  isUserBoundary: ofRow((row) => row.role === 'user' && !isSteerUserRow(row)),
  isContinuationBoundary: ofRow(isContinuationMessage),
  isAnswer: ofRow(isAnswer),
  isSealedAnswer: ofRow(completesHistoryTurn),
  // A group passes as well, since it has no row and thus no phase.
  canPrependToAnswer: (entry) => rowOf(entry)?.agentMeta?.assistantPhase !== 'commentary',
  isCompactBoundary: ofRow(({ role }) => role === 'system'),
  isActivity: (entry) => 'row' in entry && entry.activity,
  isArchivable: (entry) => 'row' in entry && entry.archivable,
  foldAnswerTail: false,
  startTimestamp: startOf,
  boundaryTimestamp: startOf,
  endTimestamp: (entry) => ('row' in entry ? endOfRow(entry.row) : entry.group.summary.endedAtMs),
  // A boundary without a readable time leaves the end where it was.
  userBoundaryEnd: (entry, endSoFar) => startOf(entry) ?? endSoFar,
  createGroup: (run, _next, isStreaming, start) => ({ group: activityItem(entriesOf(run), isStreaming, start) }),
  createCompletedGroup: (run, _next, start) => ({ group: completedItem(entriesOf(run), start) }),
}

/**
 * The client id comes first; the row's own id serves when that is empty.
 */
const messagesItem = (row: HistoryRow): HistoryMessagesItem => ({
  ...{ type: 'messages', key: row.clientId || row.id, messages: [row] },
})

function workItem(
  run: readonly HistorySourceEntry[],
  isStreaming: boolean,
  start: number | null,
  children?: HistoryViewItem[],
): HistoryWorkItem {
  const rows = run.map(({ row }) => row)
  // The anchor names the work: the first activity that is not a result, or else the first row. A
  // run of result 3, call 4 and result 5 is thus named after row 4. The run may not be empty.
  const anchor = run.find(({ activity, row }) => activity && row.role !== 'tool_result')?.row ?? (rows[0] as HistoryRow)
  const summary = summarizeHistoryWork(rows, anchor, isStreaming, start)
  if (!children) return { type: 'work', key: summary.key, summary }
  // The parts have the artifacts.
  const { artifacts, ...rest } = summary
  return { type: 'work', key: rest.key, summary: rest, children }
}

/** Cuts a run wherever an entry stands alone. */
function splitRun(
  run: readonly HistorySourceEntry[],
  standsAlone: (entry: HistorySourceEntry) => boolean,
  createItem: (stretch: HistorySourceEntry[], before: HistoryRow | null) => HistoryViewItem,
): HistoryViewItem[] {
  const items: HistoryViewItem[] = []
  let stretch: HistorySourceEntry[] = []
  // The last row that stood alone, or null for the stretch before the first one; callers can take
  // the start time from it.
  let before: HistoryRow | null = null
  const close = () => {
    // Two lone entries side by side leave no empty group between them.
    if (stretch.length > 0) items.push(createItem(stretch, before))
    stretch = []
  }
  for (const entry of run) {
    if (standsAlone(entry)) {
      close()
      items.push(messagesItem(entry.row))
      before = entry.row
    } else stretch.push(entry)
  }
  close()
  return items
}

function activityItem(run: readonly HistorySourceEntry[], isStreaming: boolean, start: number | null): HistoryWorkItem {
  // Ids of the calls in this run. A result whose id is not among them belongs to a call elsewhere
  // and has to stand alone.
  const calls = new Set(run.flatMap(({ row }) => (row.role === 'tool_use' ? (toolIdOf(row) ?? []) : [])))
  const isUnpaired = ({ row }: HistorySourceEntry) => row.role === 'tool_result' && !calls.has(toolIdOf(row) ?? '')
  if (run.some(isUnpaired)) {
    // A stretch is checked again with its own calls only, so a result cut off from its call stands
    // alone there too. Each round sets at least one row aside, so this comes to an end.
    const children = splitRun(run, isUnpaired, (stretch) => activityItem(stretch, isStreaming, start))
    return workItem(run, isStreaming, start, children)
  }
  const item = workItem(run, isStreaming, start)
  if (!isStreaming) return item
  // Positions of thoughts and calls. Results are no steps, but those after the first step shown
  // stay in the slice.
  const steps = run.flatMap(({ row }, at) => (row.role === 'thinking' || row.role === 'tool_use' ? [at] : []))
  // Steps at positions 0 to 6 start the preview at 2. With fewer than five it starts at the first
  // step, and without any at the beginning of the run.
  const newest = workItem(run.slice(steps.at(-PREVIEW_STEPS) ?? steps[0] ?? 0), true, start).summary
  return { ...item, summary: { ...item.summary, preview: { ...newest, key: `preview-${item.key}` } } }
}

function completedItem(run: readonly HistorySourceEntry[], start: number | null): HistoryWorkItem {
  // With nothing but activity there is no spoken row to keep visible, so a second level would add
  // nothing.
  if (run.every(({ activity }) => activity)) return activityItem(run, false, start)
  const children = splitRun(
    run,
    ({ activity }) => !activity,
    (stretch, before) => activityItem(stretch, false, before ? timeOfRow(before) : start),
  )
  const item = workItem(run, false, start, children)
  // The first child can have the same anchor and thus the same "work-" key, so the outer group
  // gets a prefix of its own.
  const key = `work-summary-${item.summary.anchorClientId}`
  return { ...item, key, summary: { ...item.summary, key } }
}

function groupRows(rows: readonly HistoryRow[], isStreaming: boolean, scoped: boolean): HistoryViewItem[] {
  return groupWorkRuns<Entry>(classifyHistoryRows(rows, scoped), isStreaming, RULES).map((entry) =>
    'row' in entry ? messagesItem(entry.row) : entry.group,
  )
}

/** A session's rows as people read them: what was said, and between it the work, folded. */
export function projectHistoryView(
  rows: readonly HistoryRow[],
  isStreaming: boolean,
  scopeSubagents = false,
): HistoryViewItem[] {
  if (!scopeSubagents) return groupRows(rows, isStreaming, false)
  const scopes = scopeHistoryRows(rows)
  // Only the session's own rows are grouped; those of subagents are reached through `scopes`.
  return groupRows(scopes.own, isStreaming, true).map((item) => withDeferredWork(item, scopes, isStreaming))
}

/** What a subagent did hangs under the call that started it. */
function withDeferredWork(item: HistoryViewItem, scopes: HistoryScopes, isStreaming: boolean): HistoryViewItem {
  // Looks through children at any depth. Work without children is returned as it is, since only a
  // messages item can carry `deferred`.
  if (item.type === 'work') {
    const children = item.children?.map((child) => withDeferredWork(child, scopes, isStreaming))
    return children ? { ...item, children } : item
  }
  const call = item.messages.find(({ role }) => role === 'tool_use')
  const parentToolUseId = call && toolIdOf(call)
  const listed = parentToolUseId ? scopes.bySpawn.get(parentToolUseId) : undefined
  // Most messages end here: no call, a call without an id, or a call that started no subagent.
  if (!call || !parentToolUseId || !listed) return item
  const rows = listed.map(({ row }) => row)
  // Rows of nested subagents name another parent and are passed over, so their model is not
  // mistaken for this one's. The first name found counts.
  const model = rows
    .filter(({ agentMeta }) => agentMeta?.parentUuid === parentToolUseId)
    .map(({ agentMeta }) => readName(agentMeta?.model))
    .find(Boolean)
  // Describes the hidden rows without containing them. Nested rows are counted too: one call
  // inside the subagent and one inside its own subagent give a messageCount of 2. An unknown time
  // becomes 0, and the list must hold at least one row.
  const deferred = {
    ...{ key: `subagent-work-${call.clientId}`, anchorClientId: call.clientId, parentToolUseId },
    ...(model && { model }),
    ...rowRange(rows),
    startedAtMs: timeOfRow(rows[0] as HistoryRow) ?? 0,
    endedAtMs: timeOfRow(rows.at(-1) as HistoryRow) ?? 0,
    artifacts: artifactsOf(rows),
    messageCount: rows.length,
    toolCount: rows.filter(({ role }) => role === 'tool_use').length,
    isStreaming,
    revision: historyRevision(listed.map(({ original }) => original)),
  }
  return { ...item, deferred }
}
