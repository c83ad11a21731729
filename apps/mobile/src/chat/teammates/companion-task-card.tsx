/*
 * Shows a task that was handed over, with its title, its state and the state of its pull request.
 * The child session, looked up by device and id, supplies what is current; the task's meta fills
 * in while that is missing. From both, together with ended, the card derives one live or resting
 * state, which feeds the status mark and the text. A touch opens the child session once it is
 * there.
 */
import { ChevronRight } from 'lucide-react-native'
import { StyleSheet, View } from 'react-native'
import type { BotCollaborationMeta } from 'tamber-shared/bot-groups/collaboration-meta'
import { useTranslation } from '@/i18n/use-translation'
import { readText } from '@/lib/read-record'
import { prStatusVisual } from '@/sessions/conversation-view/pr-status-visual'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { Text } from '@/ui/text/text'
import { TaskStatusMark } from './task-status-mark'
import { useCompanionTaskSession } from './use-companion-task-session'

interface TaskCardProps {
  deviceId: string
  parentSessionId: string
  meta: BotCollaborationMeta
  /** How it ended, where that is known; its session alone doesn't say. */
  ended?: 'completed' | 'failed' | 'cancelled' | 'timed-out'
}

/** A task that one companion handed to another, as it stands now. A touch opens it. */
export function CompanionTaskCard({ deviceId, meta, ended }: TaskCardProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const push = useGuardedPush()
  // A task may not have a session yet. The hook still has to be called then, so it gets an empty
  // id.
  const sessionId = meta.childSessionId ?? ''
  const { session, running, waiting, originConflict } = useCompanionTaskSession(deviceId, sessionId)
  // A known ending outranks what the session reports, and waiting outranks running when both hold.
  const live = ended ? null : waiting ? 'waiting' : running ? 'running' : null
  // Used when nothing is live. A session at hand that neither runs nor waits counts as completed;
  // an id whose session isn't at hand counts as started.
  const rest = ended ?? (session ? 'completed' : 'started')
  // A task without a session id and with nothing live reads as queued. For example, with an id, a
  // loaded session at rest and no ended, live is null and rest is 'completed', which gives
  // groupChat.task.state.completed.
  const stateText = t(
    live ? `groupChat.task.live.${live}` : sessionId ? `groupChat.task.state.${rest}` : 'groupChat.task.live.queued',
  )
  // The session's own title comes first; an empty or absent one gives way to the objective the
  // task was given.
  const title = readText(session?.title) || meta.objective
  const prState = readText(session?.prStatus)
  // Computed even without a pull request state, but the icon is drawn only where prState has text.
  const { Icon, color } = prStatusVisual(prState, colors)
  // Governs both the touch and the chevron, so the card doesn't hint at a way in that is closed. A
  // session with a conflicting origin is still used for title and state, but can't be opened from
  // here.
  const canOpen = session !== null && !originConflict
  const open = () => push({ pathname: '/sessions/[sessionId]', params: { sessionId, deviceId } })
  // The label joins title and state, so a screen reader hears both at once, though they stand on
  // separate lines.
  return (
    <Touchable
      accessibilityLabel={`${title} · ${stateText}`}
      disabled={!canOpen}
      disabledStyle={null}
      onPress={open}
      style={styles.card}
      testID="companion.taskCard"
    >
      <View style={styles.texts}>
        <Text numberOfLines={1} style={styles.eyebrow}>
          {t('groupChat.task.handedTo', { name: meta.toBotName || meta.fromBotName })}
        </Text>
        <Text numberOfLines={2} style={styles.title}>
          {title}
        </Text>
        <View style={styles.line}>
          <TaskStatusMark status={live ?? rest} />
          <Text numberOfLines={1} style={[styles.state, live === 'waiting' && { color: colors.statusAwaiting }]}>
            {stateText}
          </Text>
          {prState ? <Icon size={iconSize.sm} strokeWidth={iconStroke.regular} color={color} /> : null}
        </View>
      </View>
      {canOpen ? (
        <ChevronRight size={iconSize.glyph} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
      ) : null}
    </Touchable>
  )
}

/**
 * The text column takes the room beside the chevron, and minWidth 0 lets it shrink below its
 * content so that long titles wrap and are cut. The card fills its row up to 440.
 */
const createStyles = (colors: Palette) =>
  ({
    card: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      alignSelf: 'stretch',
      maxWidth: 440,
      minHeight: 44,
      padding: spacing.md,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    texts: { flex: 1, minWidth: 0 },
    eyebrow: { ...textStyles.caption, color: colors.textSecondary },
    title: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary },
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
    state: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
