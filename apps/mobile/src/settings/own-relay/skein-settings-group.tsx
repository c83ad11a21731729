/*
 * Shows the switches for the encrypted network and stores what the user chooses. The stored
 * preferences, an obstacle to using the network and the state of the last change together decide
 * what each switch shows and whether it can be moved. Switching on first prepares the network and
 * then stores the preference; every other change is stored directly. In builds for pictures the
 * same switches work on local state alone.
 */
import { useEffect, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { MOBILE_VISUAL_MOCK_ENABLED } from '@/auth/build-config'
import { isSkeinOnlyRoute } from '@/auth/self-hosted-relay'
import { useSelfHostedRelay } from '@/device-link/own-relay/relay-settings'
import { isSkeinOffered } from '@/device-link/skein/identity/identity-scope'
import { MobileSkeinEngine } from '@/device-link/skein/skein-engine'
import {
  type MobileSkeinPreferences,
  setMobileSkeinPreferences,
  useMobileSkeinPreferences,
  waitForMobileSkeinPreferences,
} from '@/device-link/skein/skein-preferences'
import { useTranslation } from '@/i18n/use-translation'
import { CodedError } from '@/lib/coded-error'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { SettingsSwitchRow } from '@/ui/settings-rows/settings-rows'
import { useSelfDeviceName } from '../device-name/self-device-name'
import { prepareSkeinNetwork } from './prepare-skein-network'

type Change = Partial<Pick<MobileSkeinPreferences, 'enabled' | 'onlyEncrypted'>>

export const SkeinGroup = () => <SkeinSettingsGroup deviceName={useSelfDeviceName()} />

/** Whether this phone takes part in the encrypted network, and whether it may talk in any other way. */
export function SkeinSettingsGroup({ deviceName }: { deviceName: string }) {
  const { t } = useTranslation()
  const { ready, enabled, onlyEncrypted, pretend } = useShownPreferences()
  const obstacle = useObstacle()
  // An obstacle only stops switching on; useChange() lets the other changes through.
  const { isBusy, hasFailed, change: store } = useChange(deviceName, obstacle === null)
  const change = pretend ?? store
  // A record that can't be read keeps all connections shut: switching off must stay possible.
  const isShut = !ready && hasFailed
  // When the relay can be reached through the network alone, the switch shows on and is locked,
  // whatever is stored, unless the record can't be read.
  const isAlwaysOn = isSkeinOnlyRoute(useSelfHostedRelay())
  // The first switch stays usable while the network is on, even with an obstacle: enabled with an
  // obstacle can be switched off, but disabled with the same obstacle can't be switched on. An
  // unreadable record shows as on and lifts both the obstacle and the lock. The second switch
  // appears only when the stored preference is on.
  return (
    <SettingsGroup
      title="Skein"
      footer={t(obstacle ?? (isAlwaysOn ? 'relay.skein.always' : 'relay.skein.hint'))}
      messages={[hasFailed && { text: t('relay.skein.failed'), testID: 'settings.skein.message' }]}
      testID="settings.skein"
    >
      <SettingsSwitchRow
        label={t('relay.skein.enabled')}
        value={enabled || isShut || isAlwaysOn}
        disabled={isBusy || !(ready || isShut) || (!isShut && (isAlwaysOn || (!enabled && obstacle !== null)))}
        onValueChange={(next) => void change({ enabled: next })}
        testID="settings.skein.enabled"
        switchTestID="settings.skein.enabled.switch"
      />
      {enabled ? (
        <SettingsSwitchRow
          label={t('relay.skein.onlyEncrypted')}
          value={onlyEncrypted}
          disabled={isBusy || !ready}
          onValueChange={(next) => void change({ onlyEncrypted: next })}
          testID="settings.skein.onlyEncrypted"
          switchTestID="settings.skein.onlyEncrypted.switch"
        />
      ) : null}
    </SettingsGroup>
  )
}

/** Pictures of the app show no real network: there the switches only move. */
function useShownPreferences(): MobileSkeinPreferences & { pretend?: (change: Change) => void } {
  const stored = useMobileSkeinPreferences()
  // Called before the check below, as React wants the same hooks on each render. `ready` starts as
  // true because there is no record to wait for.
  const [pictured, setPictured] = useState({ ready: true, enabled: false, onlyEncrypted: false, generation: 0 })
  if (!MOBILE_VISUAL_MOCK_ENABLED) return stored
  return { ...pictured, pretend: (change) => setPictured({ ...pictured, ...change }) }
}

/** Why the network can't be used here and now, as the key of a text. */
function useObstacle(): string | null {
  const relay = useSelfHostedRelay()
  if (MOBILE_VISUAL_MOCK_ENABLED) return null
  // A build without the engine is reported first, since no relay setting could help there.
  if (!MobileSkeinEngine.available()) return 'relay.skein.updateRequired'
  return isSkeinOffered(relay) ? null : 'relay.skein.notConfigured'
}

function useChange(deviceName: string, isPossible: boolean) {
  const { deviceId, getAccessToken } = useAuth()
  const [isBusy, setBusy] = useState(false)
  const [hasFailed, setFailed] = useState(false)
  useEffect(() => {
    // If the record can't be read, this sets the failure that, together with `ready` being false,
    // makes the group treat the connections as shut.
    if (!MOBILE_VISUAL_MOCK_ENABLED) waitForMobileSkeinPreferences().catch(() => setFailed(true))
  }, [])
  const change = async (next: Change) => {
    if (isBusy) return
    // Remembered before the first await, to notice an account change while the network is being
    // prepared.
    const owner = getMobileAuthOwner()
    setBusy(true)
    setFailed(false)
    try {
      // True only for { enabled: true }. { enabled: false } and { onlyEncrypted: true } skip this,
      // so switching off needs neither the network nor a device id.
      if (next.enabled) {
        if (!isPossible || !deviceId) throw new CodedError('SKEIN_UNAVAILABLE')
        // Comes before the preference is stored: if it fails, the network isn't recorded as
        // switched on.
        await prepareSkeinNetwork({ deviceId, deviceName, getAccessToken })
      }
      if (!isMobileAuthOwnerCurrent(owner)) throw new CodedError('SKEIN_OWNER_CHANGED')
      await setMobileSkeinPreferences(next)
    } catch {
      // What was begun for another account is nothing to tell this one.
      if (isMobileAuthOwnerCurrent(owner)) setFailed(true)
    } finally {
      setBusy(false)
    }
  }
  return { isBusy, hasFailed, change }
}
