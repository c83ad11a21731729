/*
 * Collects the facts for the overview from the auth context, the device link, the home sync state
 * and the device, and has the texts built on every render. The result is a new object each time,
 * so an effect that depends on it would run after every render.
 */
import { useAuth } from '@/auth/auth-context'
import { AUTH_API_BASE_URL, getActiveMobileSessionRealm } from '@/auth/session-realm'
import { useDeviceLinkState } from '@/device-link/provider/device-link-context'
import { useHomeSyncState } from '@/home/data/sync/home-sync-state'
import { useTranslation } from '@/i18n/use-translation'
import { deviceInfo } from '@/platform/device/device-info'
import { useSelfDeviceName } from '../device-name/self-device-name'
import { buildMobileSettingsOverview, type MobileSettingsOverview } from './settings-overview'

export function useSettingsOverview(): MobileSettingsOverview {
  // The texts are made anew when the language changes.
  useTranslation()
  const { user, deviceId } = useAuth()
  const relayStatus = useDeviceLinkState(({ status }) => status)
  const { lastSyncedAt } = useHomeSyncState()
  // Without a user, the name, email and id are undefined; the builder has a text for that.
  return buildMobileSettingsOverview({
    relayStatus,
    lastSyncedAt,
    userName: user?.name,
    userEmail: user?.email,
    deviceName: useSelfDeviceName(),
    platform: deviceInfo.platform,
    userId: user?.id,
    deviceId,
    authBaseUrl: AUTH_API_BASE_URL,
    authRegion: getActiveMobileSessionRealm(),
  })
}
