/*
 * Shows tasks inside a group conversation, either as a live card that is tied to a session on a
 * computer or as a plain card with title, state and summary. A task that was handed on gets the
 * live card when the user owns it and its session can be named. Other tasks, and sessions at work
 * for somebody in the group, share the plain card, and their callers word the state for it.
 */
import { ListChecks } from 'lucide-react-native'
import { StyleSheet, View } from 'react-native'
import type { BotGroupLiveTask, BotGroupTask } from 'tamber-shared/bot-groups/task-cards'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { CompanionTaskCard } from '../teammates/companion-task-card'

interface TaskCardProps {
  task: BotGroupTask
  /** The task is the user's: their computer can be asked about it. */
  owned: boolean
  /**
   * Without it even the user's own task falls back to the plain card.
   */
  deviceId?: string
}

/** A task that a bot has handed on. */
export function BotGroupTaskCard({ task, owned, deviceId }: TaskCardProps) {
  const { t } = useTranslation()
  const { meta, state, title, summary } = task
  // All three are needed: ownership, a computer to ask and the parent session to ask about.
  // "started" and "waiting" are passed on as not ended; any other state is handed over as the way
  // the task ended.
  if (owned && deviceId && meta.parentSessionId)
    return (
      <View testID="botGroup.task.live">
        <CompanionTaskCard
          {...{ deviceId, meta }}
          parentSessionId={meta.parentSessionId}
          ended={state === 'started' || state === 'waiting' ? undefined : state}
        />
      </View>
    )
  // A summary is passed on just while the task waits. In other states the empty text makes the
  // plain card leave that line out.
  return (
    <PlainTask title={title} state={t(`groupChat.task.state.${state}`)} summary={state === 'waiting' ? summary : ''} />
  )
}

/** A session at work for somebody in the group. */
export function BotGroupLiveTaskCard({ task }: { task: BotGroupLiveTask }) {
  const { t } = useTranslation()
  const { title, botName, state, summary } = task
  // "idle" is worded as completed, while the other states keep their names. The result becomes
  // part of a translation key, so a new state needs an entry here and a text to go with it.
  const live = { running: 'running', waiting: 'waiting', idle: 'completed', failed: 'failed' }[state]
  return <PlainTask title={title} state={`${botName} · ${t(`groupChat.task.live.${live}`)}`} summary={summary} />
}

/**
 * The card is a single accessible element, announced by its title and state. An empty or missing
 * summary adds no line, so no gap is left below the state.
 */
function PlainTask({ title, state, summary }: { title: string; state: string; summary: string | undefined }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  return (
    <View accessible accessibilityLabel={`${title} · ${state}`} style={styles.card} testID="botGroup.task">
      <ListChecks size={iconSize.glyph} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      <View style={styles.texts}>
        <Text numberOfLines={2} style={styles.title}>
          {title}
        </Text>
        <Text style={styles.state}>{state}</Text>
        {summary ? <Text style={styles.state}>{summary}</Text> : null}
      </View>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    card: {
      flexDirection: 'row',
      gap: spacing.md,
      alignSelf: 'stretch',
      maxWidth: 440,
      padding: spacing.md,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    texts: { flex: 1, minWidth: 0 },
    title: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary },
    state: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
