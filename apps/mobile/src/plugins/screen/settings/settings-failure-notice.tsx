import { useTranslation } from '@/i18n/use-translation'
import { PluginNotice } from '../../management/plugin-notice'
import type { SettingsNotice } from './settings-failures'

/** What went wrong with the settings. `onRetry` where they have to be opened anew. */
export function SettingsFailureNotice({ notice, onRetry }: { notice: SettingsNotice; onRetry?: () => void }) {
  const { t } = useTranslation()
  return (
    <PluginNotice
      icon="warning"
      title={t(`plugins.${notice.title}`)}
      detail={t(`plugins.${notice.detail}`)}
      testID="plugins.settings.notice"
      actions={onRetry ? [{ label: t('plugins.retry'), onPress: onRetry, testID: 'plugins.settings.retry' }] : []}
    />
  )
}
