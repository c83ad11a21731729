/*
 * Turns the codes of a failed import, or of one entry with a problem, into translated sentences. A
 * failure is matched from the most specific answer to the most general: a computer that can't do
 * it, a selection that is refused, a code with a text of its own, and last a reason shared with
 * single entries.
 */
import type { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { errorMessage } from '@/lib/coded-error'
import { isRemoteResourcesUnsupported } from '@/resources/remote-resource-client'
import type { CompanionImportState } from './companion-import'
import { companionImportIssueKey, companionImportReasonKey } from './import-codes'

type Translate = ReturnType<typeof useTranslation>['t']

/**
 * Several codes share one text: an expired preview, a changed selection and a changed source all
 * read as `outdated`.
 */
const FAILURES: Record<string, string> = {
  IMPORT_NAME_EXISTS: 'nameExists',
  PREVIEW_EXPIRED: 'outdated',
  SELECTION_CHANGED: 'outdated',
  SOURCE_CHANGED: 'outdated',
  IMPORT_RECEIPT_MISSING: 'noReceipt',
}

/** Why something could not be done, as a sentence. */
export function importFailureText(
  { code, cause }: NonNullable<CompanionImportState['failure']>,
  deviceName: string,
  t: Translate,
): string {
  if (code === 'IMPORT_UNAVAILABLE' || isRemoteResourcesUnsupported(cause))
    return t('devices.companionProfile.hostUpgrade', { deviceName })
  // Looked for in the message of the cause, not in `code`, and ahead of the table, so it wins over
  // whatever code came with it.
  if (errorMessage(cause).includes('INVALID_SELECTION')) return t('devices.companionImport.failure.tooMuch')
  if (FAILURES[code]) return t(`devices.companionImport.failure.${FAILURES[code]}`)
  const reason = companionImportReasonKey(code)
  // `itemFailed` says nothing specific, so the cause itself is put into words instead.
  return reason === 'itemFailed' ? humanizeRemoteError(cause) : t(`devices.companionImport.reason.${reason}`)
}

/** What is wrong with one entry, and what can be done about it where something can. */
export function importCheckText(code: string | undefined, t: Translate): string {
  const issue = companionImportIssueKey(code)
  return t(`devices.companionImport.reason.${issue === 'itemAttention' ? companionImportReasonKey(code) : issue}`)
}

export const IMPORT_SOURCE_NAMES = { hermes: 'Hermes', openclaw: 'OpenClaw' } as const
