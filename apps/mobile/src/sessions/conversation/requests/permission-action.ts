/*
 * Sorts a tool call into a kind and writes the preview that the user decides on.
 * describePermissionAction asks one helper after another; each returns null when the call is not
 * its own, and the first result wins. The order is therefore part of the meaning, and a call that
 * nobody claims is shown as its whole input. Previews are shortened through cut, except for those
 * of commands.
 */
import { jsonText } from 'tamber-shared/conversation/message-text'
import { cutUnits } from 'tamber-shared/cut-text'
import {
  COMMAND_PERMISSION_TOOLS,
  FILE_READ_PERMISSION_TOOLS,
  FILE_WRITE_PERMISSION_TOOLS,
} from 'tamber-shared/interactions'
import { asRecord, parseJson, readName, type UnknownRecord } from '@/lib/read-record'

/** What a tool call is about to do, as its permission card shows it. */
export interface PermissionAction {
  kind: 'browser' | 'plugin' | 'command' | 'file-read' | 'file-write' | 'mcp' | 'tool'
  /** The plugin or the server that is called. */
  subject?: string
  preview: string
}

const MAX_VALUE_LENGTH = 500

/**
 * Text of exactly 500 units stays whole; longer text is cut there and gets three dots on top.
 */
const cut = (text: string) => (text.length > MAX_VALUE_LENGTH ? `${cutUnits(text, MAX_VALUE_LENGTH)}...` : text)
/**
 * An empty record becomes an empty string, which withPayload drops: the preview is 'send' and not
 * 'send {}'.
 */
const compact = (record: UnknownRecord) => (Object.keys(record).length > 0 ? cut(jsonText(record)) : '')
const pretty = (value: unknown) => cut(typeof value === 'string' ? value : jsonText(value, 2))
const withPayload = (label: string | null, payload: UnknownRecord) =>
  [label, compact(payload)].filter(Boolean).join(' ')
/**
 * Arguments may arrive as an object or as JSON text. What yields no record counts as empty.
 */
const objectOf = (value: unknown): UnknownRecord => asRecord(typeof value === 'string' ? parseJson(value) : value) ?? {}

export function describePermissionAction(toolName: string, input: UnknownRecord): PermissionAction {
  // Most helpers compare in lower case. The MCP one gets the name as it came, so that server and
  // tool keep their spelling in the preview.
  const lower = toolName.toLowerCase()
  // What runs a command or touches files is shown as that, whatever else its input claims to be.
  return (
    commandAction(lower, input) ??
    fileAction(lower, input) ??
    browserAction(lower, input) ??
    pluginAction(lower, input) ??
    mcpAction(toolName, input) ?? { kind: 'tool', preview: pretty(input) }
  )
}

function browserAction(lower: string, input: UnknownRecord): PermissionAction | null {
  if (!lower.includes('browser') && input.name !== 'browser') return null
  // With the name 'browser' the call sits in the arguments; otherwise the input is the call
  // itself.
  const call = input.name === 'browser' ? objectOf(input.args) : input
  const { action, ...rest } = call
  const step = readName(action)
  // Without a readable action there is no label, so the whole call is shown.
  return { kind: 'browser', preview: step ? withPayload(step, rest) : pretty(call) }
}

function pluginAction(lower: string, input: UnknownRecord): PermissionAction | null {
  const subject = readName(input.wisp_id)
  // The name has to be 'wisp_call' or end in it after '_' or ':'. A longer name such as
  // 'mcp__x__wisp_call' is thus taken here, before the MCP helper sees it.
  if (!/(^|[_:])wisp_call$/.test(lower) || !subject) return null
  const args = objectOf(input.args)
  const tool = readName(input.tool)
  // 'call_tool' only wraps another call. For { name: 'send', args: {} } the preview names 'send'
  // and shows the inner arguments. Without an inner name the wrapper itself is shown.
  const inner = tool === 'call_tool' ? readName(args.name) : null
  const preview = inner ? withPayload(inner, objectOf(args.args)) : withPayload(tool, args)
  return { kind: 'plugin', subject, preview: preview || pretty(input) }
}

