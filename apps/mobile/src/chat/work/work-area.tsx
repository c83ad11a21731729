/*
 * Shows the bots at work in a group chat as a list of rows, with one stop control under the last
 * of them. The speakers of a running round are matched with their remote targets, which supply the
 * device, bot id and session that a row needs, and then with the presence of those devices.
 * Speakers, hosts and reachability are parallel lists joined by index, so they must keep the same
 * order and length. A row also gets the plan step its bot is on, and the stop control asks for a
 * scope only if the group allows that choice.
 */
import { useIsFocused } from 'expo-router'
import { View } from 'react-native'
import type { BotGroupChatData, BotGroupSpeaker } from 'tamber-shared/bot-groups/chat-data'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLinkState } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { Text } from '@/ui/text/text'
import type { IdentityFor } from '../faces/group-identities'
import { BotGroupMenu } from '../menu/bot-group-menu'
import { useRemoteTargets } from './remote-targets'
import { BotGroupSpeakerRow, type SpeakerRowProps } from './speaker-row'

interface WorkAreaProps {
  group: BotGroupChatData
  /**
   * Stands in as the host of a speaker for whom no remote target is known.
   */
  deviceId: string
  online: boolean
  identityFor: IdentityFor
  /**
   * Without this handler the rows appear with no stop control at all.
   */
  onStop?: (scope?: 'all') => void
  stopping?: boolean
  onError(text: string | null): void
}

/** Who is at work now, as far as the bot still belongs to the group. */
export const shownSpeakers = ({ round, members }: Pick<BotGroupChatData, 'round' | 'members'>): BotGroupSpeaker[] =>
  round.status === 'running'
    ? round.speakers.filter(({ botId }) => members.some((member) => member.botId === botId))
    : []

/** The bots at work, each with what it does, and one way to stop them. */
export function BotGroupWorkArea(props: WorkAreaProps) {
  const { group, deviceId, online, identityFor, onStop, stopping = false, onError } = props
  const { accountGeneration } = useAuth()
  // The lookup is switched on only while the screen is in focus and the device online; the result
  // may be undefined, hence the optional calls below.
  const targets = useRemoteTargets(group, deviceId, useIsFocused() && online)
  const speakers = shownSpeakers(group)
  const hosts = speakers.map(({ executionId }) => targets?.get(executionId ?? '')?.deviceId ?? deviceId)
  // Only an explicit `false` makes a host unreachable, so a device whose presence is still unknown
  // counts as reachable.
  const reach = useDeviceLinkState(({ getPresenceAvailability }) =>
    hosts.map((host) => getPresenceAvailability(host) !== false),
  )
  // This return has to stay below the hooks, which must run in the same order on every render,
  // also when nobody is at work.
  if (speakers.length === 0) return null
  return (
    <View style={{ gap: spacing.lg }} testID="botGroup.work">
      {speakers.map((speaker, at) => {
        const { botId, executionId, activity } = speaker
        const member = group.members.find((one) => one.botId === botId)
        // A member without the `isOwned` flag, or one that isn't found, is treated as the user's
        // own.
        const isForeign = member?.isOwned === false
        const target = targets?.get(executionId ?? '')
        const identity = identityFor(botId, member?.name ?? '')
        const host = hosts[at] ?? ''
        // A foreign bot gets no session, even if its speaker or target names one, and doesn't
        // reveal its waiting. Where there is a target, its bot id replaces the one in the
        // identity, to match the device the row talks to. With three speakers, only the row at
        // index 2 carries the stop control.
        const row: SpeakerRowProps = {
          ...{ deviceId: host, activity, executionId, groupId: group.id, onError },
          identity: target ? { ...identity, botId: target.botId } : identity,
          sessionId: isForeign ? null : (speaker.sessionId ?? target?.sessionId ?? null),
          online: online && host !== '' && reach[at] !== false,
          executionStatus: speaker.executionStatus,
          stopping: speaker.stopping === true,
          startedAt: speaker.startedAt,
          revealWaiting: !isForeign,
          workStep: workStepOf(group, speaker),
          footer:
            online && onStop && at === speakers.length - 1 ? (
              <StopControl {...{ group, speakers, stopping, onStop }} />
            ) : null,
        }
        // A change of account, group, device or execution gives a new key, so React mounts a fresh
        // row and no state carries over. Before there is an execution id, bot and activity
        // together tell the rows apart.
        const key = [accountGeneration, group.id, deviceId, executionId ?? `${botId}:${activity}`].join('\n')
        return (
          <RowBoundary key={key} of={speaker}>
            <BotGroupSpeakerRow {...row} />
          </RowBoundary>
        )
      })}
    </View>
  )
}

