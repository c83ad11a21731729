import { isRecord, type PlainRecord } from './is-record.ts'
import { parseJson, readText } from './read-record.ts'

export const MCP_APP_CARD = 'mcp-app'
/** How long the computer's leave to open a link holds at most. */
export const MCP_APP_LINK_GRANT_MS = 30_000

/** A small page that a tool brings into the conversation, with what the tool was asked and answered. */
export interface McpAppRecord {
  version: 1
  serverId: string
  serverRevision: string
  resourceUri: string
  tool: { name: string; title?: unknown; inputSchema: PlainRecord }
  arguments: PlainRecord
  result?: { content: unknown[] }
}
export interface McpAppHistory {
  title: string
  text: string
}

const plain = (value: unknown): PlainRecord | null => (isRecord(value) && !Array.isArray(value) ? value : null)

export function parseMcpAppRecord(value: unknown): McpAppRecord | null {
  const app = plain(plain(value)?.mcpApp)
  const tool = plain(app?.tool)
  const result = app?.result === undefined ? null : plain(app.result)
  const isApp =
    app?.version === 1 &&
    typeof app.serverId === 'string' &&
    typeof app.serverRevision === 'string' &&
    readText(app.resourceUri)?.startsWith('ui://') &&
    typeof tool?.name === 'string' &&
    plain(tool.inputSchema)?.type === 'object' &&
    plain(app.arguments) !== null &&
    (app.result === undefined || Array.isArray(result?.content))
  return isApp ? (app as unknown as McpAppRecord) : null
}

export const mcpAppHistoryText = ({ result }: McpAppRecord): string =>
  (result?.content ?? [])
    .flatMap((item) => (isRecord(item) && item.type === 'text' && typeof item.text === 'string' ? [item.text] : []))
    .join('\n\n')

/** What is left to read of an app where it can't run. */
export function parseMcpAppHistory(value: unknown): McpAppHistory | null {
  const app = parseMcpAppRecord(value)
  if (app) return { title: readText(app.tool.title) ?? app.tool.name, text: mcpAppHistoryText(app) }
  const history = plain(plain(value)?.mcpAppHistory)
  const title = readText(history?.title)
  const text = readText(history?.text)
  return history?.version === 1 && title !== null && text !== null ? { title, text } : null
}

/** Message contents travel as records or as their JSON. */
export const mcpAppContent = (content: unknown): unknown =>
  typeof content === 'string' && content.startsWith('{') ? parseJson(content) : content

export function isMcpAppLinkAuthorizationCurrent(grant: unknown, elapsedMs: number): boolean {
  const { authorized, validForMs } = plain(grant) ?? {}
  const isGrant = authorized === true && typeof validForMs === 'number' && validForMs > 0
  return isGrant && validForMs <= MCP_APP_LINK_GRANT_MS && elapsedMs >= 0 && elapsedMs < validForMs
}
