/*
 * Matches the calls and results in a list of message rows, first by tool use id and, failing that,
 * by a result that stands directly after its call. Three passes fill the maps in a fixed order:
 * tool names by id, then results by id, then neighbours, and the later passes read what the
 * earlier ones stored. The returned functions close over these maps, so they answer for this list
 * alone.
 */
import { messageContentToPreview } from 'tamber-shared/conversation/message-text'
import type { MessageRow } from 'tamber-shared/records'
import { shouldHideToolResult } from 'tamber-shared/tool-calls/brume-communication'
import { type ParsedToolUse, parseMessageToolUse, toolUseIdOfRow } from 'tamber-shared/tool-calls/tool-use'
import { readName } from '@/lib/read-record'
import { messageNormalizeKey } from '../messages/message-order'

/** Which result belongs to which tool call; valid for the list of rows that it was built over. */
export interface ToolResultPairing {
  resultByToolUseId: ReadonlyMap<string, string>
  adjacencyResultByMessageKey: ReadonlyMap<string, string>
  toolNameByUseId: ReadonlyMap<string, string>
  /** The result's text; none for a call without one, or whose result says nothing. */
  resultContentFor(row: MessageRow, parsed: ParsedToolUse): string | undefined
  hasResultFor(row: MessageRow, parsed: ParsedToolUse): boolean
  resultCreatedAtFor(row: MessageRow, parsed: ParsedToolUse): string | undefined
}

export function buildMessageToolResultPairing(
  rows: readonly MessageRow[],
  { contentToPreview = messageContentToPreview }: { contentToPreview?: (content: unknown) => string } = {},
): ToolResultPairing {
  const toolNameByUseId = new Map<string, string>()
  const resultByToolUseId = new Map<string, string>()
  const resultTimeByUseId = new Map<string, string>()
  // Keeps the ids that were answered even if the text is hidden, so a call can have a result and
  // still show no content.
  const settledIds = new Set<string>()
  const adjacencyResultByMessageKey = new Map<string, string>()
  const settledKeys = new Set<string>()

  for (const row of rows) {
    if (row.role !== 'tool_use') continue
    const { toolUseId, toolName } = parseMessageToolUse(row)
    if (toolUseId) toolNameByUseId.set(toolUseId, toolName)
  }
  // The names must be complete before this pass, because a text is hidden or kept depending on the
  // tool that gave it.
  for (const row of rows) {
    const id = row.role === 'tool_result' ? toolUseIdOfRow(row) : null
    if (!id) continue
    settledIds.add(id)
    const time = readName(row.createdAt)
    if (time) resultTimeByUseId.set(id, time)
    const text = contentToPreview(row.content)
    if (!shouldHideToolResult(toolNameByUseId.get(id) ?? '', text)) resultByToolUseId.set(id, text)
  }
  for (const [index, row] of rows.entries()) {
    const next = rows[index + 1]
    if (row.role !== 'tool_use' || next?.role !== 'tool_result') continue
    const { toolUseId, toolName } = parseMessageToolUse(row)
    // A call already settled by id takes nothing from its neighbour, even when its own text was
    // hidden.
    if (toolUseId && settledIds.has(toolUseId)) continue
    // Of calls that run side by side, the one that answers first must not lend its result to another.
    const resultId = toolUseIdOfRow(next)
    // An id that no call in the list owns does not block the match by place: call `u1` followed by
    // a result for `gone` takes that result.
    if (resultId && toolNameByUseId.has(resultId)) continue
    const key = messageNormalizeKey(row)
    settledKeys.add(key)
    const text = contentToPreview(next.content)
    if (!shouldHideToolResult(toolName, text)) adjacencyResultByMessageKey.set(key, text)
  }

  return {
    resultByToolUseId,
    adjacencyResultByMessageKey,
    toolNameByUseId,
    resultContentFor: (row, { toolUseId }) =>
      (toolUseId ? resultByToolUseId.get(toolUseId) : undefined) ??
      adjacencyResultByMessageKey.get(messageNormalizeKey(row)),
    hasResultFor: (row, { toolUseId }) =>
      (toolUseId !== undefined && settledIds.has(toolUseId)) || settledKeys.has(messageNormalizeKey(row)),
    // Known only for results matched by id; one matched by place gives no time.
    resultCreatedAtFor: (_row, { toolUseId }) => (toolUseId ? resultTimeByUseId.get(toolUseId) : undefined),
  }
}
