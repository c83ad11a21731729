/*
 * Maps a tool's name and raw input to one descriptor that the rest of the program can switch on by
 * kind. The call is first unwrapped, then its name is parsed: a prefixed name gives an MCP,
 * dynamic or collab descriptor, while a plain one is matched against known tool names. A plain
 * call that is unknown or lacks a required input falls back to "generic" with a short detail taken
 * from the input. The functions at the end read file paths back out of a finished descriptor.
 */
import { optionalMember } from '../optional-member.ts'
import { asRecord, readList, readText, readTrimmed, type UnknownRecord } from '../read-record.ts'
import { basenameRemotePath } from '../remote-path.ts'
import type { CommandIntent } from './shell/command-intent.ts'
import { commandIntentFromCommand } from './shell/command-text-intent.ts'
import { normalizeDisplayCommand } from './shell/display-command.ts'
import { commandIntentFromActions } from './shell/structured-actions.ts'
import { parseToolName } from './tool-name.ts'
import { humanizeToolToken, truncateToolText } from './tool-text.ts'
import { parseMessageToolUse } from './tool-use.ts'

export interface ToolFileChange {
  /**
   * The value "move" comes from the presence of a move path, not from the reported type; a type
   * other than add, delete or update becomes "unknown".
   */
  action: 'add' | 'delete' | 'update' | 'move' | 'unknown'
  path: string
  fileName: string
  /**
   * Present only together with moveFileName, and then path is where the file was before.
   */
  movePath?: string
  moveFileName?: string
  diff: string
}

/** What a tool call does, whichever agent made it. Members without a value are absent. */
export type ToolDescriptor = { toolName: string } & (
  | {
      kind: 'mcp'
      server: string
      tool: string
      serverLabel: string
      toolLabel: string
      detail?: string
      /**
       * Taken from the input, so it tells where the call was asked to write, not that a file
       * exists there.
       */
      createdPath?: string
      /** What the created file may have been made from. */
      sourceCandidates?: string[]
    }
  | { kind: 'dynamic'; namespace?: string; tool: string; toolLabel: string; detail?: string }
  | { kind: 'collab'; tool: string; toolLabel: string; detail?: string }
  | { kind: 'command'; command: string; description?: string; cwd?: string; intent?: CommandIntent }
  | { kind: 'file'; action: 'read' | 'edit' | 'create'; filePath: string; fileName: string }
  | { kind: 'fileChange'; changes: ToolFileChange[] }
  | { kind: 'search'; mode: 'grep' | 'glob'; pattern: string; path?: string; glob?: string }
  | { kind: 'web'; mode: 'fetch' | 'search'; target: string }
  | { kind: 'todo' }
  | { kind: 'task'; description?: string; subagentType?: string }
  | { kind: 'generic'; detail?: string }
)

/**
 * The order is the priority: an input with both "url" and "prompt" shows the url.
 */
const DETAIL_INPUT_KEYS = ['description', 'url', 'query', 'path', 'file_path', 'title', 'name', 'prompt']
const MCP_OUTPUT_PATH_KEYS = ['outPath', 'out_path', 'outputPath', 'output_path']
const DETAIL_LENGTH = 80
/**
 * Longer texts are left out of the source candidates, as they are hardly paths.
 */
const SOURCE_CANDIDATE_LENGTH = 512

/**
 * Blank or missing values are passed over, so a later key can still supply the text.
 */
function firstText(input: UnknownRecord | null, keys: readonly string[]): string | null {
  for (const key of keys) {
    const text = readTrimmed(input?.[key])
    if (text) return text
  }
  return null
}
/**
 * Falls back to the whole path when no base name comes out, so that fileName has something to
 * show.
 */
const fileNameOf = (path: string) => basenameRemotePath(path) || path

function detailOf(input: UnknownRecord | null) {
  const text = firstText(input, DETAIL_INPUT_KEYS)
  return optionalMember('detail', text && truncateToolText(text, DETAIL_LENGTH))
}

/** A call that cannot be read becomes "generic". */
export function describeToolUse(toolName: unknown, toolInput: unknown): ToolDescriptor {
  // Going through the message parser unwraps a call made by way of the general MCP tool. From here
  // on, the name and input are those of the inner call, and toolName reads "mcp:server:tool".
  const call = parseMessageToolUse({ content: { toolName, input: toolInput } })
  const input = asRecord(call.input)
  const name = parseToolName(call.toolName)
  const base = { toolName: call.toolName }
  if (name.kind === 'plain')
    return (
      describePlainTool(call.toolName, input) ?? {
        kind: 'generic',
        ...base,
        ...detailOf(input),
      }
    )
  const toolLabel = humanizeToolToken(name.tool)
  // The parsed name supplies kind, server and tool. This is the one kind that also looks for a
  // created file.
  if (name.kind === 'mcp')
    return { ...base, ...name, serverLabel: name.server, toolLabel, ...detailOf(input), ...createdFile(input) }
  return { ...base, ...name, toolLabel, ...detailOf(input) }
}

/**
 * Treats the other top-level texts of the input as possible sources. With out_path "b.png" and
 * image "a.png", createdPath is "b.png" and the candidates are "a.png" alone. Nested values are
 * not searched, and without an output path no candidates are collected at all.
 */
