/*
 * Ties the voice features to an account's session by listing what runs when it begins, when it is
 * forgotten and when its stored data is cleared. The work itself is done by the imported modules.
 */
import type { AccountFeature } from '@/auth/account-features'
import { clearAllMobileVoiceDictionaryCaches, forgetMobileVoiceDictionaries } from './dictionary/dictionary-cache'
import { clearAllMobileVoiceInputHistories } from './history/voice-history'
import { discardPendingPrewarm } from './prewarmed'
import { clearAllMobileVoiceCredentials } from './service/stored-credentials'
import { clearMobileSpeakerFilterForAccount, retryPendingMobileSpeakerFilterCleanup } from './speaker/speaker-storage'

/**
 * `allSettled` lets each cleanup at the start finish even if the other fails. The speaker cleanup
 * receives the caller's argument directly, while the arrow functions drop it.
 */
export const voiceOfAccount: AccountFeature = {
  // A voice that could not be forgotten when its owner signed out goes now.
  begin: () => Promise.allSettled([clearAllMobileVoiceCredentials(), retryPendingMobileSpeakerFilterCleanup()]),
  forget: [forgetMobileVoiceDictionaries, () => discardPendingPrewarm()],
  clear: [
    clearMobileSpeakerFilterForAccount,
    () => clearAllMobileVoiceInputHistories(),
    () => clearAllMobileVoiceDictionaryCaches(),
  ],
}
