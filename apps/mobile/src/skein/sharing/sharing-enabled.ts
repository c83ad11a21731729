import { getActiveSelfHostedRelay } from '@/auth/self-hosted-relay'
import { getOfficialSkeinApiBaseUrl } from '@/auth/session-realm'
import { MobileSkeinEngine } from '@/device-link/skein/skein-engine'
import { getMobileSkeinPreferences } from '@/device-link/skein/skein-preferences'

/** Whether the user could have a network of their own here, and so may have switched it off on purpose. */
function hasChoice(): boolean {
  const relay = getActiveSelfHostedRelay()
  return relay ? Boolean(relay.signing?.skein) : getOfficialSkeinApiBaseUrl() !== ''
}

/** A guest needs no network of their own; whoever has one and switched it off stays out of others', too. */
export function mobileSkeinSharingEnabled(): boolean {
  const { ready, enabled } = getMobileSkeinPreferences()
  return ready && MobileSkeinEngine.available() && (enabled || !hasChoice())
}