/**
 * Keeps the borders between words visible: ['a b'] reads 'a b' in quotes, ['a', 'b'] does not. A
 * quote inside a word closes the quoting, is escaped, and opens it again.
 */
const quoteWord = (word: string) =>
  /^[\w@%+=:,./-]+$/.test(word) ? word : `'${word.replaceAll("'", String.raw`'\''`)}'`

function commandText(value: unknown): string | null {
  if (typeof value === 'string') return value.trim() === '' ? null : value
  // One entry that is not a string rejects the whole list, since a command shown with a word
  // missing would mislead.
  const isWords = Array.isArray(value) && value.length > 0 && value.every((word) => typeof word === 'string')
  return isWords ? value.map(quoteWord).join(' ') : null
}

/** Never cut: nobody should allow a command whose end they can't see. */
function commandAction(lower: string, input: UnknownRecord): PermissionAction | null {
  const command = COMMAND_PERMISSION_TOOLS.has(lower) ? commandText(input.command ?? input.cmd) : null
  // A command tool without readable text is passed on, and ends as its raw input if no other
  // helper takes it.
  if (command === null) return null
  const directory = readName(input.cwd) ?? readName(input.workdir)
  // The command comes first and its circumstances follow as '#' lines, which a shell reads as
  // comments.
  const lines = [
    command,
    directory && `# cwd: ${directory}`,
    input.environmentId ? `# environment: ${String(input.environmentId)}` : null,
    input.networkApprovalContext ? `# network: ${jsonText(input.networkApprovalContext)}` : null,
    input.approvalKind === 'humanCommand' && '# humanCommand',
  ]
  return { kind: 'command', preview: lines.filter(Boolean).join('\n') }
}

function fileAction(lower: string, input: UnknownRecord): PermissionAction | null {
  const isReading = FILE_READ_PERMISSION_TOOLS.has(lower)
  if (!isReading && !FILE_WRITE_PERMISSION_TOOLS.has(lower)) return null
  const path = readName(input.file_path) ?? readName(input.path) ?? readName(input.notebook_path)
  // Searching tools show what they look for before the place, as in 'a → /w'. The plain 'read'
  // tool shows just its path.
  const query = isReading && lower !== 'read' ? (readName(input.pattern) ?? readName(input.query)) : null
  const preview = [query, path].filter(Boolean).join(' → ') || changesText(input.changes)
  return preview ? { kind: isReading ? 'file-read' : 'file-write', preview } : null
}

function changesText(changes: unknown): string {
  // Changes come as a list or as a record. Of a record only the keys are listed.
  const entries: unknown[] = Array.isArray(changes) ? changes : Object.keys(asRecord(changes) ?? {})
  const lines = entries.flatMap((value) => {
    const entry = asRecord(value)
    const path = readName(entry?.path)
    // Plain strings are taken as they are; other entries without a path are dropped.
    if (!entry || !path) return typeof value === 'string' ? [value] : []
    // The kind is either a word or a record with more detail: { type: 'update', move_path: 'b' }
    // on path 'a' becomes 'update a → b'.
    const details = asRecord(entry.kind)
    const kind = readName(details ? details.type : entry.kind)
    const target = readName(details?.move_path)
    const diff = readName(entry.diff)
    return [`${kind ? `${kind} ` : ''}${path}${target ? ` → ${target}` : ''}${diff ? `\n${diff}` : ''}`]
  })
  return cut(lines.join('\n'))
}

function mcpAction(toolName: string, input: UnknownRecord): PermissionAction | null {
  // The server name ends at the first '__' or ':', and the rest is the tool: 'mcp__a__b__c' is
  // tool 'b__c' on server 'a'. Names with an empty part, such as 'mcp____y', don't match.
  const [, subject, tool] = /^mcp(?:__|:)((?:(?!__|:).)+)(?:__|:)(.+)$/s.exec(toolName) ?? []
  if (!subject || !tool) return null
  const inner = tool === 'call_tool' ? readName(input.name) : null
  const preview = inner ? withPayload(inner, objectOf(input.args)) : withPayload(tool, input)
  return { kind: 'mcp', subject, preview }
}
