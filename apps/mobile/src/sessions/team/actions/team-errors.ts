/*
 * Turns a failed team request into something the app can act on: yes-or-no tests for single codes,
 * and a translated sentence for the user. Both search the text that formatRemoteError makes of the
 * error, so a code counts wherever it stands in that text. The first matching case supplies the
 * sentence, and the wording of humanizeRemoteError is the last resort.
 */
import { i18n } from '@/i18n/i18n'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { formatRemoteError } from '@/lib/remote-error'

const says = (error: unknown, ...codes: string[]): boolean =>
  codes.some((code) => formatRemoteError(error).includes(code))

export const isBrumeUnsupportedError = (error: unknown): boolean => says(error, 'CHANNEL_NOT_ALLOWED')
export const isBrumeDuplicateLabelError = (error: unknown): boolean => says(error, 'DUPLICATE_LABEL')
/** The change may have been made or not. */
export const isBrumeAmbiguousTimeout = (error: unknown): boolean =>
  says(error, 'INVOKE_TIMEOUT', 'REQUEST_TIMEOUT', 'DEVICE_LINK_TIMEOUT')
export const isTeamThereAlready = (error: unknown): boolean => says(error, 'ALREADY_EXISTS')

/** The first that is found decides. */
const KNOWN_CODES = [
  'WORKER_LIMIT_HARD_EXCEEDED',
  'NO_PROVIDER_FOR_AGENT',
  'PROVIDER_ROUTE_UNAVAILABLE',
  'BUDGET_MODEL_REQUIRES_API_MODE',
  'INVALID_PARAMS',
  'PRECONDITION_FAILED',
  'WORKER_CREATION_IN_PROGRESS',
  'WORKER_NOT_FOUND',
  'BRUME_CREATE_UNCONFIRMED',
  'BRUME_ACTION_UNCONFIRMED',
]

/** Why something about the team did not work, as a sentence. `fallbackKey` says what was tried. */
export function describeBrumeError(error: unknown, fallbackKey?: string): string {
  const text = formatRemoteError(error)
  const { t } = i18n
  if (isBrumeUnsupportedError(error)) return t('session.collab.errors.unsupported')
  if (text.includes('REMOTE_AGENT_DEVICE_UNREACHABLE')) return t('session.remoteError.REMOTE_AGENT_UNAVAILABLE')
  // The matched code becomes the end of the translation key: a text with REMOTE_AGENT_SHARE_PAUSED
  // gives `session.remoteError.REMOTE_AGENT_SHARE_PAUSED`, so each code in the pattern needs a
  // text under its own name.
  const share = /REMOTE_AGENT_SHARE_(?:PAUSED|REMOVED|UNAVAILABLE)/.exec(text)?.[0]
  if (share) return t(`session.remoteError.${share}`)
  const code = KNOWN_CODES.find((known) => text.includes(known))
  if (code) return t(`session.collab.errors.${code}`)
  const reason = humanizeRemoteError(error)
  // Only here does fallbackKey count; a recognised code has already returned its sentence without
  // it.
  return fallbackKey ? `${t(fallbackKey)} ${reason}` : reason
}