function createdFile(input: UnknownRecord | null) {
  const createdPath = firstText(input, MCP_OUTPUT_PATH_KEYS)
  if (!input || !createdPath) return {}
  const sourceCandidates = Object.values(input).flatMap((value) => {
    const text = readTrimmed(value)
    // The output path is compared by value, so it is dropped even when a second key repeats it.
    return text && text !== createdPath && text.length <= SOURCE_CANDIDATE_LENGTH ? [text] : []
  })
  return { createdPath, ...(sourceCandidates.length > 0 && { sourceCandidates }) }
}

/**
 * Null means that the name is unknown or that a needed input is missing; describeToolUse turns
 * both into "generic". Names are matched with their case, which is why several spellings are
 * listed.
 */
function describePlainTool(toolName: string, input: UnknownRecord | null): ToolDescriptor | null {
  const text = (key: string) => readTrimmed(input?.[key])
  const file = (action: 'read' | 'edit' | 'create'): ToolDescriptor | null => {
    // Agents differ in the key they use for the path; "file_path" wins when both are there.
    const filePath = text('file_path') ?? text('path')
    return filePath ? { kind: 'file', toolName, action, filePath, fileName: fileNameOf(filePath) } : null
  }
  const search = (mode: 'grep' | 'glob'): ToolDescriptor | null => {
    const pattern = text('pattern')
    if (!pattern) return null
    return {
      kind: 'search',
      toolName,
      mode,
      pattern,
      ...optionalMember('path', text('path')),
      ...optionalMember('glob', text('glob')),
    }
  }
  const web = (mode: 'fetch' | 'search', target: string | null): ToolDescriptor | null =>
    target ? { kind: 'web', toolName, mode, target } : null
  switch (toolName) {
    case 'Bash':
    case 'bash': {
      const command = text('command') ?? ''
      const description = text('description')
      // The agent's own description replaces the intent, so the command text is analyzed only when
      // there is none.
      const says = description ? { description } : optionalMember('intent', commandIntentFromCommand(command))
      return { kind: 'command', toolName, command, ...says, ...optionalMember('cwd', text('cwd')) }
    }
    case 'exec': {
      const raw = text('command') ?? ''
      // The fallback to the raw command matters when normalizing leaves an empty text.
      const command = text('displayCommand') ?? (normalizeDisplayCommand(raw) || raw)
      // Reported actions come first, checked against the command as displayed. When they give no
      // intent, it is worked out from the command text.
      const intent = commandIntentFromActions(input?.commandActions, command) ?? commandIntentFromCommand(command)
      return {
        kind: 'command',
        toolName,
        command,
        ...optionalMember('intent', intent),
        ...optionalMember('cwd', text('cwd')),
      }
    }
    case 'file_change': {
      const changes = readList(input?.changes, readFileChange)
      // A call without a readable change is not shown as an empty file change; it becomes
      // "generic".
      return changes && changes.length > 0 ? { kind: 'fileChange', toolName, changes } : null
    }
    case 'Read':
    case 'read':
    case 'ls':
      return file('read')
    case 'Edit':
    case 'MultiEdit':
    case 'edit':
      return file('edit')
    case 'Write':
    case 'write':
      return file('create')
    case 'Grep':
    case 'grep':
      return search('grep')
    case 'Glob':
    case 'find':
      return search('glob')
    case 'WebFetch':
      return web('fetch', text('url'))
    case 'WebSearch':
    case 'web_search':
      return web('search', text('query'))
    case 'TodoWrite':
    case 'update_plan':
      return { kind: 'todo', toolName }
    case 'Task':
    case 'Agent': {
      const description = optionalMember('description', text('description'))
      return { kind: 'task', toolName, ...description, ...optionalMember('subagentType', text('subagent_type')) }
    }
    default:
      return null
  }
}

/**
 * An entry needs a path, a type and a diff. The diff is compared with null rather than tested for
 * truth, so an empty one, as for a pure rename, does not reject the entry.
 */
function readFileChange(value: unknown): ToolFileChange | null {
  const entry = asRecord(value)
  const kind = asRecord(entry?.kind)
  const path = readTrimmed(entry?.path)
  const type = readTrimmed(kind?.type)
  const diff = readText(entry?.diff)
  if (!entry || !path || !type || diff === null) return null
  // The move path may stand in the kind record or beside it, in either spelling; the kind record
  // is asked first.
  const movePath = firstText(kind, ['move_path', 'movePath']) ?? firstText(entry, ['move_path', 'movePath'])
  const known = type === 'add' || type === 'delete' || type === 'update' ? type : 'unknown'
  return {
    action: movePath ? 'move' : known,
    path,
    fileName: fileNameOf(path),
    ...(movePath && { movePath, moveFileName: fileNameOf(movePath) }),
    diff,
  }
}

/** The files that a call creates. */
export function createdPathsFromDescriptor(descriptor: ToolDescriptor): string[] {
  switch (descriptor.kind) {
    case 'file':
      return descriptor.action === 'create' ? [descriptor.filePath] : []
    case 'fileChange':
      // Only added files count as created. A moved file is left out, even if its reported type was
      // "add", because its action is then "move".
      return descriptor.changes.filter(({ action }) => action === 'add').map(({ path }) => path)
    case 'mcp':
      return descriptor.createdPath ? [descriptor.createdPath] : []
    default:
      return []
  }
}

/**
 * These are unchecked input texts: a prompt can be among them, so a caller has to find out which
 * ones name a file.
 */
export function sourcePathCandidatesFromDescriptor(descriptor: ToolDescriptor): string[] {
  return descriptor.kind === 'mcp' ? (descriptor.sourceCandidates ?? []) : []
}
