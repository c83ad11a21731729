/*
 * Renders the pressable heading of one group in the home list, with its name, the number of its
 * sessions and its computer. It holds no state: the parent passes in whether the group is
 * collapsed and is told the group's key on a press.
 */
import { ChevronDown, ChevronRight, Folder, Pin } from 'lucide-react-native'
import { Pressable } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { mobileInteractionStyles } from '@/ui/interaction-styles'
import { Text } from '@/ui/text'
import type { HomeGroup } from '../data/home-groups'

interface GroupHeaderProps {
  group: HomeGroup
  /**
   * The accessibility state reports the opposite of this value, as expanded.
   */
  collapsed: boolean
  /**
   * Takes the group's key, so one handler can serve all the headers of a list.
   */
  onToggle: (key: string) => void
}

export function GroupHeader({ group, collapsed, onToggle }: GroupHeaderProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const Chevron = collapsed ? ChevronRight : ChevronDown
  const Icon = group.kind === 'pinned' ? Pin : Folder
  // Pinned groups take a fixed label whatever their own name is. For the rest, || also catches an
  // empty name, which ?? would let through as a blank heading.
  const name = group.kind === 'pinned' ? t('home.list.pinned') : group.name || t('home.list.noProject')
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={name}
      accessibilityState={{ expanded: !collapsed }}
      onPress={() => onToggle(group.key)}
      style={({ pressed }) => [styles.row, pressed && mobileInteractionStyles.pressed]}
    >
      <Chevron size={iconSize.sm} strokeWidth={iconStroke.medium} color={colors.textSecondary} />
      <Icon size={iconSize.glyph} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      <Text numberOfLines={1} style={styles.name}>
        {name}
      </Text>
      <Text style={styles.note}>{group.sessions.length}</Text>
      <Text numberOfLines={1} style={[styles.note, styles.device]}>
        {group.deviceName}
      </Text>
    </Pressable>
  )
}

/**
 * The name may shrink and the device takes the remaining width, aligned right. That keeps the
 * count directly beside the name and not at the far edge.
 */
const createStyles = (colors: Palette) =>
  ({
    row: {
      minHeight: 44,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.xs,
      marginTop: spacing.md,
      paddingLeft: spacing.md,
      paddingRight: spacing.lg,
    },
    name: { ...textStyles.body, flexShrink: 1, marginLeft: spacing.xs, color: colors.textSecondary },
    note: { ...textStyles.footnote, marginLeft: spacing.xs, color: colors.textSecondary },
    device: { flex: 1, textAlign: 'right' },
  }) as const
