/*
 * Draws the overview section whose id is 'debug' as plain rows, and below them a row that opens
 * the developer settings.
 */
import { useTranslation } from '@/i18n/use-translation'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, InfoRow } from '@/ui/settings-rows/settings-rows'
import { useSettingsOverview } from './overview/use-settings-overview'

/** What somebody who helps asks for first; the rest stands behind the last row. */
export function SupportGroup() {
  const { t } = useTranslation()
  const push = useGuardedPush()
  // Without such a section this is undefined: the group then has no title and no information rows,
  // but the way to the developer settings stays.
  const section = useSettingsOverview().sections.find(({ id }) => id === 'debug')
  return (
    <SettingsGroup title={section?.title} testID="settings.support">
      {section?.rows.map(({ id, label, value }) => (
        <InfoRow key={id} label={label} value={value} testID={`settings.row.${id}`} />
      ))}
      <ActionInfoRow
        label={t('settings.developer.title')}
        onPress={() => push('/settings/developer')}
        testID="settings.developer.open"
      />
    </SettingsGroup>
  )
}
