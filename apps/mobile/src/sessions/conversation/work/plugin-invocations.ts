/*
 * Lists the plugins that the agent called in each turn. A first pass takes plugin names from the
 * results of `wisp_info` calls; a second assigns each `wisp_call` to the latest user row that
 * opened a turn and merges calls of the same plugin. Both use the same pairing of calls with
 * results and the same key for a plugin. Calls before the first turn, and those with a
 * `parentUuid`, are left out of the second pass.
 */
import { jsonText } from 'tamber-shared/conversation/message-text'
import type { MessageRow } from 'tamber-shared/records'
import { parseMessageToolUse } from 'tamber-shared/tool-calls/tool-use'
import { asRecord, parseJson, readText, type UnknownRecord } from '@/lib/read-record'
import { lastingRowId } from '../../presentation/messages/message-order'
import { buildMessageToolResultPairing, type ToolResultPairing } from '../../presentation/tools/tool-result-pairing'

/** A plugin that the agent used in a turn. */
export interface PluginInvocation {
  id: string
  /** Absent when the call named none, which differs from null. */
  namespace?: string | null
  name: string
  /** In the order of their first call. */
  tools: string[]
  /**
   * Set as soon as one call has no result; a later call that has one does not reset it.
   */
  hasPendingCalls: boolean
}
/** By the client id of the user row that opens the turn. */
export type PluginInvocationsByTurn = ReadonlyMap<string, readonly PluginInvocation[]>

const MAX_ID_LENGTH = 256
const MAX_NAMESPACE_LENGTH = 128
const MAX_WRAPPERS = 2
/**
 * Accepts a prefixed tool name too: `x__wisp_call` and `x:wisp_call` match, `my_wisp_call` does
 * not.
 */
const isCallOf = (tool: string, name: string) =>
  name === tool || name.endsWith(`:${tool}`) || name.endsWith(`__${tool}`)

/**
 * A steering message joins the turn under way, so the calls after it still count for the row that
 * opened that turn.
 */
export const opensTurn = (row: MessageRow) => row.role === 'user' && row.agentMeta?.delivery !== 'steer'
export const turnIdOf = (row: MessageRow) => lastingRowId(row) ?? ''

function pluginOf(input: UnknownRecord) {
  const id = readText(input.wisp_id, MAX_ID_LENGTH)
  const namespace = input.namespace === null ? null : (readText(input.namespace, MAX_NAMESPACE_LENGTH) ?? undefined)
  // JSON would write an undefined namespace in an array as null. `false` stands in for it, so
  // `["a",false]` (none named) and `["a",null]` stay two plugins.
  return id === null
    ? null
    : { id, namespace, key: JSON.stringify([id, namespace ?? (namespace === null ? null : false)]) }
}

export function collectPluginInvocations(
  rows: readonly MessageRow[],
  pairing: ToolResultPairing,
): PluginInvocationsByTurn {
  // Names are gathered from the whole list first, so a description that comes after the call still
  // names the plugin.
  const names = collectPluginNames(rows, pairing)
  const turns = new Map<string, PluginInvocation[]>()
  let turn: string | null = null
  for (const row of rows) {
    if (opensTurn(row)) turn = turnIdOf(row)
    if (turn === null || row.role !== 'tool_use' || row.agentMeta?.parentUuid) continue
    const call = parseMessageToolUse(row)
    const input = isCallOf('wisp_call', call.toolName) ? asRecord(call.input) : null
    // A call that only asks for a grant is not a use of the plugin.
    const plugin = input && input.grant_only !== true ? pluginOf(input) : null
    if (!input || !plugin) continue
    const { id, namespace, key } = plugin
    const invocations = turns.get(turn) ?? []
    turns.set(turn, invocations)
    // Strict equality keeps an absent namespace apart from null, in line with the key.
    let invocation = invocations.find((known) => known.id === id && known.namespace === namespace)
    if (!invocation) {
      const named = { id, ...(namespace !== undefined && { namespace }), name: names.get(key) ?? id }
      invocation = { ...named, tools: [], hasPendingCalls: false }
      invocations.push(invocation)
    }
    // A call with an id is looked up by that id alone; only without one does the pairing judge by
    // the row.
    const hasResult = call.toolUseId ? pairing.resultByToolUseId.has(call.toolUseId) : pairing.hasResultFor(row, call)
    if (!hasResult) invocation.hasPendingCalls = true
    const tool = readText(input.tool, MAX_ID_LENGTH)
    if (tool !== null && !invocation.tools.includes(tool)) invocation.tools.push(tool)
  }
  return turns
}

