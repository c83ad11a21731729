/*
 * Sums up a run of tool calls as verbs with counts. Each descriptor is first mapped to its verbs,
 * with commands judged by their intent, and the verbs of the whole run are then tallied together.
 */
import type { CommandIntentAction } from 'tamber-shared/tool-calls/shell/command-intent'
import type { ToolDescriptor } from 'tamber-shared/tool-calls/tool-descriptor'

/** What a run of tool calls did, in the words of its folded header. */
export type ToolSummaryVerb =
  | 'readFiles'
  | 'editFiles'
  | 'createFiles'
  | 'deleteFiles'
  | 'listFolders'
  | 'search'
  | 'runChecks'
  | 'runCommands'
  | 'readPages'
  | 'searchWeb'
  | 'updatePlan'
  | 'startAgents'
  | 'useTools'

/**
 * Partial on purpose of the lookup below: an action without an entry counts as a plain command.
 */
const INTENT_VERBS: Partial<Record<CommandIntentAction, ToolSummaryVerb>> = {
  read: 'readFiles',
  list: 'listFolders',
  search: 'search',
  gitGrep: 'search',
  gitLsFiles: 'search',
  fetch: 'readPages',
  test: 'runChecks',
  lint: 'runChecks',
  typecheck: 'runChecks',
  checkSyntax: 'runChecks',
  checkFormatting: 'runChecks',
  verify: 'runChecks',
}
const FILE_VERBS = { read: 'readFiles', edit: 'editFiles', create: 'createFiles' } as const

function verbsOf(descriptor: ToolDescriptor): ToolSummaryVerb[] {
  switch (descriptor.kind) {
    case 'command':
      return [(descriptor.intent && INTENT_VERBS[descriptor.intent.action]) ?? 'runCommands']
    case 'file':
      return [FILE_VERBS[descriptor.action]]
    case 'fileChange':
      // One call counts once for each changed file, so two additions and a deletion give
      // `createFiles` twice and `deleteFiles` once. Moves, updates and unknown actions count as
      // edits, and an empty list adds nothing.
      return descriptor.changes.map(({ action }) =>
        action === 'add' ? 'createFiles' : action === 'delete' ? 'deleteFiles' : 'editFiles',
      )
    case 'search':
      return ['search']
    case 'web':
      return [descriptor.mode === 'fetch' ? 'readPages' : 'searchWeb']
    case 'todo':
      return ['updatePlan']
    case 'task':
      return ['startAgents']
    default:
      return ['useTools']
  }
}

/** Each verb once, with its count, in the order of its first use. */
export function aggregateToolSummaryVerbs(
  descriptors: readonly ToolDescriptor[],
): { verb: ToolSummaryVerb; count: number }[] {
  const counts = new Map<ToolSummaryVerb, number>()
  // A Map keeps a key's first place when its value is set again, so read, edit, read gives
  // `readFiles` 2 before `editFiles` 1.
  for (const verb of descriptors.flatMap(verbsOf)) counts.set(verb, (counts.get(verb) ?? 0) + 1)
  return [...counts].map(([verb, count]) => ({ verb, count }))
}
