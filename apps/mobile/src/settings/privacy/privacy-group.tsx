/*
 * Shows one switch for analytics that follows the consent store. The record is read when the group
 * appears, and a change goes to the store, not to state of its own.
 */
import { useEffect } from 'react'
import {
  acceptPrivacyConsent,
  hydrateAnalyticsConsent,
  isAnalyticsAllowed,
  setAnalyticsEnabled,
  subscribeAnalyticsConsent,
} from '@/auth/analytics/analytics-consent'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { showAlert } from '@/platform/device/alerts'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { SettingsSwitchRow } from '@/ui/settings-rows/settings-rows'

/**
 * Kept outside the component so that useStore gets the same object on each render.
 */
const analyticsAllowed = { get: isAnalyticsAllowed, subscribe: subscribeAnalyticsConsent }

export function PrivacyGroup() {
  const { t } = useTranslation()
  const isAllowed = useStore(analyticsAllowed)
  useEffect(() => void hydrateAnalyticsConsent(), [])
  // Consent is recorded first; if that fails, analytics isn't switched on. Switching off doesn't
  // touch the consent.
  const change = async (enabled: boolean) => {
    // Whoever switches it on has read here what is shared.
    if (enabled) await acceptPrivacyConsent()
    await setAnalyticsEnabled(enabled)
  }
  return (
    <SettingsGroup
      title={t('settings.privacy.sectionTitle')}
      footer={t('settings.privacy.analyticsHint')}
      testID="settings.privacy"
    >
      <SettingsSwitchRow
        label={t('settings.privacy.analytics')}
        value={isAllowed}
        onValueChange={(enabled) => {
          change(enabled).catch(() => showAlert({ title: t('settings.saveFailed') }))
        }}
        switchTestID="settings.analytics"
      />
    </SettingsGroup>
  )
}