function collectPluginNames(rows: readonly MessageRow[], pairing: ToolResultPairing): Map<string, string> {
  const names = new Map<string, string>()
  for (const row of rows) {
    if (row.role !== 'tool_use') continue
    const call = parseMessageToolUse(row)
    const input = isCallOf('wisp_info', call.toolName) ? asRecord(call.input) : null
    const plugin = input && pluginOf(input)
    const name = plugin && readPluginName(pairing.resultContentFor(row, call) ?? '', plugin.id)
    // When a plugin was described more than once, the last readable name wins.
    if (name) names.set(plugin.key, name)
  }
  return names
}

/**
 * Reads the first members of a description without needing its end, but only in this exact order:
 * `ok`, `wisp`, `id`, `name`. The groups keep their quotes, so `parseJson` can resolve the escapes
 * inside.
 */
const INFO_START =
  /^\s*\{\s*"ok"\s*:\s*true\s*,\s*"wisp"\s*:\s*\{\s*"id"\s*:\s*("(?:[^"\\]|\\.)*")\s*,\s*"name"\s*:\s*("(?:[^"\\]|\\.)*")/

/** The name in a plugin's description, which may come wrapped, or cut short after its first members. */
function readPluginName(result: string, id: string): string | null {
  let text = result
  // Up to three texts are parsed: the result itself and the contents of at most two wrappers.
  for (let wrappers = 0; wrappers <= MAX_WRAPPERS; wrappers += 1) {
    const value = parseJson(text)
    if (value === undefined) {
      const [, idText = '', nameText = ''] = INFO_START.exec(result) ?? []
      return parseJson(idText) === id ? readText(parseJson(nameText), MAX_ID_LENGTH) : null
    }
    const record = asRecord(value)
    const wisp = record?.ok === true ? asRecord(record.wisp) : null
    // The id must be the one that was asked about, or the name of another plugin could be filed
    // under this key.
    if (wisp?.id === id) return readText(wisp.name, MAX_ID_LENGTH)
    const [block, ...others] = Array.isArray(record?.content) ? record.content.map(asRecord) : []
    // A wrapper is followed only when its content is exactly one text block.
    if (block?.type !== 'text' || typeof block.text !== 'string' || others.length > 0) return null
    text = block.text
  }
  return null
}

const resultText = (content: unknown) => (typeof content === 'string' ? content : jsonText(content))

export function collectCompanionPluginInvocations(rows: readonly MessageRow[]): PluginInvocationsByTurn {
  return collectPluginInvocations(rows, buildMessageToolResultPairing(rows, { contentToPreview: resultText }))
}

/**
 * With the role `assistant` it opens no turn and is neither call nor result, so the collection
 * passes over it and it serves only to hold a place.
 */
const PLACEHOLDER: MessageRow = {
  ...{ id: '', clientId: '', sessionId: '', role: 'assistant', content: '', createdAt: '', agentMeta: null },
  toolUseId: undefined,
}

/** Only what the collection needs. A call that another row follows must not become the neighbour of a later result. */
export function companionPluginSourceMessages(rows: readonly MessageRow[]): MessageRow[] {
  // A call, two assistant rows and a result become call, placeholder, result: the first assistant
  // row follows the call directly and is replaced, the second is dropped.
  return rows.flatMap((row, index) => {
    if (row.role === 'user' || row.role === 'tool_use' || row.role === 'tool_result') return [row]
    return rows[index - 1]?.role === 'tool_use' ? [PLACEHOLDER] : []
  })
}
