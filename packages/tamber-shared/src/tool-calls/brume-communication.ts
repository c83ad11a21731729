import { asRecord, parseJson } from '../read-record.ts'

const BRIDGE_TOOLS = ['send_to_lead', 'read_lead', 'lead_status']
const BRIDGE_TOOL_NAMES = new Set(BRIDGE_TOOLS.flatMap((tool) => [tool, `mcp:brume_worker_bridge:${tool}`]))
const TEXT_FIELDS = ['message', 'result', 'text', 'content', 'error', 'detail']

/** "mcp__server__tool" and "mcp:server:tool" name the same tool. */
export const colonToolName = (toolName: string) => toolName.replace(/^mcp__/, 'mcp:').replaceAll('__', ':')

/** A tool by which a team's worker talks to its lead. */
export function isBrumeCommunicationTool(toolName: string): boolean {
  return BRIDGE_TOOL_NAMES.has(toolName) || BRIDGE_TOOL_NAMES.has(colonToolName(toolName))
}

/** An acknowledgement that says nothing. */
export function isEmptyBrumeCommunicationResult(text: string): boolean {
  if (text.trim() === '') return true
  const record = asRecord(parseJson(text))
  if (!record) return false
  const saysSomething = TEXT_FIELDS.some((field) => {
    const value = record[field]
    return typeof value === 'string' && value.trim() !== ''
  })
  return !saysSomething && record.ok === true
}

export function shouldHideToolResult(toolName: string, previewText: string): boolean {
  return isBrumeCommunicationTool(toolName) && isEmptyBrumeCommunicationResult(previewText)
}
