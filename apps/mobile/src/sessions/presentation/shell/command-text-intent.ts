import type { CommandIntent } from './command-intent'
import { commandIntentFromCompositeCommand } from './composite-intent'
import { normalizeDisplayCommand } from './display-command'
import { commandIntentFromSingleCommand } from './single-command-intent'

/** What a command line is for, or nothing when it can only be shown as it is. */
export function commandIntentFromCommand(command: unknown): CommandIntent | null {
  const inner = normalizeDisplayCommand(command) ?? command
  return commandIntentFromSingleCommand(inner) ?? commandIntentFromCompositeCommand(inner)
}
