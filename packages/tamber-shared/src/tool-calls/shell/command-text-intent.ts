import type { CommandIntent } from './command-intent.ts'
import { commandIntentFromCompositeCommand } from './composite-intent.ts'
import { normalizeDisplayCommand } from './display-command.ts'
import { commandIntentFromSingleCommand } from './single-command-intent.ts'

/** What a command line is for, or nothing when it can only be shown as it is. */
export function commandIntentFromCommand(command: unknown): CommandIntent | null {
  const inner = normalizeDisplayCommand(command) ?? command
  return commandIntentFromSingleCommand(inner) ?? commandIntentFromCompositeCommand(inner)
}
