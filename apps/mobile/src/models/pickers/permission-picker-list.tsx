/*
 * Draws the permission modes as a column of touchable rows and reports the picked one by its id.
 * The options first pass through `permissionOptionsForDisplay`, then each remaining one gets its
 * icon and texts from `permissionPresentation`. The list keeps no state: the mark moves only when
 * the caller hands in a new `activeMode`.
 */
import { Fragment } from 'react'
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native'
import type { MobileChoiceOption } from '@/device-link/provider/catalogs/agent-capabilities'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { ChosenMark } from '@/ui/buttons/chosen-mark'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { permissionOptionsForDisplay } from './permission-options'
import { permissionAccentColor, permissionPresentation } from './permission-presentation'

interface PickerListProps {
  options: readonly MobileChoiceOption[]
  activeMode: string
  disabled?: boolean
  /**
   * Gets the option's id, not the translated label.
   */
  onSelect: (mode: string) => void
  /**
   * Comes after the row's own style, so it wins where both set the same property.
   */
  rowStyle?: StyleProp<ViewStyle>
  testID?: string
}

/** How freely the agent may act, each way with what it means. */
export function MobilePermissionPickerList(props: PickerListProps) {
  const { options, activeMode, disabled = false, onSelect, rowStyle, testID } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // The mode in force is needed here too, as it decides which of `default` and `ask` takes their
  // shared place. The rows come back as a bare array, so the parent lays them out.
  return permissionOptionsForDisplay(options, activeMode).map((option, index) => {
    const { icon: Icon, label, description, accent } = permissionPresentation(option.id, option.label)
    // With `plan` in force no row is selected, because that mode has been filtered out.
    const selected = option.id === activeMode
    return (
      <Fragment key={option.id}>
        {index > 0 ? <View style={styles.separator} /> : null}
        <Touchable
          accessibilityLabel={t('interaction.permission.pickerSelect', { mode: label })}
          accessibilityHint={description}
          accessibilityState={{ selected }}
          disabled={disabled}
          onPress={() => onSelect(option.id)}
          style={[styles.row, rowStyle]}
          testID={testID}
        >
          <Icon
            size={iconSize.lg}
            strokeWidth={iconStroke.regular}
            color={selected ? permissionAccentColor(accent, colors) : colors.textSecondary}
          />
          <View style={styles.texts}>
            <Text style={styles.label}>{label}</Text>
            <Text style={styles.description}>{description}</Text>
          </View>
          {selected ? <ChosenMark /> : null}
        </Touchable>
      </Fragment>
    )
  })
}

/**
 * The separator is indented by the icon's width plus the gap, so it starts where the texts do. The
 * row's negative margin cancels its horizontal padding, which widens the touch area while the
 * content stays in line with its surroundings. `minWidth: 0` lets long texts wrap instead of
 * pushing the mark out.
 */
const createStyles = (colors: Palette) =>
  ({
    separator: {
      height: StyleSheet.hairlineWidth,
      backgroundColor: colors.border,
      marginLeft: iconSize.lg + spacing.md,
    },
    row: {
      minHeight: 48,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      paddingVertical: spacing.md,
      paddingHorizontal: spacing.sm,
      marginHorizontal: -spacing.sm,
    },
    texts: { flex: 1, minWidth: 0 },
    label: { ...textStyles.body, fontWeight: fontWeight.medium, color: colors.textPrimary },
    description: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
