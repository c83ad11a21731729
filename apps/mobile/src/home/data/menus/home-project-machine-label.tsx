/*
 * Draws a project's computer as an icon with an optional name; a disconnected one gets another
 * icon, and that icon is dimmed.
 */
import { MonitorOff, MonitorSmartphone } from 'lucide-react-native'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import type { HomeProjectMachineIdentity } from '../list/project-machines'

/** A project's computer at the end of its header, and whether it can be reached. */
export function HomeProjectMachineLabel({ displayLabel, disconnected, hideLabel }: HomeProjectMachineIdentity) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Shape and opacity both tell the state, so it can still be read when hideLabel removes the
  // name.
  const Icon = disconnected ? MonitorOff : MonitorSmartphone
  return (
    <View style={styles.machine}>
      <View style={disconnected && styles.away}>
        <Icon size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      </View>
      {hideLabel ? null : (
        <Text numberOfLines={1} style={styles.label}>
          {displayLabel}
        </Text>
      )}
    </View>
  )
}

/**
 * The block takes at most 45% of its parent's width and does not give way to its neighbours.
 * Inside it the label may shrink, so a long name is cut to one line while the icon keeps its size.
 */
const createStyles = (colors: Palette) =>
  ({
    machine: { maxWidth: '45%', flexShrink: 0, flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
    away: { opacity: 0.75 },
    label: { ...textStyles.caption, flexShrink: 1, color: colors.textSecondary },
  }) as const
