/*
 * Switches between the tasks the user shares and those joined from others, and starts joining,
 * leaving and closing them. The lists come from the desk's store, while the chosen tab and the
 * open join dialog are local state. Leaving and closing ask for confirmation first and then go
 * through `desk.run`.
 */
import { useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { MainWindowOptionButton, SegmentTrack } from '@/ui/buttons/choice-buttons'
import { MainWindowEmptyState, RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { leaveConfirmation } from '../access/use-leave-shared-task'
import { useSharedTaskConfirmation } from '../access/use-shared-task-confirmation'
import type { VisibleSharedTask } from '../list/visible-shared-tasks'
import { JoinDialog } from './join-dialog'
import type { SharedTaskDesk } from './shared-task-desk'
import { SharedTaskAction } from './shared-task-frame'
import { rememberedDeviceName, SharedTaskRow } from './shared-task-row'

/** All that the user shares and all that others share with them. */
export function SharedTaskLists({ desk }: { desk: SharedTaskDesk }) {
  const { t } = useTranslation()
  // Null until the user picks a tab or joins a task, and so long the tab follows the data. With 0
  // owned and 2 joined the joined tab shows; with 1 owned and 2 joined, the owned one.
  const [chosen, setChosen] = useState<'owned' | 'joined' | null>(null)
  const [isJoining, setJoining] = useState(false)
  const { owned, joined, listsLoaded, busy, justJoined } = useStore(desk.state)
  // Whoever shares nothing came for what others share.
  const shown = chosen ?? (owned.length === 0 && (joined.length > 0 || justJoined) ? 'joined' : 'owned')
  // Until `listsLoaded` a placeholder takes the place of both lists, because an array that is
  // still empty would read as "nothing shared".
  return (
    <>
      <SegmentTrack>
        {(['owned', 'joined'] as const).map((list) => (
          <MainWindowOptionButton
            key={list}
            variant="segmented"
            density="default"
            accessibilityRole="tab"
            label={t(`sharedTask.${list}Tab`)}
            selected={shown === list}
            onPress={() => setChosen(list)}
            testID={`sharedTask.${list}Tab`}
          />
        ))}
      </SegmentTrack>
      {listsLoaded ? (
        shown === 'owned' ? (
          <OwnedTasks desk={desk} tasks={owned} />
        ) : (
          <JoinedTasks desk={desk} tasks={joined} />
        )
      ) : (
        <RemoteListSyncingPlaceholder />
      )}
      <SharedTaskAction
        action={{
          label: t('sharedTask.join'),
          ...{ tone: 'primary', disabled: busy, onPress: () => setJoining(true), testID: 'sharedTask.join' },
        }}
      />
      {isJoining ? (
        <JoinDialog
          desk={desk}
          onClose={() => setJoining(false)}
          onJoined={() => {
            setJoining(false)
            // Chosen outright, since somebody who also owns tasks would otherwise stay on the
            // owned tab and not see the one just joined.
            setChosen('joined')
          }}
        />
      ) : null}
    </>
  )
}

interface ListProps {
  desk: SharedTaskDesk
  tasks: readonly VisibleSharedTask[]
}

function OwnedTasks({ desk, tasks }: ListProps) {
  const { t } = useTranslation()
  const { confirm, dialog } = useSharedTaskConfirmation()
  const busy = useStore(desk.state, (state) => state.busy)
  // This early return has to stay below the hooks: React needs the same hooks in the same order
  // when the list becomes empty or fills again.
  if (tasks.length === 0) {
    return (
      <MainWindowEmptyState
        style={{ paddingHorizontal: 0 }}
        title={t('sharedTask.noneOwned')}
        copy={t('sharedTask.notSharedBody')}
      />
    )
  }
  // Works on the `tasks` of the render in which the button was pressed. The question and the call
  // to `desk.closeAll` use the same array, so a task that turns up while the question is open is
  // neither named nor passed on.
  const closeAll = async () => {
    const { deviceNames } = desk.state.get()
    // `||` rather than `??`, so that an empty name also falls through to the remembered one and
    // then to the general word for a computer.
    const hostOf = ({ hostDeviceId: id }: VisibleSharedTask) =>
      deviceNames[id] || rememberedDeviceName(id) || t('sharedTask.hostDevice')
    // One line for each task, such as "Fix login · Studio", so the user sees which tasks the count
    // on the button stands for.
    const lines = tasks.map((task) => `${task.title} · ${hostOf(task)}`).join('\n')
    const agreed = await confirm({
      title: t('sharedTask.closeAllTitle'),
      message: [t('sharedTask.closeAllBody'), lines, t('sharedTask.closeAllScopeNote')].join('\n\n'),
      cancelLabel: t('sharedTask.closeAllKeep'),
      confirmLabel: t('sharedTask.closeAllAction', { count: tasks.length }),
      ...{ destructive: true, cancelable: true },
    })
    // `desk.run` supplies `isCurrent`, with which the work can tell after a wait whether it is
    // still wanted.
    if (agreed) await desk.run((isCurrent) => desk.closeAll(tasks, isCurrent))
  }
  return (
    <>
      <SettingsGroup testID="sharedTask.ownedList">
        {tasks.map((task) => (
          <SharedTaskRow key={task.sharedTaskId} desk={desk} task={task} isOwn actions={['manage']} />
        ))}
      </SettingsGroup>
      <SharedTaskAction
        action={{
          label: t('sharedTask.closeAllAction', { count: tasks.length }),
          ...{ tone: 'danger', disabled: busy, onPress: () => void closeAll(), testID: 'sharedTask.closeAll' },
        }}
      />
      {dialog}
    </>
  )
}

function JoinedTasks({ desk, tasks }: ListProps) {
  const { t } = useTranslation()
  const { confirm, dialog } = useSharedTaskConfirmation()
  if (tasks.length === 0) {
    return (
      <MainWindowEmptyState
        style={{ paddingHorizontal: 0 }}
        title={t('sharedTask.noneJoined')}
        copy={t('sharedTask.joinBody')}
      />
    )
  }
  // A refusal ends here without touching the desk. The row can't leave by itself, so this is
  // handed to it as `onLeave`.
  const leave = async (task: VisibleSharedTask) => {
    if (await confirm(leaveConfirmation(t))) await desk.run((isCurrent) => desk.leave(task, isCurrent))
  }
  // Guests get no 'manage', since that action in the row opens the session from the owner's side.
  return (
    <>
      <SettingsGroup testID="sharedTask.joinedList">
        {tasks.map((task) => (
          <SharedTaskRow
            key={task.sharedTaskId}
            {...{ desk, task }}
            isOwn={false}
            actions={['enter', 'leave']}
            onLeave={() => void leave(task)}
          />
        ))}
      </SettingsGroup>
      {dialog}
    </>
  )
}
