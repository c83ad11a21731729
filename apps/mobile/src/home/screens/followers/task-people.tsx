/*
 * Shows up to two centred lines for a task: the teammate that began it and the bots that follow
 * it. The creator is parsed from the session itself, while the followers come from a hook that
 * watches the resource cache. Either line is left out when it has nobody to name, so the component
 * may render nothing.
 */
import type { ReactNode } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { RemoteSession } from '@/sessions/store/remote-session'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { parseTaskTeammate } from '../../data/tasks/task-teammates'
import { TaskCreatorMark, TaskFollowMark } from './task-marks'
import { taskFollowerNames, useTaskFollowers } from './use-task-followers'

/** Which teammate began a task, and which ones follow it. */
export function TaskPeople({ session }: { session: RemoteSession }) {
  const { t, language } = useTranslation()
  const followers = useTaskFollowers(session)
  // A session without a usable creator gives a falsy value here, and the first line is dropped.
  const creator = parseTaskTeammate(session.taskTeammate)
  const deviceId = session.deviceLinkDeviceId ?? ''
  return (
    <>
      {creator ? (
        <Line text={t('devices.companions.startedBy', { name: creator.name })}>
          <TaskCreatorMark teammate={creator} deviceId={deviceId} testID="task.creator" />
        </Line>
      ) : null}
      {followers.length > 0 ? (
        <Line text={t('devices.companions.followedBy', { names: taskFollowerNames(followers, language) })}>
          {followers.slice(0, MAX_MARKS).map((follower) => (
            <TaskFollowMark key={follower.key} follower={follower} testID={`task.follower.${follower.item.ref.id}`} />
          ))}
        </Line>
      ) : null}
    </>
  )
}

/**
 * Limits the pictures, not the names: with five followers the line shows three avatars, and its
 * text still lists all five.
 */
const MAX_MARKS = 3

/**
 * The text is held to one line and may shrink, so a long list of names is cut off before it pushes
 * the avatars out.
 */
function Line({ text, children }: { text: string; children: ReactNode }) {
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.line}>
      {children}
      <Text numberOfLines={1} style={styles.text}>
        {text}
      </Text>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    line: {
      flexDirection: 'row',
      alignItems: 'center',
      justifyContent: 'center',
      gap: spacing.xs,
      paddingTop: spacing.md,
    },
    text: { ...textStyles.footnote, flexShrink: 1, color: colors.textSecondary },
  }) as const
