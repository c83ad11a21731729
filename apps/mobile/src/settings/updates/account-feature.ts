import type { AccountFeature } from '@/auth/account-features'
import { IS_OTA_SELFHOST } from '@/auth/build-config'

/** Only builds that bring their own scripts ask for another channel than the release. */
export const updatesOfAccount: AccountFeature = IS_OTA_SELFHOST
  ? {
      begin: async (session) => (await import('./channels/after-sign-in')).chooseChannelForAccount(session),
      clear: [async () => (await import('./channels/canary-channel')).clearCanaryChannel()],
    }
  : {}
