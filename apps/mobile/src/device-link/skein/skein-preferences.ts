import { getActiveSelfHostedRelay, isSkeinOnlyRoute } from '@/auth/self-hosted-relay'

export interface MobileSkeinPreferences {
  ready: boolean
  enabled: boolean
  onlyEncrypted: boolean
  /** One more at every change. */
  generation: number
}

const OFF: MobileSkeinPreferences = Object.freeze({ ready: true, enabled: false, onlyEncrypted: false, generation: 0 })

export const getMobileSkeinPreferences = (): MobileSkeinPreferences => OFF
export const waitForMobileSkeinPreferences = (): Promise<void> => Promise.resolve()
export const subscribeMobileSkeinPreferences = (_listener: () => void) => () => {}

/** A relay without a credential is reached through the peer network alone: never fall back to an open socket. */
export const mobileSkeinRequiresEncryption = (): boolean => isSkeinOnlyRoute(getActiveSelfHostedRelay())
