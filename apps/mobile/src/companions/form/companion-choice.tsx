/*
 * Shows a labelled row with the chosen option's text and opens the options as a menu when it is
 * pressed. The parent keeps the value: a choice leaves through `onChange` and comes back as
 * `value`. When nothing can be chosen, the same row is drawn dimmed and without a menu.
 */
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { mobileInteractionStyles } from '@/ui/buttons/interaction-styles'
import { AnchoredPullDownMenu } from '@/ui/menus/pull-down-menu'
import { Text } from '@/ui/text/text'

interface ChoiceProps {
  label: string
  value: string
  options: readonly { value: string; label: string; disabled: boolean }[]
  onChange(value: string): void
  disabled?: boolean
  testID?: string
}

/** One of several, which open as a menu. */
export function CompanionChoice({ label, value, options, onChange, disabled = false, testID }: ChoiceProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // A value that matches no option is shown as it stands, so the row still tells what is set.
  const chosen = options.find((option) => option.value === value)?.label ?? value
  // `every` is true for an empty list, so a choice without options is off as well.
  const isOff = disabled || options.every((option) => option.disabled)
  const row = (
    <View
      accessibilityState={isOff ? { disabled: true } : undefined}
      style={[styles.row, isOff && mobileInteractionStyles.disabled]}
      testID={isOff ? testID : undefined}
    >
      <Text style={styles.label}>{label}</Text>
      <Text numberOfLines={1} style={styles.value}>
        {chosen}
      </Text>
      <Chevron direction="down" color={colors.textSecondary} />
    </View>
  )
  // With no menu around it, the row itself carries the disabled state and the test ID; otherwise
  // the menu has the ID, so that it doesn't appear twice.
  if (isOff) return row
  return (
    <AnchoredPullDownMenu
      accessibilityLabel={`${label}: ${chosen}`}
      testID={testID}
      // Values are free texts, and an empty one stands for "none": they are no ids of a menu.
      actions={options.map((option, at) => ({
        ...{ id: String(at), title: option.label, disabled: option.disabled },
        state: option.value === value ? 'on' : 'off',
      }))}
      onAction={(id) => {
        // The menu hands back a position as text: "2" is the third option. A position outside the
        // present list finds nothing and is ignored.
        const option = options[Number(id)]
        if (option && !option.disabled) onChange(option.value)
      }}
    >
      {row}
    </AnchoredPullDownMenu>
  )
}

const createStyles = (colors: Palette) =>
  ({
    row: { minHeight: 48, flexDirection: 'row', alignItems: 'center', gap: spacing.sm, paddingVertical: spacing.sm },
    label: { ...textStyles.body, fontWeight: fontWeight.medium, color: colors.textPrimary, flex: 1, minWidth: 0 },
    value: { ...textStyles.body, color: colors.textSecondary, flexShrink: 1, maxWidth: '55%' },
  }) as const
