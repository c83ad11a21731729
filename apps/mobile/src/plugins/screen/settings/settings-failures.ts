/*
 * Turns an error code and the kind of failure into the translation keys of a notice, or into null
 * when nothing more is to be said. Codes with advice of their own are looked at first, then
 * failures of the last sign-in, and what is left gets the general notice for its outcome.
 */
import type { SettingsOutcome } from './settings-run'

export interface SettingsNotice {
  /** Keys below "plugins.". */
  title: string
  detail: string
}
const TITLE = 'notice.title.'
const OUTCOMES: Record<SettingsOutcome, SettingsNotice> = {
  unknown: { title: `${TITLE}resultUnknown`, detail: 'management.settingsResultUnknown' },
  operation: { title: `${TITLE}writeFailed`, detail: 'management.settingsOperationFailed' },
  read: { title: `${TITLE}readFailed`, detail: 'management.settingsUnavailable' },
  load: { title: `${TITLE}readFailed`, detail: 'management.settingsUnavailable' },
}
const aboutSignIn = (detail: string): SettingsNotice => ({ title: `${TITLE}authorization`, detail })
const ON_COMPUTER = ['PLUGIN_AUTHORIZATION_COMPUTER_CALLBACK', 'PLUGIN_OAUTH_CALLBACK_UNSUPPORTED']

/**
 * What the user is told of a failure; null where the page has said it already. `signInFailure` is how the last sign-in
 * ended.
 */
export function settingsNoticeOf(
  code: string,
  outcome: SettingsOutcome,
  replied: boolean,
  signInFailure: string | null,
): SettingsNotice | null {
  // Comes before the look at `replied`: a failed reply in the page does not tell the user to
  // update the computer.
  if (code === 'PLUGIN_SETTINGS_HOST_UPDATE_REQUIRED') return aboutSignIn('settingsHostUpdateRequired')
  // Only the same code as the last sign-in's counts as its failure; another failed operation gets
  // the general notice.
  if (outcome === 'operation' && code === signInFailure) {
    if (code === 'PLUGIN_OAUTH_UPDATE_REQUIRED') return aboutSignIn('oauthUpdateRequired')
    if (code === 'PLUGIN_SETTINGS_AUTHORIZATION_CANCELLED' || replied) return null
    return aboutSignIn(ON_COMPUTER.includes(code) ? 'computerAuthorizationHint' : 'authorizationCheckHint')
  }
  return replied ? null : OUTCOMES[outcome]
}
