/*
 * Draws the `about` section of the settings overview as rows to read. The row of the device name
 * can also be pressed and leads to the screen that changes it; labels and values come ready from
 * the overview.
 */
import { useTranslation } from '@/i18n/use-translation'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, InfoRow } from '@/ui/settings-rows/settings-rows'
import { useSettingsOverview } from '../overview/use-settings-overview'

/** What this device is, and under which name the others know it. */
export function AboutGroup() {
  const { t } = useTranslation()
  const push = useGuardedPush()
  const section = useSettingsOverview().sections.find(({ id }) => id === 'about')
  // Without such a section the whole group is left out, title and footer included.
  if (!section) return null
  return (
    <SettingsGroup title={section.title} footer={section.footer} testID="settings.about">
      {section.rows.map(({ id, label, value }) =>
        id === 'about.deviceName' ? (
          <ActionInfoRow
            key={id}
            accessibilityLabel={`${t('settings.deviceNameEditor.screenTitle')}: ${value}`}
            label={label}
            value={value}
            onPress={() => push('/settings/device-name')}
            testID={`settings.row.${id}`}
          />
        ) : (
          <InfoRow key={id} label={label} value={value} testID={`settings.row.${id}`} />
        ),
      )}
    </SettingsGroup>
  )
}
