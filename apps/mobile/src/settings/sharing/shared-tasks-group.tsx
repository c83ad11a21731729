/*
 * Draws one settings row with the number of shared tasks, which opens the shared-session screen in
 * its managing mode.
 */
import { useTranslation } from '@/i18n/use-translation'
import { useSharedTasks } from '@/sessions/shared-tasks/list/owned-shared-tasks'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow } from '@/ui/settings-rows/settings-rows'

/** To the tasks that the user shares, and to those that they have joined. */
export function SharedTasksGroup() {
  const { t } = useTranslation()
  const push = useGuardedPush()
  // An empty list leaves the row without a value rather than showing a zero; three tasks show "3".
  const count = useSharedTasks().length
  return (
    <SettingsGroup title={t('sharedTask.sharing')} testID="settings.sharing">
      <ActionInfoRow
        label={t('sharedTask.title')}
        value={count > 0 ? String(count) : undefined}
        onPress={() => push({ pathname: '/shared-session', params: { mode: 'manage' } })}
        testID="settings.sharedTasks"
      />
    </SettingsGroup>
  )
}
