/*
 * Draws one category as a row with two separate touch targets: the label with its count opens the
 * entries, and the switch turns the whole category on or off. It keeps no state; the parent
 * supplies the counts and the switch position and handles both events.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'

interface CategoryRowProps {
  label: string
  note?: string
  chosen: number
  count: number
  /**
   * Passed separately from the counts, because a category can be on with fewer chosen than it has,
   * when some of its entries exclude each other.
   */
  isOn: boolean
  disabled: boolean
  onOpen(): void
  onToggle(isOn: boolean): void
  /**
   * Names the part that opens; the switch gets the same id with `.switch` added.
   */
  testID: string
}

/** One kind of things that come along: all of it at once, or, behind its label, one by one. */
export function ImportCategoryRow(props: CategoryRowProps) {
  const { label, note, chosen, count, isOn, disabled, onOpen, onToggle, testID } = props
  const { language } = useTranslation()
  const styles = useThemedStyles(createStyles)
  // Both numbers are written in the app's language, not the device's: 1234 of 5000 reads `1,234 /
  // 5,000` in English. The same strings go into the accessibility label, so what is read out
  // matches what is seen.
  const [done, all] = [chosen, count].map((number) => number.toLocaleString(language))
  return (
    <View style={styles.row}>
      <Touchable
        accessibilityLabel={`${label}, ${done} / ${all}`}
        disabled={disabled}
        onPress={onOpen}
        testID={testID}
        style={styles.open}
      >
        <View style={styles.texts}>
          <Text style={styles.label}>{label}</Text>
          {note ? <Text style={styles.note}>{note}</Text> : null}
        </View>
        <Text style={styles.count}>{`${done} / ${all}`}</Text>
        <Chevron direction="right" />
      </Touchable>
      <NativeSwitch
        accessibilityLabel={label}
        disabled={disabled}
        value={isOn}
        onValueChange={onToggle}
        testID={`${testID}.switch`}
      />
    </View>
  )
}

/**
 * `flex: 1` with `minWidth: 0` lets a long label give way, while `flexShrink: 0` keeps the count
 * at its full width beside it.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { minHeight: 52, flexDirection: 'row', alignItems: 'center', gap: spacing.md },
    open: { flex: 1, minHeight: 52, flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    texts: { flex: 1, minWidth: 0, paddingVertical: spacing.sm },
    label: { ...textStyles.body, fontWeight: fontWeight.medium, color: colors.textPrimary },
    note: { ...textStyles.footnote, color: colors.textTertiary },
    count: { ...textStyles.footnote, flexShrink: 0, color: colors.textSecondary },
  }) as const
