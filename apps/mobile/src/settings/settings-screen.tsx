import { useTranslation } from '@/i18n/use-translation'
import { useSettingsDeviceDirectory } from './device-name/self-device-name'
import { SettingsHeader } from './overview/settings-header'
import { SettingsFrame } from './settings-frame'
import { SETTINGS_GROUPS } from './settings-groups'

/** Everything that the user can set for this device. */
export function SettingsScreen() {
  const { t } = useTranslation()
  useSettingsDeviceDirectory()
  return (
    <SettingsFrame title={t('settings.title')} parent="/" testID="settings">
      <SettingsHeader />
      {SETTINGS_GROUPS.map((Group, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes while the app runs
        <Group key={place} />
      ))}
    </SettingsFrame>
  )
}
