/*
 * Draws a pill between two thin lines, with an optional panel of details below. The caller owns
 * the open state: a press only calls `onPress`, and the panel appears once `expanded` comes back
 * true.
 */
import type { ReactNode } from 'react'
import { type Insets, StyleSheet, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'

interface DividerPillProps {
  accessibilityLabel: string
  children: ReactNode
  /** Shown below while open; without it the pill only marks a place. */
  details?: ReactNode
  expanded?: boolean
  /**
   * Decides whether the pill is a button or a plain labelled element. The panel does not depend on
   * it, only on `expanded` and `details`.
   */
  onPress?: () => void
  testID?: string
}
/**
 * Widens the touch area up and down only, as the pill is lower than the row it sits in.
 */
const SLOP: Insets = { top: spacing.sm + spacing.xs, bottom: spacing.sm + spacing.xs }

/** A mark across the conversation, between what came before and after it. */
export function DividerPill({ accessibilityLabel, children, details, expanded, onPress, testID }: DividerPillProps) {
  const styles = useThemedStyles(createStyles)
  // The row gets its minimum height of 44 only when it can be pressed, so mere marks stay compact.
  // Without a press handler the pill is still one accessible element, read out by its label.
  return (
    <View style={styles.container} testID={testID}>
      <View style={[styles.row, onPress && styles.pressable]}>
        <View style={styles.line} />
        {onPress ? (
          <Touchable
            accessibilityLabel={accessibilityLabel}
            accessibilityState={{ expanded }}
            hitSlop={SLOP}
            onPress={onPress}
            style={styles.pill}
          >
            {children}
          </Touchable>
        ) : (
          <View accessible accessibilityLabel={accessibilityLabel} style={styles.pill}>
            {children}
          </View>
        )}
        <View style={styles.line} />
      </View>
      {expanded && details ? <View style={styles.panel}>{details}</View> : null}
    </View>
  )
}

/**
 * The lines start from no width and share what the pill leaves over. The pill may shrink below the
 * width of its content, so a long label is shortened instead of running off the screen.
 */
const createStyles = (colors: Palette) =>
  ({
    container: { paddingVertical: spacing.xs },
    row: { flexDirection: 'row', alignItems: 'center', gap: spacing.md },
    pressable: { minHeight: 44 },
    line: { flex: 1, height: StyleSheet.hairlineWidth, backgroundColor: colors.border },
    pill: {
      flexDirection: 'row',
      alignItems: 'center',
      flexShrink: 1,
      minWidth: 0,
      gap: spacing.xs,
      paddingHorizontal: spacing.sm,
      paddingVertical: spacing.xs,
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    panel: {
      gap: spacing.xs,
      marginTop: spacing.sm,
      padding: spacing.md,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
  }) as const
