/*
 * Draws one session as a pressable row: agent icon, title and age, and below them a line of detail
 * with a status mark. The session itself comes in as a prop, while its live activity is read from
 * the store by id and decides the detail, the colour of the icon and the mark. The row is
 * memoized, so it is drawn again when a prop, the activity, the theme or the language changes, not
 * whenever the list is.
 */
import { Bot, CircleAlert, CircleCheck, CircleHelp, SquareTerminal } from 'lucide-react-native'
import { memo } from 'react'
import { Pressable, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { SessionLiveActivity } from '@/sessions/store/live-activities'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { useSessionLiveActivity } from '@/sessions/store/use-session-store'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { mobileInteractionStyles } from '@/ui/interaction-styles'
import { Text } from '@/ui/text'
import { shortAge } from '../data/short-age'

interface SessionRowProps {
  session: RemoteSession
  /** Its conversation is the one in front. */
  selected: boolean
  /**
   * Swaps the row's left padding for a wider one; the divider, which sits on the body, moves in
   * with it.
   */
  indented: boolean
  /**
   * The last row has no divider below it.
   */
  isLast: boolean
  /**
   * The moment the age is counted to. The row has no clock of its own, so the age moves on only
   * when the parent passes a new value.
   */
  now: number
  /**
   * Should keep its identity between renders, or memo cannot skip the row.
   */
  onOpen: (session: RemoteSession) => void
}

/** One task: what it is about, what it does now, and whether it waits for somebody. */
export const SessionRow = memo(function SessionRow({
  session,
  selected,
  indented,
  isLast,
  now,
  onOpen,
}: SessionRowProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const activity = useSessionLiveActivity(session.id)
  const waiting = activity?.phase === 'needs-interaction'
  // The activity's own detail comes first, even while waiting; then the waiting text; then the
  // preview. An empty detail falls through as well: '' with the phase 'needs-interaction' shows
  // the waiting text. The result need not be a string, hence the checks where it is used.
  const detail = activity?.compactDetail || (waiting ? t('home.row.waiting') : session.preview)
  // Only 'cc' gets the terminal; every other kind gets the robot.
  const AgentIcon = session.agentKind === 'cc' ? SquareTerminal : Bot
  const age = shortAge(session.updatedAt, now)
  return (
    <Pressable
      accessibilityRole="button"
      aria-selected={selected || undefined}
      accessibilityLabel={[session.title, typeof detail === 'string' ? detail : '', age].filter(Boolean).join(', ')}
      onPress={() => onOpen(session)}
      testID={`home.session.${session.id}`}
      style={({ pressed }) => [
        styles.row,
        indented && styles.indented,
        selected && styles.selected,
        pressed && mobileInteractionStyles.pressed,
      ]}
    >
      <AgentIcon
        size={iconSize.lg}
        strokeWidth={iconStroke.thin}
        color={activity?.phase === 'running' ? colors.statusAccent : colors.textSecondary}
      />
      <View style={[styles.body, !isLast && styles.divided]}>
        <View style={styles.line}>
          <Text numberOfLines={1} style={styles.title}>
            {session.title}
          </Text>
          <Text style={styles.age}>{age}</Text>
        </View>
        {typeof detail === 'string' && detail ? (
          <View style={styles.line}>
            <Text numberOfLines={1} style={[styles.detail, waiting && styles.waitingDetail]}>
              {detail}
            </Text>
            <StatusMark activity={activity} />
          </View>
        ) : null}
      </View>
    </Pressable>
  )
})

/**
 * Stands at the end of the detail line, so a row without a detail has no mark either. A running
 * session has none: the accent colour of its agent icon tells that.
 */
function StatusMark({ activity }: { activity: SessionLiveActivity | null }) {
  const { colors } = useTheme()
  const icon = { size: iconSize.md, strokeWidth: iconStroke.regular }
  switch (activity?.phase) {
    case 'needs-interaction':
      return <CircleHelp {...icon} color={colors.statusAwaiting} />
    case 'completed':
      return <CircleCheck {...icon} color={colors.statusDone} />
    case 'error':
      return <CircleAlert {...icon} color={colors.statusError} />
    // Also taken when there is no activity at all.
    default:
      return null
  }
}

/**
 * Rebuilt from the palette when the theme changes. Later entries in a style array win, so indented
 * overrides the padding of row, and waitingDetail only the colour of detail. The title may shrink
 * to one cut line while the age keeps its full width. Without as const, values such as 'row' would
 * widen to string and no longer fit the style types.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, paddingLeft: spacing.lg },
    selected: { backgroundColor: colors.surfaceListExpanded },
    indented: { paddingLeft: spacing.xxl },
    body: {
      flex: 1,
      minWidth: 0,
      minHeight: 64,
      justifyContent: 'center',
      paddingRight: spacing.lg,
      paddingVertical: spacing.md,
    },
    divided: { borderBottomWidth: 1, borderBottomColor: colors.border },
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    title: { ...textStyles.subtitle, flex: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    age: { ...textStyles.footnote, flexShrink: 0, color: colors.textSecondary },
    detail: { ...textStyles.bodySmall, flex: 1, color: colors.textSecondary },
    waitingDetail: { color: colors.textPrimary },
  }) as const