const isBusyWithStep = ({ activity, stopping, executionStatus }: BotGroupSpeaker) =>
  activity === 'step' && !stopping && executionStatus !== 'queued' && executionStatus !== 'stopping'

/** The step of the running plan that this speaker works on, when there is no doubt about it. */
function workStepOf({ plans = [], round }: BotGroupChatData, speaker: BotGroupSpeaker): SpeakerRowProps['workStep'] {
  if (!isBusyWithStep(speaker)) return
  // The speaker counts itself here, so 1 means that no other busy entry belongs to the same bot.
  const isOnlyOne = round.speakers.filter((one) => one.botId === speaker.botId && isBusyWithStep(one)).length === 1
  for (const { status, kind, steps, currentStep } of plans) {
    if (status !== 'running' || kind === 'talk') continue
    // `currentStep` is matched against a step's own position, not its index in the array.
    const step = steps.find(({ position }) => position === currentStep)
    if (step?.status !== 'running' || step.botId !== speaker.botId) continue
    // A step that names its execution belongs to that one alone. Without a name the bot decides,
    // but only if it is busy once: with two busy entries neither row shows the step.
    const isIts = step.executionId ? step.executionId === speaker.executionId : isOnlyOne
    // Positions count from zero: position 2 in a plan of four steps becomes 3 of 4.
    if (isIts) return { position: step.position + 1, total: steps.length, task: step.task }
  }
}

interface StopProps {
  group: BotGroupChatData
  speakers: readonly BotGroupSpeaker[]
  stopping: boolean
  onStop(scope?: 'all'): void
}

function StopControl({ group, speakers, stopping, onStop }: StopProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // One speaker who is not yet stopping keeps the control enabled. `every` would be true for an
  // empty list, but the control is only rendered inside a speaker's row.
  const isStopping = stopping || speakers.every((speaker) => speaker.stopping || speaker.executionStatus === 'stopping')
  // Both ways to stop share this button: the direct one passes its action, the menu receives the
  // function as its child.
  const face = (open?: () => void) => (
    <Touchable
      accessibilityLabel={t('groupChat.composer.stop')}
      accessibilityState={{ busy: isStopping }}
      disabled={isStopping}
      onPress={open}
      style={styles.stop}
      testID="botGroup.work.stop"
    >
      <Text style={styles.stopText}>{t(isStopping ? 'groupChat.speaking.stopping' : 'groupChat.progress.stop')}</Text>
    </Touchable>
  )
  // The menu needs all three conditions; otherwise a press stops at once, without a scope. The
  // wrapping arrow keeps any argument of the press from being taken for the scope.
  if (!(group.supportsScopedStop && group.canStopAll && group.round.othersActive)) return face(() => onStop())
  return (
    <BotGroupMenu
      title={t('groupChat.progress.stop')}
      accessibilityLabel={t('groupChat.composer.stop')}
      disabled={isStopping}
      sections={[
        {
          id: 'scope',
          options: [
            { id: 'mine', title: t('groupChat.progress.stopMine') },
            {
              ...{ id: 'all', title: t('groupChat.progress.stopAll'), subtitle: t('groupChat.progress.stopAllHint') },
              destructive: true,
            },
          ],
        },
      ]}
      onSelect={(id) => (id === 'all' ? onStop('all') : onStop())}
      testID="botGroup.work.stopMenu"
    >
      {face}
    </BotGroupMenu>
  )
}

/**
 * `as const` keeps values such as 'flex-start' as literal types; they would widen to plain strings
 * without it.
 */
const createStyles = (colors: Palette) =>
  ({
    stop: { minWidth: 48, minHeight: 44, alignSelf: 'flex-start', justifyContent: 'center' },
    stopText: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.destructive },
  }) as const
