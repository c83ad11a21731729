import { getActiveSelfHostedRelay } from '@/auth/self-hosted-relay'
import { isSkeinOffered } from '@/device-link/skein/identity/identity-scope'
import { MobileSkeinEngine } from '@/device-link/skein/skein-engine'
import { getMobileSkeinPreferences } from '@/device-link/skein/skein-preferences'

/** A guest needs no network of their own; whoever has one and switched it off stays out of others', too. */
export function mobileSkeinSharingEnabled(): boolean {
  const { ready, enabled } = getMobileSkeinPreferences()
  return ready && MobileSkeinEngine.available() && (enabled || !isSkeinOffered(getActiveSelfHostedRelay()))
}
