/*
 * Shows a joined task with its people and two actions, entering and leaving. Everything comes from
 * the desk: its state supplies detail and busy, and both actions go through desk.run, which hands
 * them an isCurrent check. Leaving asks first, with the same wording as useLeaveSharedTask.
 */
import { useRouter } from 'expo-router'
import { View } from 'react-native'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { spacing } from '@/theme/tokens'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { InfoRow } from '@/ui/settings-rows/settings-rows'
import { leaveConfirmation } from '../access/use-leave-shared-task'
import { useSharedTaskConfirmation } from '../access/use-shared-task-confirmation'
import { People } from './people'
import type { SharedTaskDesk } from './shared-task-desk'
import { SharedTaskAction } from './shared-task-frame'

/** A task of somebody else, in which the user takes part. */
export function GuestTask({ desk }: { desk: SharedTaskDesk }) {
  const { t } = useTranslation()
  const router = useRouter()
  const { user } = useAuth()
  const { confirm, dialog } = useSharedTaskConfirmation()
  const busy = useStore(desk.state, (state) => state.busy)
  const detail = useStore(desk.state, ({ share }) => share?.detail ?? null)
  // Has to stay below the hooks, because React needs the same hooks in the same order on each
  // render, with or without a detail.
  if (!detail) return <RemoteListSyncingPlaceholder />
  // Works with the detail of the render in which the button was pressed, so the task that is left
  // is the one asked about, even if the desk's state changes while the question is open.
  const leave = async () => {
    if (!(await confirm(leaveConfirmation(t)))) return
    await desk.run(
      async (isCurrent) => {
        await desk.leave(detail, isCurrent)
        // Skipped when the run is no longer current by the time leaving is done. replace takes
        // this screen out of the history, so going back doesn't lead to a task the user has left.
        if (isCurrent()) router.replace('/devices')
      },
      { reload: false },
    )
  }
  const open = () => void desk.run((isCurrent) => desk.openTask(detail.sharedTaskId, isCurrent), { reload: false })
  return (
    <>
      <SettingsGroup>
        <InfoRow label={detail.title} value={t('sharedTask.sharingBadge')} testID="sharedTask.task" />
      </SettingsGroup>
      <People detail={detail} accountId={user?.id ?? ''} />
      <View style={{ gap: spacing.sm }}>
        <SharedTaskAction
          action={{
            label: t('sharedTask.enterTask'),
            ...{ tone: 'primary', disabled: busy, onPress: open, testID: 'sharedTask.enter' },
          }}
        />
        <SharedTaskAction
          action={{
            label: t('sharedTask.leave'),
            ...{ tone: 'danger', disabled: busy, onPress: () => void leave(), testID: 'sharedTask.leave' },
          }}
        />
      </View>
      {dialog}
    </>
  )
}
