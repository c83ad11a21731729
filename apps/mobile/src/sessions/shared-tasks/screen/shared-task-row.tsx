/*
 * Renders one shared task as a row: its title, a line of detail, and the buttons its list asks
 * for. Entering and managing run through `desk.run`, while leaving is left to the handler from the
 * list. The title and the buttons are disabled while the desk is busy. The lookup of a computer's
 * name is exported for use outside the row.
 */
import { useRouter } from 'expo-router'
import { View } from 'react-native'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import type { MainWindowAction } from '@/ui/buttons/action-button'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { remoteSessionStore } from '../../store/remote-session-store'
import type { VisibleSharedTask } from '../list/visible-shared-tasks'
import type { SharedTaskDesk } from './shared-task-desk'
import { SharedTaskAction } from './shared-task-frame'

interface RowProps {
  desk: SharedTaskDesk
  task: VisibleSharedTask
  isOwn: boolean
  /**
   * Sets which buttons appear and in what order. 'leave' needs `onLeave` as well, being the one
   * action that the row doesn't carry out itself.
   */
  actions: readonly ('enter' | 'manage' | 'leave')[]
  onLeave?: () => void
}

/** One shared task in a list, with what can be done about it. */
export function SharedTaskRow({ desk, task, isOwn, actions, onLeave }: RowProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const router = useRouter()
  const { openLink } = useDeviceLinkOperations()
  const { sharedTaskId, sessionId, hostDeviceId } = task
  const busy = useStore(desk.state, (state) => state.busy)
  const guests = useStore(desk.state, ({ guestCounts }) => guestCounts[sharedTaskId])
  const hostName = useHostName(desk, hostDeviceId)
  // `reload: false` goes with work that leads to another screen; leaving and closing in the lists
  // keep the default.
  const open = () => void desk.run((isCurrent) => desk.openTask(sharedTaskId, isCurrent), { reload: false })
  const manage = () =>
    void desk.run(
      async (isCurrent) => {
        // The link to the host is awaited before the screen is pushed. That wait may outlast the
        // user's interest, so without the check after it a late answer could still move them to
        // another screen.
        await openLink(hostDeviceId)
        if (!isCurrent()) return
        // `sharedTaskViewOf` turns these into an owner's view, as both IDs are set and the mode
        // isn't 'manage', unless the device ID parses as the host of somebody else's task.
        const place = { sessionId, deviceId: hostDeviceId, expectedOwnedSharedTaskId: sharedTaskId }
        router.push({ pathname: '/shared-session', params: { ...place, mode: 'detail' } })
      },
      { reload: false },
    )
  // The `Record` type makes the compiler ask for an entry here when a new action name is added to
  // the props.
  const known: Record<RowProps['actions'][number], MainWindowAction> = {
    enter: { label: t('sharedTask.enterTask'), onPress: open, testID: `sharedTask.enter.${sharedTaskId}` },
    manage: { label: t('sharedTask.manage'), onPress: manage, testID: `sharedTask.manage.${sharedTaskId}` },
    leave: {
      label: t('sharedTask.leaveShort'),
      ...{ tone: 'danger', onPress: onLeave, testID: `sharedTask.leave.${sharedTaskId}` },
    },
  }
  // An undefined count means not known yet, which differs from 0: the row then shows a plain
  // badge. An own task on "Studio" with 2 guests reads as the computer's name, " · " and the
  // translated count for 2.
  const details = [
    isOwn ? hostName : t('sharedTask.roleGuest'),
    guests === undefined ? t('sharedTask.sharingBadge') : t('sharedTask.guestCount', { count: guests }),
  ]
  // Tapping the title does the same as 'enter', also in the owned list, where 'manage' is the one
  // button.
  return (
    <View style={styles.row} testID={`sharedTask.row.${sharedTaskId}`}>
      <Touchable accessibilityLabel={task.title} disabled={busy} onPress={open} style={styles.texts}>
        <Text numberOfLines={2} style={styles.title}>
          {task.title}
        </Text>
        <Text numberOfLines={1} style={styles.detail}>
          {details.join(' · ')}
        </Text>
      </Touchable>
      <View style={styles.actions}>
        {actions.map((name) => (
          <SharedTaskAction key={name} compact action={{ ...known[name], disabled: busy }} />
        ))}
      </View>
    </View>
  )
}

/** How the computer is called, also when the list of computers can't be read. */
export function useHostName(desk: SharedTaskDesk, hostDeviceId: string): string {
  const { t } = useTranslation()
  const name = useStore(desk.state, ({ deviceNames }) => deviceNames[hostDeviceId])
  return name || rememberedDeviceName(hostDeviceId) || t('sharedTask.hostDevice')
}

/**
 * Reads the session store at the time of the call without subscribing, so a name stored later
 * shows at the next render.
 */
export const rememberedDeviceName = (deviceId: string): string | undefined =>
  remoteSessionStore.getSessions().find((session) => session.deviceLinkDeviceId === deviceId)?.deviceLinkDeviceName

/**
 * The texts start from a width of 160 and the row may wrap, so on a narrow screen the buttons move
 * below the title instead of squeezing it.
 */
const createStyles = (colors: Palette) =>
  ({
    row: {
      flexDirection: 'row',
      flexWrap: 'wrap',
      alignItems: 'center',
      gap: spacing.sm,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.md,
    },
    texts: { flexGrow: 1, flexShrink: 1, flexBasis: 160, minHeight: 44, justifyContent: 'center' },
    title: { ...textStyles.body, fontWeight: fontWeight.medium, color: colors.textPrimary },
    detail: { ...textStyles.footnote, color: colors.textSecondary },
    actions: { flexDirection: 'row', gap: spacing.sm },
  }) as const
