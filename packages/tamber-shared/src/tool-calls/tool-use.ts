/*
 * Reads a tool call out of a stored message row, giving its name, input and, if present, its id. A
 * call made through the general MCP tool is replaced by the call inside it, so callers see the
 * real tool.
 */
import { asRecord, readName } from '../read-record.ts'
import type { MessageRow } from '../records.ts'

export interface ParsedToolUse {
  toolUseId?: string
  toolName: string
  input: unknown
}

/** The tool through which agents call any MCP server. */
const MCP_CALL_TOOL = 'zephyn_mcp_call_tool'

/**
 * The row's own id wins over the one in its content.
 */
export function toolUseIdOfRow(row: Pick<MessageRow, 'toolUseId' | 'content'>): string | null {
  return readName(row.toolUseId) ?? readName(asRecord(row.content)?.toolUseId)
}

export function parseMessageToolUse(row: Pick<MessageRow, 'toolUseId' | 'content'>): ParsedToolUse {
  const content = asRecord(row.content)
  const toolUseId = toolUseIdOfRow(row)
  const input = content?.input ?? null
  const toolName = readName(content?.toolName) ?? ''
  const call = toolName === MCP_CALL_TOOL ? readMcpCall(input) : null
  return { ...(toolUseId && { toolUseId }), ...(call ?? { toolName, input }) }
}

function readMcpCall(input: unknown) {
  const record = asRecord(input)
  const server = readName(record?.server)
  const tool = readName(record?.tool)
  // Missing args mean an empty input. Args that are no record void the unwrapping, and the outer
  // name and input are kept.
  const args = record?.args === undefined ? {} : asRecord(record.args)
  return server && tool && args ? { toolName: `mcp:${server}:${tool}`, input: args } : null
}
