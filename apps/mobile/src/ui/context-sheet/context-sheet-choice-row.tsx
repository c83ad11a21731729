/*
 * Shows options as a wrapping row of radio buttons, each a touchable area around a smaller visible
 * pill. The owner holds the choice: value marks the option with the same id as checked, and a
 * press sends an id to onChange without changing anything here.
 */
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '../text'
import { Touchable } from '../touchable'

interface Choice {
  /**
   * Must be unique in its row, being the React key, the end of the testID and what value is
   * compared with.
   */
  id: string
  label: string
}

interface ChoiceRowProps {
  label: string
  options: Choice[]
  /**
   * If undefined or not among the options, nothing is checked.
   */
  value?: string
  /**
   * Also called for the option that is already checked.
   */
  onChange: (id: string) => void
  disabled?: boolean
  testID?: string
}

/** Short choices side by side, of which one holds. */
export function ContextSheetChoiceRow({ label, options, value, onChange, disabled, testID }: ChoiceRowProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <View accessibilityRole="radiogroup" accessibilityLabel={label} style={styles.pills} testID={testID}>
      {options.map((option) => {
        const checked = option.id === value
        return (
          <Touchable
            key={option.id}
            accessibilityRole="radio"
            accessibilityLabel={option.label}
            accessibilityState={{ checked }}
            disabled={disabled}
            onPress={() => onChange(option.id)}
            testID={testID ? `${testID}.${option.id}` : undefined}
            style={styles.hitArea}
          >
            <View style={[styles.pill, checked && styles.checked]}>
              <Text style={[styles.label, checked && styles.checkedLabel]}>{option.label}</Text>
            </View>
          </Touchable>
        )
      })}
    </View>
  )
}

/**
 * The hit area's padding makes up the height: 6 + 32 + 6 = 44. It also parts wrapped lines by 12,
 * so only a columnGap is set.
 */
const createStyles = (colors: Palette) =>
  ({
    pills: { flexDirection: 'row', flexWrap: 'wrap', columnGap: spacing.sm },
    // A long choice takes a second line; the air around the face keeps it apart from the next.
    hitArea: { minHeight: 44, paddingVertical: 6, justifyContent: 'center', maxWidth: '100%' },
    pill: {
      minHeight: 32,
      paddingVertical: spacing.xs,
      justifyContent: 'center',
      alignItems: 'center',
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    checked: { backgroundColor: colors.cta },
    label: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.textPrimary },
    checkedLabel: { color: colors.ctaText },
  }) as const
