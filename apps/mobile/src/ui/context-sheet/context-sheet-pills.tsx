/*
 * Draws the choice rows and chip rows of a sheet through one shared radio group, PillGroup. The
 * choice row only renames its options; the chip row also holds labels to one line and can append
 * an add button as the group's child. The choice whose id equals value is checked, and a press
 * reports its id through onChange, leaving it to the owner to pass a new value.
 */
import { Plus } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '../buttons/touchable'
import { Text } from '../text/text'

interface Choice {
  /**
   * Serves as React key and testID ending, so it must not repeat within a group.
   */
  id: string
  label: string
}

interface PillGroupProps {
  label: string
  choices: Choice[]
  value?: string
  onChange: (id: string) => void
  onLongPress?: (id: string) => void
  /**
   * Used only together with onLongPress, so that no gesture is announced that would do nothing.
   */
  longPressHint?: string
  disabled?: boolean
  oneLine?: boolean
  /**
   * Follow the choices inside the same wrapping row, and so flow on from the last pill.
   */
  children?: ReactNode
  testID?: string
}

function PillGroup(props: PillGroupProps) {
  const { choices, value, onChange, onLongPress, disabled = false, testID } = props
  const styles = useThemedStyles(createStyles)
  return (
    <View accessibilityRole="radiogroup" accessibilityLabel={props.label} style={styles.pills} testID={testID}>
      {choices.map(({ id, label }) => {
        const checked = id === value
        return (
          <Touchable
            key={id}
            accessibilityRole="radio"
            accessibilityLabel={label}
            accessibilityHint={onLongPress ? props.longPressHint : undefined}
            accessibilityState={{ checked }}
            disabled={disabled}
            onPress={() => onChange(id)}
            onLongPress={onLongPress ? () => onLongPress(id) : undefined}
            testID={testID ? `${testID}.${id}` : undefined}
            style={styles.hitArea}
          >
            <View style={[styles.pill, checked && styles.checked]}>
              <Text
                numberOfLines={props.oneLine ? 1 : undefined}
                style={[styles.label, checked && styles.checkedLabel]}
              >
                {label}
              </Text>
            </View>
          </Touchable>
        )
      })}
      {props.children}
    </View>
  )
}

interface ChoiceRowProps {
  label: string
  options: Choice[]
  value?: string
  onChange: (id: string) => void
  disabled?: boolean
  testID?: string
}

/**
 * Everything but the options passes through unchanged; without oneLine, a long label may wrap.
 */
export function ContextSheetChoiceRow({ options, ...props }: ChoiceRowProps) {
  return <PillGroup {...props} choices={options} />
}

interface ChipRowProps {
  label: string
  chips: Choice[]
  value?: string
  onChange: (id: string) => void
  onLongPress?: (id: string) => void
  longPressHint?: string
  /**
   * Its selected flag is independent of value: if the owner sets both, a chip and the add button
   * are highlighted together.
   */
  add?: { label: string; selected: boolean; onPress: () => void }
  disabled?: boolean
  testID?: string
}

/**
 * The add button stays outside the radio logic: it has Touchable's default role, button, and
 * doesn't call onChange. Its testID ends in ".add", which a chip with the id "add" would share.
 */
export function ContextSheetChipRow({ chips, add, ...props }: ChipRowProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Read here but left in props, because PillGroup needs both as well.
  const { disabled = false, testID } = props
  return (
    <PillGroup {...props} choices={chips} oneLine>
      {add ? (
        <Touchable
          accessibilityLabel={add.label}
          accessibilityState={{ selected: add.selected }}
          disabled={disabled}
          onPress={add.onPress}
          testID={testID ? `${testID}.add` : undefined}
          style={styles.hitArea}
        >
          <View style={[styles.pill, styles.square, add.selected && styles.checked]}>
            <Plus
              size={iconSize.md}
              strokeWidth={iconStroke.regular}
              color={add.selected ? colors.ctaText : colors.textPrimary}
            />
          </View>
        </Touchable>
      ) : null}
    </PillGroup>
  )
}

/**
 * For the add button, square must come after pill in the style list: it fixes the width at 32 and
 * takes away the side padding, which would otherwise narrow the room for the icon.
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
    square: { width: 32, paddingHorizontal: 0 },
    checked: { backgroundColor: colors.cta },
    label: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.textPrimary },
    checkedLabel: { color: colors.ctaText },
  }) as const
