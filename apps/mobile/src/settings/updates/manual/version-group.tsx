/*
 * Shows the app version with a button that looks for updates, and the message that the last check
 * led to. The hook gathers what the check needs from the build and the channel, runs it, and keeps
 * phase and result as state. The phase locks and labels the button, while the result is turned
 * into text at each render. Builds in which neither packages nor scripts can be checked get no
 * button.
 */
import { useRef, useState } from 'react'
import { IS_OTA_SELFHOST } from '@/auth/build-config'
import { IS_TESTFLIGHT_BUILD, REVIEW_MODE } from '@/auth/session-realm'
import { useTranslation } from '@/i18n/use-translation'
import { deviceInfo } from '@/platform/device/device-info'
import { isGooglePlayInstallation } from '@/platform/updates/package-installer'
import { scriptUpdates } from '@/platform/updates/script-updates'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, InfoRow } from '@/ui/settings-rows/settings-rows'
import { hasPrivacyConsent } from '../../privacy/privacy-consent'
import { runSelfHostedOtaRequest } from '../bundles/self-hosted-request'
import { useUpdateChannelGate } from '../channels/update-channel'
import { canCheckPackages } from '../packages/running-app'
import { useBundleUpdatePrompt } from '../packages/use-bundle-update-prompt'
import {
  type ManualUpdateCheckResult,
  type ManualUpdatePhase,
  manualUpdateCheckMessage,
  phaseAfter,
  runManualUpdateCheck,
} from './manual-update-check'

/** Where nothing can be asked, nothing is offered: "up to date" would be a guess. */
const canCheck = () => !REVIEW_MODE && (canCheckPackages() || scriptUpdates.isEnabled)

export function VersionGroup() {
  const { t } = useTranslation()
  const { check, phase, result } = useManualUpdateCheck()
  // A null message, as for 'busy', leaves the group without one.
  const message =
    result &&
    manualUpdateCheckMessage(result, {
      isTestFlightBuild: IS_TESTFLIGHT_BUILD,
      isGooglePlayInstallation: isGooglePlayInstallation(),
      t,
    })
  // While busy, the phase itself is the last part of the label's key: 'checking' gives
  // settings.version.checking.
  const isBusy = phase === 'checking' || phase === 'downloading'
  return (
    <SettingsGroup messages={[message ? { text: message, testID: 'settings.version.message' } : null]}>
      <InfoRow label={t('settings.version.label')} value={deviceInfo.appVersion} testID="settings.version" />
      {canCheck() ? (
        <ActionInfoRow
          chevron={false}
          disabled={isBusy}
          label={t(`settings.version.${isBusy ? phase : 'check'}`)}
          onPress={check}
          testID="settings.version.check"
        />
      ) : null}
    </SettingsGroup>
  )
}

function useManualUpdateCheck() {
  const { channel } = useUpdateChannelGate()
  const { checkNow } = useBundleUpdatePrompt({ auto: false, channel })
  const [phase, setPhase] = useState<ManualUpdatePhase>('idle')
  const [result, setResult] = useState<ManualUpdateCheckResult | null>(null)
  // A ref changes at once, whereas state waits for the next render; a second press in between
  // would start a second check.
  const isRunning = useRef(false)
  const check = async () => {
    if (isRunning.current || !canCheck()) return
    isRunning.current = true
    // The message of the last check must not stand beside the new one.
    setResult(null)
    try {
      // What is left out changes the run: without checkBundleUpdate the package step is skipped,
      // and without isConsented consent counts as given.
      const found = await runManualUpdateCheck({
        ...(canCheckPackages() && { checkBundleUpdate: checkNow }),
        otaEnabled: scriptUpdates.isEnabled,
        ...(!IS_OTA_SELFHOST && { isConsented: hasPrivacyConsent }),
        withOtaClient: (operation) =>
          IS_OTA_SELFHOST ? runSelfHostedOtaRequest(channel, operation) : operation(scriptUpdates),
        isEmergencyLaunch: () => scriptUpdates.running.isEmergencyLaunch,
        onPhase: setPhase,
      })
      setResult(found)
      setPhase(phaseAfter(found))
    } finally {
      // Also runs after an error, or no later check could start. After 'reloading' the button
      // still stays disabled through its phase.
      isRunning.current = false
    }
  }
  return { check: () => void check(), phase, result }
}
