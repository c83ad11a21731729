import {
  getAnalyticsConsentState,
  hydrateAnalyticsConsent,
  subscribeAnalyticsConsent,
} from '@/auth/analytics/analytics-consent'

/** Whether the user has accepted the privacy terms. Never rejects: a record that can't be read is no consent. */
export const hydratePrivacyConsent = async (): Promise<boolean> => (await hydrateAnalyticsConsent()).consent
/** False until the record has been read. */
export const hasPrivacyConsent = (): boolean => getAnalyticsConsentState().consent
export const subscribePrivacyConsent = (listener: () => void): (() => void) => subscribeAnalyticsConsent(listener)
