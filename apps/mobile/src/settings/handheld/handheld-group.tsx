/*
 * Shows the settings row that opens the handheld page, and nothing where the native module is
 * absent. It starts reading the stored settings as soon as the row appears, ahead of the page
 * itself.
 */
import { useEffect } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow } from '@/ui/settings-rows/settings-rows'
import { isHandheldModeSupported } from './handheld-module'
import { hydrateHandheldSettings } from './handheld-settings'

/** Only on devices with the keys of a game controller. */
export function HandheldGroup() {
  const { t } = useTranslation()
  const push = useGuardedPush()
  const isSupported = isHandheldModeSupported()
  useEffect(() => {
    if (isSupported) void hydrateHandheldSettings()
  }, [isSupported])
  // Must stay below the hooks, which React needs to run in the same order on each render.
  if (!isSupported) return null
  return (
    <SettingsGroup>
      <ActionInfoRow
        label={t('settings.handheld.title')}
        onPress={() => push('/settings/handheld')}
        testID="settings.handheld.open"
      />
    </SettingsGroup>
  )
}
