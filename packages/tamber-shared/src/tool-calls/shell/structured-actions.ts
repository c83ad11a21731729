/*
 * Turns the actions that an agent reports beside a shell command into intents. Each value is read
 * on its own, and one that shows no plain read, listing or search is dropped. What remains is
 * weighed against the command text, and a mismatch discards the whole list. The last step folds
 * the list into a single intent, or null when nothing is left, so that the caller can look
 * elsewhere.
 */
import { asRecord, own, type UnknownRecord } from '../../read-record.ts'
import { basenameRemotePath } from '../../remote-path.ts'
import { type CommandIntent, commandIntent, isSameIntent } from './command-intent.ts'
import { analyzeCommandShape } from './command-shape.ts'
import { commandIntentFromCompositeCommand } from './composite-intent.ts'
import { isKnownReadCommand, searchCommandHasSideEffects } from './read-commands.ts'

function actionIntent(action: UnknownRecord): CommandIntent | null {
  const text = (key: string) => {
    const value = own(action, key)
    return typeof value === 'string' && value !== '' ? value : undefined
  }
  const path = text('path')
  switch (own(action, 'type')) {
    case 'read': {
      // A reported name wins over the end of the path; the full path still goes along as the third
      // argument.
      const target = text('name') ?? (path && basenameRemotePath(path))
      return target && isKnownReadCommand(text('command')) ? commandIntent('read', target, path) : null
    }
    case 'listFiles':
      return searchCommandHasSideEffects(text('command')) ? null : commandIntent('list', path)
    case 'search': {
      const query = text('query')
      if (searchCommandHasSideEffects(text('command')) || !(query ?? path)) return null
      // Without a query the path itself becomes the subject, so the intent still says where the
      // search ran.
      return query ? commandIntent('search', query, path) : commandIntent('search', path)
    }
    default:
      return null
  }
}

/** One intent for each action that an agent reports beside a command, as long as the command does nothing else. */
export function commandIntentsFromActions(actions: unknown, command?: string): CommandIntent[] {
  if (!Array.isArray(actions)) return []
  const intents = actions.flatMap((value) => {
    const action = asRecord(value)
    const intent = action && actionIntent(action)
    return intent ? [intent] : []
  })
  // A command whose shape cannot be analyzed may do more than its actions tell, so it has to pass
  // the composite check as well.
  if (command === undefined || analyzeCommandShape(command)) return intents
  return structuredActionsMatchSafeComposite(command, intents) ? intents : []
}

export function structuredActionsMatchSafeComposite(command: string, intents: readonly CommandIntent[]): boolean {
  // An empty list must fail here, because "every" below would accept it. The "||" is looked for in
  // the raw text, so a quoted one also rejects.
  if (intents.length === 0 || command.includes('||')) return false
  if (!intents.every(({ action }) => action === 'read' || action === 'list' || action === 'search')) return false
  const whole = commandIntentFromCompositeCommand(command)?.action
  return whole === 'inspect' || whole === 'read' || whole === 'list' || whole === 'search'
}

/** One intent for all reported actions. */
export function commandIntentFromActions(actions: unknown, command: string): CommandIntent | null {
  const intents = commandIntentsFromActions(actions, command)
  const [first] = intents
  if (!first || intents.every((intent) => isSameIntent(intent, first))) return first ?? null
  // Searches for "a" and "b" give a search without a target; a read beside a listing gives
  // "inspect".
  return commandIntent(intents.every(({ action }) => action === 'search') ? 'search' : 'inspect')
}
