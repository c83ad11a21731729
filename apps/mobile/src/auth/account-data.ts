import { resetAgentCapabilitiesCache } from '@/sessions/composer/agent-capabilities-cache'
import { resetComposerPaletteCache } from '@/sessions/composer/palette-cache'
import { clearAnalyticsConsent } from './analytics-consent'
import { stopMobileOxbowReporting } from './oxbow'

/**
 * Everything that the phone stores of an account beside its credentials, cleared when the account's session ends. A
 * feature that keeps such data adds its line here.
 */
const stores: ((accountKey: string) => unknown)[] = [
  resetComposerPaletteCache,
  resetAgentCapabilitiesCache,
  async () => {
    await stopMobileOxbowReporting()
    await clearAnalyticsConsent()
  },
]

/** Never fails: one store that cannot be cleared must not keep the others. */
export async function clearAccountData(accountKey: string): Promise<void> {
  await Promise.allSettled(stores.map(async (clear) => clear(accountKey)))
}
