import type { CommandIntentAction } from 'tamber-shared/tool-calls/shell/command-intent'
import { memoizedTranslation } from '@/i18n/presentation-localizer'

export type ToolRowVerb =
  | 'runCommand'
  | 'read'
  | 'edit'
  | 'create'
  | 'delete'
  | 'rename'
  | 'update'
  | 'search'
  | 'fetch'
  | 'updateTodos'
  | 'use'

/** Where a row gets its words from. */
export interface ToolRowWording {
  verb(verb: ToolRowVerb): string
  intentVerb(action: CommandIntentAction): string
  updateFilesLabel(count: number): string
}

/** The words of the current language, looked up anew on every call. */
export const mobileToolRowWording: ToolRowWording = {
  verb: (verb) => memoizedTranslation(`message.toolRow.verb.${verb}`),
  intentVerb: (action) => memoizedTranslation(`message.toolRow.intent.${action}`),
  updateFilesLabel: (count) => memoizedTranslation('message.toolRow.updatedFiles', { count }),
}

export const createMobileToolRowWording = (): ToolRowWording => ({ ...mobileToolRowWording })
