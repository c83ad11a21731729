/*
 * Shows the switch for the beta channel and keeps it in step with the stored choice. The hook
 * subscribes to changes, loads the choice, and reports ready once that has succeeded; until then
 * the switch is disabled. A change is synced first and shown afterwards, so a failure leaves the
 * switch as it was and raises an alert.
 */
import { useCallback, useEffect, useState } from 'react'
import { IS_OTA_SELFHOST } from '@/auth/build-config'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { SettingsSwitchRow } from '@/ui/settings-rows/settings-rows'
import { hydrateBetaChannel, isBetaChannel, subscribeBetaChannel, syncBetaChannel } from '../channels/beta-channel'

export function useBetaChannel() {
  const [state, setState] = useState({ enabled: false, ready: false })
  useEffect(() => {
    // Loading may finish after unmounting, when the state must not be set any more.
    let isMounted = true
    const show = (ready?: true) => {
      // A plain change event passes no ready, so the earlier value stays.
      if (isMounted) setState((current) => ({ enabled: isBetaChannel(), ready: ready ?? current.ready }))
    }
    const stop = subscribeBetaChannel(() => show())
    void hydrateBetaChannel().then(() => show(true))
    return () => {
      isMounted = false
      stop()
    }
  }, [])
  const setEnabled = useCallback(async (enabled: boolean) => {
    await syncBetaChannel(enabled)
    setState((current) => ({ ...current, enabled }))
  }, [])
  return { ...state, setEnabled }
}

/** Only in builds that get their contents by channel. */
export function BetaGroup() {
  const { t } = useTranslation()
  const { enabled, ready, setEnabled } = useBetaChannel()
  // The return stands after the hooks because React needs them called in the same order on each
  // render.
  if (!IS_OTA_SELFHOST) return null
  return (
    <SettingsGroup footer={t('settings.beta.hint')}>
      <SettingsSwitchRow
        label={t('settings.beta.label')}
        value={enabled}
        disabled={!ready}
        onValueChange={(next) => {
          setEnabled(next).catch(() => showAlert({ title: t('settings.saveFailed') }))
        }}
        switchTestID="settings.beta"
      />
    </SettingsGroup>
  )
}
