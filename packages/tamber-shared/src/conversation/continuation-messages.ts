/*
 * Writes the prompts that make an agent resume an interrupted turn, and recognises such rows
 * later. A row counts as a continuation by its flags or, failing those, by its text, which is
 * compared with the same prompt constants. Steering input is told apart by its delivery mark.
 */
import type { MessageRow } from '../records.ts'
import { contentRecord } from './message-text.ts'
import { isSyntheticTriggerText, UI_ACTION_TRIGGER_PREFIX } from './synthetic-triggers.ts'

/**
 * Part of both prompts, and so of the comparison: once this wording changes, rows that hold the
 * former text and carry no flag read as `generic`.
 */
const CONTINUE =
  'Review the conversation above to determine how far the task progressed, then continue from where it left off. Do not repeat steps that already completed and had external effects (messages or comments already sent, commits already pushed, files already written).'
export const CONTINUE_AFTER_APP_EXIT_PROMPT = `${UI_ACTION_TRIGGER_PREFIX} The previous turn was interrupted because the app exited mid-run. ${CONTINUE}`
export const CONTINUE_AFTER_ERROR_PROMPT = `${UI_ACTION_TRIGGER_PREFIX} The previous turn errored partway through. ${CONTINUE}`
/** The reason on the error row of a turn that was cut off because the app ended. */
export const APP_EXIT_INTERRUPTED_REASON = 'app-exit-interrupted'
const RECOVERY_CHECKPOINT = '\n\n[ZEPHYN_RECOVERY_CHECKPOINT v1]'

export function syntheticTriggerKind(text: string): 'continue' | 'generic' | null {
  if (!isSyntheticTriggerText(text)) return null
  // A prompt must be the whole text or be followed directly by the checkpoint marker; with any
  // other addition the result is `generic`.
  const continues = [CONTINUE_AFTER_APP_EXIT_PROMPT, CONTINUE_AFTER_ERROR_PROMPT].some(
    (prompt) => text === prompt || text.startsWith(prompt + RECOVERY_CHECKPOINT),
  )
  return continues ? 'continue' : 'generic'
}

/** Takes up a turn that was cut off, rather than opening one. */
export function isContinuationMessage(row: MessageRow): boolean {
  if (row.role !== 'user') return false
  if (row.isContinuationTrigger === true || row.agentMeta?.autoResume === true) return true
  if (row.systemCardType === 'auto-resume') return true
  const { content } = row
  // A string that starts like a JSON object is never used raw: if it yields no `text`, the result
  // is null and the row is no continuation.
  const text = contentRecord(content)?.text ?? (typeof content === 'string' && !/^\s*\{/.test(content) ? content : null)
  return typeof text === 'string' && syntheticTriggerKind(text) === 'continue'
}

/** Input that joined a turn under way. */
export const isSteerUserRow = (row: MessageRow): boolean =>
  row.delivery === 'steer' || row.agentMeta?.delivery === 'steer'
