/*
 * Draws one row of a pull-down menu from a `PullDownMenuAction`: its icon, title, subtitle, filter
 * dot and a trailing mark. The row keeps no state of its own; colour, mark and spoken role are
 * worked out from the action on each render, and a press goes straight to the handler passed in.
 * The dot can also be used apart from a row, pinned over another view by an offset.
 */
import { type StyleProp, View, type ViewStyle } from 'react-native'
import { menuChoiceRole } from '@/platform/views/menu-choice-role'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, lineHeight, radius, spacing, textStyles, typeScale } from '@/theme/tokens'
import { Touchable } from '../buttons/touchable'
import { Text } from '../text/text'
import type { PullDownMenuAction } from './pull-down-menu-action'

/** Says that a filter behind this control is in force. */
export function FilterReminderDot({ offset, testID }: { offset?: StyleProp<ViewStyle>; testID?: string }) {
  const { colors } = useTheme()
  // `flexShrink: 0` keeps the dot at its full 6 points beside a long title. Without an offset it
  // takes its place in the row; with one it leaves the flow.
  const dot = { width: 6, height: 6, flexShrink: 0, borderRadius: radius.pill, backgroundColor: colors.statusAccent }
  return (
    <View aria-hidden pointerEvents="none" style={[dot, offset && { position: 'absolute' }, offset]} testID={testID} />
  )
}

const MARKS = { on: '✓', mixed: '−', off: '' }

export function CheckedMenuItem({
  action,
  onPress,
  testID,
}: {
  action: PullDownMenuAction
  onPress: () => void
  testID?: string
}) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Disabled wins over destructive, so a destructive choice that can't be used now is grey rather
  // than in the warning colour.
  const color = action.disabled ? colors.textTertiary : action.destructive ? colors.destructive : colors.textPrimary
  // The submenu arrow wins over a state: an action that is 'on' and has two subactions shows '›',
  // not '✓'. An empty list of subactions counts as none.
  const mark = action.subactions?.length ? '›' : MARKS[action.state ?? 'off']
  // With no state, `checked` stays undefined and the row is spoken as a plain menu item; otherwise
  // 'on' and 'off' become true and false, and 'mixed' passes as it is.
  return (
    <Touchable
      accessibilityRole={action.state === undefined ? 'menuitem' : menuChoiceRole}
      accessibilityLabel={[action.title, action.subtitle].filter(Boolean).join(', ')}
      accessibilityState={{ checked: action.state && (action.state === 'mixed' ? 'mixed' : action.state === 'on') }}
      disabled={action.disabled}
      disabledStyle={null}
      pressedStyle={styles.pressed}
      onPress={onPress}
      testID={testID}
      style={styles.row}
    >
      {action.icon}
      <View style={styles.texts}>
        <Text style={[styles.title, { color, fontWeight: action.disabled ? fontWeight.regular : fontWeight.medium }]}>
          {action.title}
        </Text>
        {action.subtitle ? (
          <Text style={[styles.subtitle, action.disabled && { color: colors.textTertiary }]}>{action.subtitle}</Text>
        ) : null}
      </View>
      {action.filterReminder ? <FilterReminderDot /> : null}
      {mark ? <Text style={[styles.title, { color }]}>{mark}</Text> : null}
    </Touchable>
  )
}

const createStyles = (colors: Palette) =>
  ({
    row: {
      width: 280,
      minHeight: 48,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.sm,
    },
    pressed: { backgroundColor: colors.surfaceChip },
    texts: { flex: 1, minWidth: 0 },
    title: { ...textStyles.body },
    subtitle: { fontSize: typeScale.footnote, lineHeight: lineHeight.caption, color: colors.textSecondary },
  }) as const
