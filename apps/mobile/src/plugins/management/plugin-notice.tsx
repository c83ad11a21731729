/*
 * Draws a short notice with an icon, a title, an optional detail and buttons. The number of
 * actions decides the layout: a single button stands beside the title, several go in a row of
 * their own below. The compact form drops the card's ground and border and outlines its buttons
 * instead.
 */
import { CircleAlert, Info, WifiOff } from 'lucide-react-native'
import { StyleSheet, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'

/**
 * The label is both the visible text and what a screen reader says.
 */
export interface PluginNoticeAction {
  label: string
  /**
   * Also serves as the React key. Actions without one are told apart by their label, so those
   * labels must differ within a notice.
   */
  testID?: string
  disabled?: boolean
  onPress: () => void
}
export interface PluginNoticeProps {
  title: string
  detail?: string
  /**
   * Picks the symbol; only 'warning' changes its colour as well. Left out, it is 'info'.
   */
  icon?: 'info' | 'warning' | 'offline'
  /** Without a ground of its own, among other things. */
  compact?: boolean
  testID?: string
  actions?: readonly PluginNoticeAction[]
}
const ICONS = { info: Info, warning: CircleAlert, offline: WifiOff }

/** What the user should know of a plugin now, and what they can do about it. */
export function PluginNotice({
  title,
  detail,
  icon = 'info',
  compact = false,
  testID,
  actions = [],
}: PluginNoticeProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const Icon = ICONS[icon]
  // With one action the button shares the title row, with two or more they move below, and with
  // none neither place is drawn.
  const isAlone = actions.length === 1
  // Built once and placed in one of two spots further down; the two conditions exclude each other,
  // so no button appears twice. Later styles win, which lets the compact outline replace the
  // chip's background.
  const buttons = actions.map((action) => (
    <Touchable
      key={action.testID ?? action.label}
      accessibilityLabel={action.label}
      disabled={action.disabled}
      onPress={action.onPress}
      testID={action.testID}
      style={[styles.button, isAlone && styles.besideTitle, compact && styles.outlined]}
    >
      <Text numberOfLines={2} style={styles.buttonLabel}>
        {action.label}
      </Text>
    </Touchable>
  ))
  // The polite live region has Android's screen reader announce changed text once it has finished
  // speaking, without cutting in.
  return (
    <View accessibilityLiveRegion="polite" style={compact ? styles.compact : styles.card} testID={testID}>
      <View style={[styles.titleRow, compact && styles.wrapping]}>
        <Icon
          size={iconSize.md}
          strokeWidth={iconStroke.regular}
          color={icon === 'warning' ? colors.warningFg : colors.textSecondary}
          style={{ flexShrink: 0 }}
        />
        <View style={styles.words}>
          <Text style={styles.title}>{title}</Text>
          {detail ? <Text style={styles.detail}>{detail}</Text> : null}
        </View>
        {isAlone ? buttons : null}
      </View>
      {actions.length > 1 ? <View style={styles.actions}>{buttons}</View> : null}
    </View>
  )
}

/**
 * The lone button takes at most 48% of the row and the words keep a width of at least 120, so
 * neither squeezes the other out. In the compact form the row may wrap, and a button that no
 * longer fits beside the words moves to the next line. The height of 44 keeps buttons easy to hit
 * even with a short label.
 */
const createStyles = (colors: Palette) =>
  ({
    card: {
      gap: spacing.sm,
      padding: spacing.md,
      paddingLeft: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    compact: { gap: spacing.sm, paddingVertical: spacing.xs },
    titleRow: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, minHeight: 44 },
    wrapping: { flexWrap: 'wrap' },
    words: { flex: 1, minWidth: 120, gap: 2 },
    title: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary },
    detail: { ...textStyles.footnote, color: colors.textSecondary },
    actions: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm },
    button: {
      minHeight: 44,
      justifyContent: 'center',
      paddingHorizontal: spacing.lg,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    besideTitle: { maxWidth: '48%', flexShrink: 0 },
    outlined: { borderWidth: StyleSheet.hairlineWidth, borderColor: colors.border, backgroundColor: colors.surface },
    buttonLabel: {
      ...textStyles.bodySmall,
      fontWeight: fontWeight.medium,
      color: colors.textPrimary,
      textAlign: 'center',
    },
  }) as const
