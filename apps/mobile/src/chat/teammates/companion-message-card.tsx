/*
 * Chooses how a message about companions' work appears in a conversation. CompanionMessageCard
 * wraps Content in a row boundary, and Content branches on the message's companion data: a task
 * request or a task result goes to its own card, other task messages become a plain line, and what
 * is not a task becomes a pill for a private message. The pill finds the other companion by device
 * and id and leads to the direct thread. No state is kept here; everything shown comes from props
 * and hooks.
 */
import { ChevronRight, Megaphone } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { StyleSheet, View } from 'react-native'
import type { BotCollaborationMeta, BotDelegationResult } from 'tamber-shared/bot-groups/collaboration-meta'
import { useIsDeviceWithinReach } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { resolveRemoteText } from '@/resources/remote-text'
import { useRememberedTeammate } from '@/resources/use-remembered-teammate'
import type { NormalizedMessage } from '@/sessions/conversation/messages/normalized-message'
import type { BotDirectMessageMeta } from '@/sessions/presentation/messages/bot-direct-message-meta'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { Text } from '@/ui/text/text'
import { CompanionTaskCard } from './companion-task-card'
import { RemoteCompanionAvatar } from './remote-companion-avatar'
import { CompanionTaskResultCard } from './task-result-card'

interface CardProps {
  /**
   * Passed on to the request card alone; a result card gets its meta instead.
   */
  message: NormalizedMessage
  deviceId: string
  /** How the task ended that it tells of. */
  ended?: BotDelegationResult['status']
  /**
   * Handed in by the caller and used by the result card alone.
   */
  renderMarkdown(text: string): ReactNode
}

/** What a companion did with others, in the conversation with it. */
export function CompanionMessageCard(props: CardProps) {
  // Content is a component of its own so that whatever it throws while rendering, its hooks
  // included, arises below the boundary and not beside it.
  return (
    <RowBoundary of={props.message.key}>
      <Content {...props} />
    </RowBoundary>
  )
}

function Content({ message, deviceId, ended, renderMarkdown }: CardProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { companion, source } = message
  const parentSessionId = source.sessionId ?? ''
  // The hooks stand above this return because React needs them to run in the same order on each
  // render, also for a message without companion data.
  if (!companion) return null
  // The guard narrows to tasks alone, so the compiler can't tell what the remaining kinds carry.
  // The cast treats each of them as a direct message; a new kind needs its own branch before this
  // one.
  if (!isTask(companion))
    return <CompanionPrivateTrace deviceId={deviceId} meta={companion.meta as BotDirectMessageMeta} />
  const { meta } = companion
  if (meta.role === 'delegation-request') return <CompanionTaskCard {...{ deviceId, parentSessionId, meta, ended }} />
  if (meta.role === 'delegation-result') return <CompanionTaskResultCard {...{ meta, deviceId, renderMarkdown }} />
  // Reached by a task message that is neither request nor result. It says that a message was sent,
  // without its content and without a touch target.
  return (
    <View style={styles.line} testID="companion.taskMessageTrace">
      <Megaphone size={iconSize.xs} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
      <Text style={styles.trace}>{t('devices.companions.messageSent')}</Text>
    </View>
  )
}
type Companion = NonNullable<NormalizedMessage['companion']>
const isTask = (companion: Companion): companion is { kind: 'task'; meta: BotCollaborationMeta } =>
  companion.kind === 'task'

/** One companion wrote to another. */
export function CompanionPrivateTrace({ deviceId, meta }: { deviceId: string; meta: BotDirectMessageMeta }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t, language } = useTranslation()
  const push = useGuardedPush()
  const online = useIsDeviceWithinReach(deviceId)
  const { threadId, viewerBotId, peerBotId, peerBotName, direction } = meta
  const peer = useRememberedTeammate(deviceId, peerBotId)
  // With || an empty title also falls through to the next name. A peer not known here but named
  // "Ada" in the meta shows as "Ada"; with no name there either, its id stands in.
  const name = resolveRemoteText(peer?.display.title, language) || peerBotName || peerBotId
  // The thread is opened from the side of viewerBotId, while the picture and name belong to the
  // peer.
  const open = () =>
    push({ pathname: '/companions/direct/[threadId]', params: { deviceId, threadId, botId: viewerBotId } })
  // Without a known peer the picture is left out, but the pill still names the other side and
  // still opens. Any direction but 'sent' reads as received.
  return (
    <Touchable hitSlop={6} onPress={open} style={styles.pill} testID="companion.privateTrace">
      {peer ? (
        <RemoteCompanionAvatar framed avatar={peer.display.avatar} {...{ deviceId, name, online }} size={20} />
      ) : null}
      <Text numberOfLines={1} style={styles.pillText}>
        {t(`devices.companions.${direction === 'sent' ? 'sentTo' : 'receivedFrom'}`, { name })}
      </Text>
      <ChevronRight size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
    </Touchable>
  )
}

/**
 * The pill takes the width of its content up to the full row. Its text may shrink, so a long name
 * is cut to one line and leaves room for the chevron.
 */
const createStyles = (colors: Palette) =>
  ({
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
    trace: { ...textStyles.footnote, flexShrink: 1, color: colors.textSecondary },
    pill: {
      flexDirection: 'row',
      alignItems: 'center',
      alignSelf: 'flex-start',
      gap: spacing.sm,
      maxWidth: '100%',
      minHeight: 32,
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    pillText: { ...textStyles.footnote, flexShrink: 1, color: colors.textPrimary },
  }) as const
