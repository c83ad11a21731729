import { useTranslation } from '@/i18n/use-translation'
import { spacing } from '@/theme/tokens'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'

/** In the middle of the home until its first tasks are there. */
export function HomeInitialLoadingState() {
  const { t } = useTranslation()
  return (
    <RemoteListSyncingPlaceholder
      label={t('devices.list.loading')}
      style={{ flex: 1, paddingVertical: 3 * spacing.xxl }}
      testID="home.loading"
    />
  )
}
