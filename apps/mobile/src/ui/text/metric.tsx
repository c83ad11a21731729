/*
 * Draws a value above its label, as a plain view or, when there is something to press, as a
 * button. Both forms share one content and one list of styles, so they look the same. Urgent and
 * selected lead to the same highlight.
 */
import { type StyleProp, View, type ViewStyle } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '../buttons/touchable'
import { Text } from './text'

interface MetricProps {
  label: string
  value: string
  valueSize?: 'body' | 'large'
  variant?: 'tile' | 'pill'
  urgent?: boolean
  selected?: boolean
  onPress?: () => void
  accessibilityLabel?: string
  style?: StyleProp<ViewStyle>
  testID?: string
}

/** A figure over its name. */
export function MainWindowMetric(props: MetricProps) {
  const { label, value, variant = 'tile', selected = false, onPress, testID } = props
  const styles = useThemedStyles(createStyles)
  const highlighted = props.urgent || selected
  // Later styles win: the pill replaces the tile's radius and padding, the highlight replaces the
  // background, and the caller's style can override them all.
  const face = [styles.metric, variant === 'pill' && styles.pill, highlighted && styles.highlighted, props.style]
  const content = (
    <>
      <Text
        numberOfLines={variant === 'tile' ? 2 : 1}
        style={[styles.value, props.valueSize === 'large' && styles.largeValue, highlighted && styles.inverted]}
      >
        {value}
      </Text>
      <Text numberOfLines={1} style={[styles.label, highlighted && styles.inverted]}>
        {label}
      </Text>
    </>
  )
  // Without a handler nothing is announced as a button, and the texts are read as they stand.
  if (!onPress)
    return (
      <View style={face} testID={testID}>
        {content}
      </View>
    )
  // The fallback label puts the name before the figure, the reverse of the order on screen: label
  // "Open" with value "3" is read as "Open 3".
  return (
    <Touchable
      accessibilityLabel={props.accessibilityLabel ?? `${label} ${value}`}
      accessibilityState={{ selected }}
      onPress={onPress}
      testID={testID}
      style={face}
    >
      {content}
    </Touchable>
  )
}

/**
 * `inverted` comes last in both text styles, because it must replace the colour set by `value` or
 * `label`.
 */
const createStyles = (colors: Palette) =>
  ({
    metric: {
      flex: 1,
      gap: 2,
      padding: spacing.md,
      borderRadius: radius.control,
      backgroundColor: colors.surfaceListRow,
    },
    pill: {
      justifyContent: 'center',
      borderRadius: radius.pill,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.sm,
    },
    highlighted: { backgroundColor: colors.cta },
    value: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    largeValue: { ...textStyles.title },
    label: { ...textStyles.caption, color: colors.textSecondary },
    inverted: { color: colors.ctaText },
  }) as const
