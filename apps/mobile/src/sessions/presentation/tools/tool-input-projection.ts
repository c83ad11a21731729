/*
 * Keeps large tool inputs out of the message rows on the phone and gets them back when asked.
 * projectLargeSettledToolInputs collects the calls that have a result and lets projectRow swap the
 * input of each large one for a summary and the ids needed to find it again.
 * fetchMobileToolInputDetail later uses those ids to read the row anew, and
 * buildMobileToolInputDetail checks that it is the same call. A module-wide set remembers the rows
 * already examined.
 */
import { jsonText } from 'tamber-shared/conversation/message-text'
import { ellipsize } from 'tamber-shared/cut-text'
import type { MessageRow } from 'tamber-shared/records'
import { isAgentPlanToolName, isAgentTaskToolName } from 'tamber-shared/tool-calls/agent-tool-names'
import { parseMessageToolUse, toolUseIdOfRow } from 'tamber-shared/tool-calls/tool-use'
import { asRecord, readName, readText, type UnknownRecord } from '@/lib/read-record'
import { classifyBrumeDispatchTool } from '../work/brume-cards'
import { buildPayloadToolDiff } from './tool-diff'
import { isLargerThan } from './tool-input-size'
import { formatPayloadToolUseSummary } from './tool-use-summary'

export const MOBILE_TOOL_INPUT_PROJECTION_THRESHOLD_BYTES = 32_768
const MAX_SUMMARY_LENGTH = 480
/**
 * The name must end in wisp_call, standing alone or after ":" or "__". "mcp__x__wisp_call"
 * matches, "my_wisp_call" does not.
 */
const WISP_CALL = /(?:^|:|__)wisp_call$/

/** Stands in a row for an input that the phone does not keep. */
export interface MobileToolInputProjection {
  projected: true
  summary: string
  toolName: string
  toolUseId: string
  toolUseMessageId: string
  version: 1
}
export interface ToolInputDetail {
  body: string
  toolName: string
}

const isCut = (row: MessageRow) => row.agentMeta?.remoteContentTruncated === true

export function readToolInputProjection(row: MessageRow): MobileToolInputProjection | null {
  const record = asRecord(row.mobileToolInputProjection)
  const fields = [record?.summary, record?.toolName, record?.toolUseId, record?.toolUseMessageId]
  // Only the four texts are checked before the cast; the version and the projected flag are taken
  // as given.
  return fields.every((field) => typeof field === 'string') ? (record as unknown as MobileToolInputProjection) : null
}

/** Rows measured once are never measured again. */
const examined = new WeakSet<MessageRow>()

/** The rows with a short stand-in for every large input of a call that has its result. */
export function projectLargeSettledToolInputs<Row extends MessageRow>(rows: readonly Row[]): Row[] {
  // Results without a readable call id add nothing to the set.
  const settled = new Set(rows.flatMap((row) => (row.role === 'tool_result' ? (toolUseIdOfRow(row) ?? []) : [])))
  return settled.size === 0 ? [...rows] : rows.map((row) => projectRow(row, settled))
}

function projectRow<Row extends MessageRow>(row: Row, settled: ReadonlySet<string>): Row {
  // Leaves alone what is already projected, what has no id to be fetched by, and what arrived cut,
  // as its size says nothing of the real input.
  if (row.role !== 'tool_use' || row.mobileToolInputProjection || !row.id || isCut(row)) return row
  const { toolUseId, toolName, input } = parseMessageToolUse(row)
  // The test for a result comes before the row is marked, so a call still running is looked at
  // again on later passes.
  if (!toolUseId || !settled.has(toolUseId) || examined.has(row)) return row
  // Marks go by object identity, so a new object for the same message is measured afresh. A marked
  // row comes back unchanged on the next pass, even if this pass replaces it, so callers must
  // carry on with the returned rows.
  examined.add(row)
  if (!mayProject(toolName, input) || !isLargerThan(input, MOBILE_TOOL_INPUT_PROJECTION_THRESHOLD_BYTES)) return row
  // Has to be made now, while the whole input is still at hand.
  const summary = ellipsize(formatPayloadToolUseSummary(toolName, input), MAX_SUMMARY_LENGTH)
  const projection: MobileToolInputProjection = {
    ...{ projected: true, summary, toolName, toolUseId, toolUseMessageId: row.id, version: 1 },
  }
  const kept = WISP_CALL.test(toolName) ? keptWispInput(input) : null
  const content = { input: kept, mobilePayloadProjected: true, toolName, toolUseId }
  // The content is rebuilt, not merged, so nothing of the old input lingers in it. The row passed
  // in stays as it was.
  return { ...row, content, mobileToolInputProjection: projection }
}

/** Edits, plans, questions and the start of other agents are shown from their input. */
function mayProject(toolName: string, input: unknown): boolean {
  if (toolName === '' || toolName === 'AskUserQuestion' || toolName === 'ExitPlanMode') return false
  if (isAgentTaskToolName(toolName) || isAgentPlanToolName(toolName)) return false
  // Exempts what would show as a file change. It goes by the input as well as the name: a Write
  // call without a usable path gives no diff and may be projected.
  return classifyBrumeDispatchTool(toolName) === null && buildPayloadToolDiff(toolName, input) === null
}

/** Which plugin and tool were called. */
function keptWispInput(input: unknown): UnknownRecord | null {
  const record = asRecord(input)
  if (!record) return null
  const members = ['wisp_id', 'namespace', 'tool', 'grant_only'].filter((name) => {
    const value = record[name]
    // Null is kept for namespace alone; the other members need a boolean or a text that readText
    // accepts under the limit of 256.
    return typeof value === 'boolean' || readText(value, 256) !== null || (name === 'namespace' && value === null)
  })
  return Object.fromEntries(members.map((name) => [name, record[name]]))
}

export function formatFullToolInput(input: unknown): string {
  // A string is shown as it is, without the quotes and escapes JSON would add.
  if (typeof input === 'string') return input
  if (input === undefined) return ''
  return jsonText(input, 2)
}

/** The whole input, from rows that the computer has just delivered. */
export function buildMobileToolInputDetail(
  rows: readonly MessageRow[],
  projection: MobileToolInputProjection,
): ToolInputDetail | null {
  const row = rows.find(({ role, id }) => role === 'tool_use' && id === projection.toolUseMessageId)
  if (!row || isCut(row) || row.mobileToolInputProjection) return null
  const { toolUseId, toolName, input } = parseMessageToolUse(row)
  // The message id alone is not enough: call id and tool name must agree too, or another call's
  // input could be shown.
  if (toolUseId !== projection.toolUseId || toolName !== projection.toolName) return null
  // A body that readName finds empty counts as no detail, which fetchMobileToolInputDetail turns
  // into an error.
  const body = readName(formatFullToolInput(input))
  return body ? { body, toolName } : null
}

export async function fetchMobileToolInputDetail(
  projection: MobileToolInputProjection,
  readAround: (messageId: string, options: { radius: number }) => Promise<readonly MessageRow[]>,
): Promise<ToolInputDetail> {
  // Radius 0 asks for the message without its neighbours. Extra rows would not matter, since the
  // right one is picked by id.
  const rows = await readAround(projection.toolUseMessageId, { radius: 0 })
  const detail = buildMobileToolInputDetail(rows, projection)
  if (!detail) throw new Error('tool input is unavailable')
  return detail
}
