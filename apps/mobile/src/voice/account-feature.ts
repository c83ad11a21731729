import type { AccountFeature } from '@/auth/account-features'
import { clearAllMobileVoiceDictionaryCaches, forgetMobileVoiceDictionaries } from './dictionary/dictionary-cache'
import { clearAllMobileVoiceInputHistories } from './history/voice-history'
import { discardPendingPrewarm } from './prewarm'
import { clearAllMobileVoiceCredentials } from './service/stored-credentials'
import { clearMobileSpeakerFilterForAccount } from './speaker/speaker-storage'

export const voiceOfAccount: AccountFeature = {
  begin: clearAllMobileVoiceCredentials,
  forget: [forgetMobileVoiceDictionaries, () => discardPendingPrewarm()],
  clear: [
    clearMobileSpeakerFilterForAccount,
    () => clearAllMobileVoiceInputHistories(),
    () => clearAllMobileVoiceDictionaryCaches(),
  ],
}
