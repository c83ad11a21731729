/*
 * Turns a tool descriptor into a row's label and optional detail. The descriptor's kind picks the
 * layout, while the verbs come from the wording that is passed in, so the words can change without
 * touching the layout. Commands and single file changes go on to functions of their own, because
 * their lines depend on which fields are filled.
 */
import type { ToolDescriptor, ToolFileChange } from 'tamber-shared/tool-calls/tool-descriptor'
import { truncateToolText } from 'tamber-shared/tool-calls/tool-text'
import { mobileToolRowWording, type ToolRowVerb, type ToolRowWording } from './tool-row-wording'

/** The two lines of a tool row. */
export interface ToolRowText {
  label: string
  detail?: string
}

/** A row's detail is seen only by those who open it: whole commands, in all their lines. */
export const TOOL_ROW_DETAIL_MAX_LENGTH = 4_000
export const TOOL_ROW_TARGET_MAX_LENGTH = 60

const FILE_VERBS = { read: 'read', edit: 'edit', create: 'create' } as const
/**
 * Typed over every action, so an action added to the type fails to compile until it has a verb
 * here.
 */
const CHANGE_VERBS: Record<ToolFileChange['action'], ToolRowVerb> = {
  ...{ add: 'create', delete: 'delete', move: 'rename', update: 'edit', unknown: 'update' },
}
/**
 * Empty parts drop out together with their space, so a verb without a target leaves no trailing
 * blank.
 */
const words = (...parts: (string | undefined)[]) => parts.filter(Boolean).join(' ')
/**
 * Leaves the `detail` key out altogether when there is no text for it.
 */
const row = (label: string, detail?: string): ToolRowText => ({ label, ...(detail && { detail }) })
const target = (text: string | undefined) => text && truncateToolText(text, TOOL_ROW_TARGET_MAX_LENGTH)

export function formatToolRowText(
  descriptor: ToolDescriptor,
  wording: ToolRowWording = mobileToolRowWording,
): ToolRowText {
  const { verb } = wording
  switch (descriptor.kind) {
    case 'command':
      return commandRow(descriptor, wording)
    case 'file': {
      const { action, fileName, filePath } = descriptor
      // A path that equals the name would only repeat the label: `/src/a.ts` becomes a detail, a
      // bare `a.ts` does not.
      return row(words(verb(FILE_VERBS[action]), fileName), filePath === fileName ? undefined : filePath)
    }
    case 'fileChange': {
      // Only a list of exactly one change names its file; an empty list gets the counting label,
      // with 0.
      const [change, ...others] = descriptor.changes
      return change && others.length === 0
        ? changeRow(change, wording)
        : row(wording.updateFilesLabel(descriptor.changes.length))
    }
    case 'search':
      return row(words(verb('search'), target(descriptor.pattern)), descriptor.path)
    case 'web':
      return row(words(verb(descriptor.mode === 'fetch' ? 'fetch' : 'search'), target(descriptor.target)))
    case 'todo':
      return row(verb('updateTodos'))
    case 'task':
      return row(descriptor.description ?? descriptor.toolName, descriptor.subagentType)
    case 'mcp':
      return row(words(verb('use'), `${descriptor.serverLabel} · ${descriptor.toolLabel}`), descriptor.detail)
    case 'dynamic': {
      const { namespace, toolLabel } = descriptor
      return row(words(verb('use'), namespace ? `${namespace} · ${toolLabel}` : toolLabel), descriptor.detail)
    }
    case 'collab':
      return row(words(verb('use'), descriptor.toolLabel), descriptor.detail)
    case 'generic':
      return row(words(verb('use'), descriptor.toolName), descriptor.detail)
  }
}

function commandRow(
  { command, description, intent, toolName }: Extract<ToolDescriptor, { kind: 'command' }>,
  { verb, intentVerb }: ToolRowWording,
): ToolRowText {
  const detail = truncateToolText(command, TOOL_ROW_DETAIL_MAX_LENGTH)
  // The order matters: a description beats the intent, and the intent beats the plain verb. The
  // tool's name alone is left for a call without a command.
  if (description) return row(description, detail)
  if (intent) return row(words(intentVerb(intent.action), target(intent.target)), detail)
  return command ? row(verb('runCommand'), detail) : row(toolName)
}

function changeRow(change: ToolFileChange, { verb }: ToolRowWording): ToolRowText {
  const { action, fileName, moveFileName, movePath, path } = change
  // A move shows both ends, so `a/x.ts` to `b/y.ts` reads `x.ts → y.ts` above `a/x.ts → b/y.ts`.
  // Without a new name or path, the old one stands alone.
  const name = action === 'move' && moveFileName ? `${fileName} → ${moveFileName}` : fileName
  const place = action === 'move' && movePath ? `${path} → ${movePath}` : path
  return row(words(verb(CHANGE_VERBS[action]), name), place === name ? undefined : place)
}
