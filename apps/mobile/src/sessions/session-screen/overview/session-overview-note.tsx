/*
 * Draws the state chips of a session, with a line of advice beneath them when there is one.
 * `useSessionOverview` decides both; this component just lays them out.
 */
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import type { RemoteSession } from '../../store/remote-session'
import { useSessionOverview } from './use-session-overview'

/** Says how a task stands that does not simply go on, and what can be done about it. */
export function SessionOverviewNote({ session }: { session: RemoteSession }) {
  const styles = useThemedStyles(createStyles)
  const { stateChips, actionCopy } = useSessionOverview(session)
  // The chips govern the whole note: without any, the advice is not shown either, even if
  // `actionCopy` is set.
  if (stateChips.length === 0) return null
  return (
    <View style={styles.note} testID="session.overview">
      <View style={styles.chips}>
        {stateChips.map(({ id, label }) => (
          <Text key={id} style={styles.chip}>
            {label}
          </Text>
        ))}
      </View>
      {actionCopy ? <Text style={styles.copy}>{actionCopy}</Text> : null}
    </View>
  )
}

/**
 * `overflow: 'hidden'` on the chip clips its background to the rounded corners, which a `Text` on
 * iOS does not do from `borderRadius` alone. `flexWrap` moves chips that do not fit onto another
 * row.
 */
const createStyles = (colors: Palette) =>
  ({
    note: { gap: spacing.sm, paddingTop: spacing.lg },
    chips: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm },
    chip: {
      ...textStyles.footnote,
      fontWeight: fontWeight.medium,
      color: colors.textPrimary,
      backgroundColor: colors.surfaceChip,
      paddingVertical: spacing.xs,
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
      overflow: 'hidden',
    },
    copy: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
