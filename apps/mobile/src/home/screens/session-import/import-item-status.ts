/*
 * Turns the state of one imported conversation into a look and a translated line of text. It is a
 * pure function, and the row picks the icon and colour from the look.
 */
import type { useTranslation } from '@/i18n/use-translation'
import type { ImportItem } from './session-import'

/**
 * Display names for the harness codes. A missing code is read as cc, and an unknown one falls back
 * to the same name.
 */
const HARNESSES: Record<string, string> = { cc: 'Claude Code', codex: 'Codex', pi: 'Pi' }
const ISSUES = ['read-failed', 'write-failed', 'too-large', 'already-imported']

type Look = 'waiting' | 'warning' | 'failed' | 'done'

/** How far the import of one conversation is. Only what the computer calls ready counts as done. */
export function importItemStatus(
  item: Pick<ImportItem, 'status' | 'step' | 'messagesWritten' | 'issue' | 'harness' | 'mode'>,
  t: ReturnType<typeof useTranslation>['t'],
): { look: Look; text: string } {
  const text = (key: string, values?: Record<string, unknown>) => t(`devices.sessionImport.${key}`, values)
  const { step, messagesWritten: count, issue, harness, mode } = item
  switch (item.status) {
    case 'ready': {
      const agent = HARNESSES[harness ?? 'cc'] ?? 'Claude Code'
      return { look: 'done', text: text(mode === 'native' ? 'readyNative' : 'readyHandoff', { harness: agent }) }
    }
    case 'running':
      // The copy and verify steps have texts of their own; any other step shows the number of
      // messages written so far.
      return { look: 'waiting', text: step === 'copy' || step === 'verify' ? text(step) : text('messages', { count }) }
    case 'action':
      return { look: 'warning', text: text('missingDir') }
    case 'failed':
      // Only issues from the list have a text. A missing or unknown one is shown as read-failed,
      // so no raw key appears.
      return { look: 'failed', text: text(`failure.${issue && ISSUES.includes(issue) ? issue : 'read-failed'}`) }
    case 'cancelled':
      return { look: 'waiting', text: text('cancelled') }
    // Any status not named above is shown as queued.
    default:
      return { look: 'waiting', text: text('queued') }
  }
}
