/*
 * Sorts history rows into work that can be grouped and remarks that can be hidden. One pass over
 * the tool rows gathers what is known about each call under its tool use id, because a call and
 * its result are separate rows and either may decide the fate of both. A second pass marks each
 * row from those facts, and a last step takes the marks back from whole runs of neighbouring tool
 * rows. The small readers below also serve on their own wherever a row has to be tied to its call
 * or parent.
 */
import { isDeliveryProseText } from '../conversation/delivery-prose.ts'
import { messageContentToPreview } from '../conversation/message-text.ts'
import { asRecord, parseJson, readName, readNumber } from '../read-record.ts'
import type { HistoryRow } from '../records.ts'
import { isAgentPlanToolName, isAgentTaskToolName } from '../tool-calls/agent-tool-names.ts'
import { isBrumeCommunicationTool } from '../tool-calls/brume-communication.ts'
import { createdPathsFromDescriptor, describeToolUse } from '../tool-calls/tool-descriptor.ts'
import { extractPayloadToolResultFiles } from '../tool-calls/tool-result-files.ts'
import { extractPayloadToolCardIds, extractPayloadToolResultMedia } from '../tool-calls/tool-result-payload.ts'
import { parseMessageToolUse } from '../tool-calls/tool-use.ts'

/** A row, and what may become of it when its turn is folded. */
export interface HistorySourceEntry {
  row: HistoryRow
  /** Goes into a group of work. */
  activity: boolean
  /** Goes out of sight once the turn is answered. */
  archivable: boolean
}

const EDIT_TOOLS = new Set(['Edit', 'Write', 'MultiEdit', 'edit', 'write'])
const SHOWN_TOOLS = new Set(['AskUserQuestion', 'ExitPlanMode', 'Workflow', ...EDIT_TOOLS])
const SHOWN_TOOL_ENDS = /(?:^|:|__)(?:create_worker|create_workers|send_to_worker|wisp_call)$/
const PLUGIN_CALL = /(?:^|:|__)wisp_call$/
/** What makes an answer more than a remark. */
const SHOWN_ANSWER_MARKS = [
  'botCollaboration',
  'botDirectMessage',
  'systemCardType',
  'goalCompletion',
  'goalNotice',
  'reviewRun',
  'pluginModelRoute',
]

export const isPluginCallName = (toolName: string): boolean => PLUGIN_CALL.test(toolName)
export const isToolRow = ({ role }: HistoryRow): boolean => role === 'tool_use' || role === 'tool_result'
/**
 * Ties a call to its result: a call's id comes from its parsed tool use, that of other rows from
 * their own field. Rows without an id give undefined, so they share one key in the maps and sets
 * below.
 */
export const toolIdOf = (row: HistoryRow): string | undefined =>
  (row.role === 'tool_use' ? parseMessageToolUse(row).toolUseId : readName(row.toolUseId)) ?? undefined
export const parentOf = ({ agentMeta }: HistoryRow): string | null => readName(agentMeta?.parentUuid)

/** Calls that people need not see to follow the conversation. */
export function isHistoryDetailTool(toolName: string): boolean {
  // A result whose call is not among the rows is looked up under an empty name. It must not count
  // as detail, or it would be folded without anyone knowing what it was.
  if (toolName === '' || SHOWN_TOOLS.has(toolName) || SHOWN_TOOL_ENDS.test(toolName)) return false
  return !isAgentTaskToolName(toolName) && !isAgentPlanToolName(toolName) && !isBrumeCommunicationTool(toolName)
}

/** The result shows something of its own: a picture, a file, a card. */
export function hasVisibleHistoryResult(content: unknown): boolean {
  const text = messageContentToPreview(content)
  const shown = [extractPayloadToolResultMedia, extractPayloadToolResultFiles, extractPayloadToolCardIds]
  if (shown.some((extract) => extract(text).length > 0)) return true
  // The link must be the whole text. One that stands within prose does not make a result visible.
  if (/^\s*(?:zephyn-media|zqt-file):\/\/\S+\s*$/.test(text)) return true
  const record = asRecord(parseJson(text))
  if (typeof record?.zqt_card_id === 'string' || typeof record?.zqt_anchor_card_id === 'string') return true
  // All three fields are needed together; `ok` alone would make plain success reports visible.
  return record?.ok === true && typeof record.target_session_id === 'string' && typeof record.wake_kind === 'string'
}

export function hasFileDelivery(row: HistoryRow): boolean {
  if (row.role !== 'tool_use') return false
  const { toolName, input } = parseMessageToolUse(row)
  const descriptor = describeToolUse(toolName, input)
  return descriptor.kind === 'mcp' && createdPathsFromDescriptor(descriptor).length > 0
}

