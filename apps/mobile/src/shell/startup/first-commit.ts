import { initMobileOxbow } from '@/auth/analytics/oxbow'
import { MOBILE_VISUAL_MOCK_ENABLED } from '@/auth/build-config'
import { migrateLegacySessionMessageCache } from '@/sessions/history-view/disk/session-message-cache'
import { resumeRecording } from '@/settings/diagnostics/resume-recording'
import { removeLegacyClipboardInvitationHistory } from './clipboard-history'
import { noteRootCommitted } from './script-error-guard'

/** What begins once, when the app first stands, in this order. None of it may hold the app up. */
export function startWithFirstCommit(): void {
  noteRootCommitted()
  migrateLegacySessionMessageCache().catch(() => undefined)
  // Nobody uses an app that is only there for pictures.
  if (!MOBILE_VISUAL_MOCK_ENABLED) initMobileOxbow().catch(() => undefined)
  resumeRecording().catch(() => undefined)
  removeLegacyClipboardInvitationHistory().catch(() => undefined)
}