/** Only the last answer of a turn tells what the turn cost. */
export function completesHistoryTurn({ agentMeta: meta }: HistoryRow): boolean {
  if (!meta) return false
  const costs = [
    asRecord(meta.userTurnCost)?.amount,
    asRecord(meta.turnCost)?.amount,
    meta.userTurnCostUsd,
    meta.turnCostUsd,
  ]
  // A cost of 0 does not complete a turn, while 0.002 does. Usage details count by being a record,
  // whatever they hold.
  return (
    meta.turnCompleted === true ||
    costs.some((cost) => (readNumber(cost) ?? 0) > 0) ||
    asRecord(meta.turnUsageDetails) !== null
  )
}

function saysSomething({ content }: HistoryRow): boolean {
  if (typeof content === 'string') return content !== ''
  const record = asRecord(content)
  // A thought without text is still work if it lasted some time or was redacted.
  return !!record?.text || !!record?.durationMs || record?.isRedacted === true
}

function isRemark({ role, content, agentMeta }: HistoryRow): boolean {
  if (role !== 'assistant' || typeof content !== 'string') return false
  return !SHOWN_ANSWER_MARKS.some((mark) => agentMeta?.[mark]) && !isDeliveryProseText(content)
}

/** `scoped`: the work of subagents stands elsewhere, so that edits can be folded too. */
export function classifyHistoryRows(rows: readonly HistoryRow[], scoped: boolean): HistorySourceEntry[] {
  const names = new Map<string | undefined, string>()
  const visible = new Set<string | undefined>()
  const answered = new Set<string | undefined>()
  const nestedCalls = new Set<string | undefined>()
  // Facts must be complete before any row is marked, since a call is judged by a result that comes
  // after it.
  for (const row of rows.filter(isToolRow)) {
    const id = toolIdOf(row)
    const isCall = row.role === 'tool_use'
    if (isCall) names.set(id, parseMessageToolUse(row).toolName)
    else answered.add(id)
    // Remembered by id, so that a result without a parent of its own is still treated as nested
    // when its call was.
    if (isCall && parentOf(row)) nestedCalls.add(id)
    // Marks the id, not the row: a picture in the result keeps the call in sight too. A file
    // delivered by the call itself counts only when scoped.
    if (row.agentMeta?.mcpApp || (isCall ? scoped && hasFileDelivery(row) : hasVisibleHistoryResult(row.content)))
      visible.add(id)
  }
  const isWork = (row: HistoryRow) => {
    if (row.role === 'thinking') return saysSomething(row)
    const id = toolIdOf(row)
    if (!isToolRow(row) || visible.has(id)) return false
    const name = names.get(id) ?? ''
    if (isHistoryDetailTool(name)) return true
    // An edit folds only when scoped. A plugin call must also have its result, so one that is
    // still waiting stays in sight.
    return scoped && (EDIT_TOOLS.has(name) || (isPluginCallName(name) && answered.has(id)))
  }
  const entries = rows.map((row): HistorySourceEntry => {
    // Nested rows get neither mark, so they are not folded as work of this level.
    const isNested = parentOf(row) !== null || (isToolRow(row) && nestedCalls.has(toolIdOf(row)))
    const activity = !isNested && isWork(row)
    return { row, activity, archivable: activity || (!isNested && isRemark(row)) }
  })
  return keepShownSegments(entries, scoped)
}

/** Calls in a row stay together: when one of them is shown, so are its neighbours. */
function keepShownSegments(entries: HistorySourceEntry[], scoped: boolean): HistorySourceEntry[] {
  const output: HistorySourceEntry[] = []
  let segment: HistorySourceEntry[] = []
  const close = () => {
    // Unscoped, a detail call next to an edit loses its marks, as the edit is no activity. Scoped,
    // a mixed segment is opened only if one of its results shows something; otherwise the marks
    // stay as they were.
    const isShown =
      segment.some(({ activity }) => !activity) &&
      (!scoped || segment.some(({ row }) => row.role === 'tool_result' && hasVisibleHistoryResult(row.content)))
    output.push(...(isShown ? segment.map(({ row }) => ({ row, activity: false, archivable: false })) : segment))
    segment = []
  }
  for (const entry of entries) {
    // Any other row, even a thought, ends the segment, so calls on either side of it do not affect
    // each other.
    if (isToolRow(entry.row)) {
      segment.push(entry)
      continue
    }
    close()
    output.push(entry)
  }
  // The list may end in tool rows, which would be lost without this last call.
  close()
  return output
}
