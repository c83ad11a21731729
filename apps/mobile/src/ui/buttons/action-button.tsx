/*
 * Draws an action as a pill-shaped button on top of Touchable, which receives the press handler
 * and the disabled flag. Tone selects the face, label and spinner colours, density the size, and a
 * busy action shows a spinner where its label was. Later entries of a style array override earlier
 * ones, so tone wins over the active look and the caller's style over both.
 */
import type { Ref } from 'react'
import type { Insets, StyleProp, TextStyle, ViewStyle } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, radius, spacing, textStyles } from '@/theme/tokens'
import { Spinner } from '../notices/spinner'
import { Text } from '../text/text'
import type { ViewRef } from '../view-ref'
import { touchSlop } from './interaction-styles'
import { Touchable } from './touchable'

export type Density = 'default' | 'compact'

/** A button as data: screens build these, controls draw them. */
export interface MainWindowAction {
  label: string
  /**
   * Falls back to "secondary" when left out. The active colours are applied to that tone alone;
   * with the others, active shows only in the accessibility state.
   */
  tone?: 'primary' | 'secondary' | 'danger' | 'danger-solid'
  /**
   * Also disables the button, so a second press can't start the work again while it runs.
   */
  busy?: boolean
  /** The current choice among its neighbours. */
  active?: boolean
  disabled?: boolean
  onPress?: () => void
  testID?: string
  /**
   * Replaces the visible label for screen readers. As the label isn't drawn while busy, one of the
   * two texts has to name the button then.
   */
  accessibilityLabel?: string
  accessibilityHint?: string
}

interface ActionButtonProps {
  action: MainWindowAction
  density?: Density
  grow?: boolean
  /**
   * Takes precedence over the computed slop, even when it is 0, because the fallback applies to
   * null and undefined alone.
   */
  hitSlop?: number | Insets
  numberOfLines?: number
  style?: StyleProp<ViewStyle>
  textStyle?: StyleProp<TextStyle>
  buttonRef?: Ref<ViewRef>
}

/**
 * Shared by the compact style and touchSlop; changing it in one place only would leave the touch
 * area out of step with the drawn height.
 */
const COMPACT_HEIGHT = 36

export function MainWindowActionButton(props: ActionButtonProps) {
  const { action, density = 'default', grow = false, numberOfLines = 1 } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const tone = action.tone ?? 'secondary'
  const compact = density === 'compact'
  // Null adds nothing to the base chip surface, so "danger" differs from "secondary" in its label
  // and not in its face.
  const face = { secondary: null, primary: styles.primary, danger: null, 'danger-solid': styles.dangerSolid }[tone]
  const label = {
    secondary: null,
    primary: styles.primaryLabel,
    danger: styles.dangerLabel,
    'danger-solid': styles.dangerSolidLabel,
  }[tone]
  // On filled faces the spinner takes the label's colour; on the chip surface it uses the
  // secondary text colour, for "danger" too.
  const spinnerColor = {
    secondary: colors.textSecondary,
    danger: colors.textSecondary,
    primary: colors.ctaText,
    'danger-solid': colors.sharedTaskConfirmForeground,
  }[tone]
  // While busy, disabledStyle is null so that no disabled look is added; undefined leaves that
  // style to Touchable, as if the prop weren't given. In the accessibility state, false also
  // becomes undefined, so an ordinary button isn't announced as "not selected".
  return (
    <Touchable
      ref={props.buttonRef}
      accessibilityRole="button"
      accessibilityLabel={action.accessibilityLabel ?? action.label}
      accessibilityHint={action.accessibilityHint}
      accessibilityState={{ busy: action.busy || undefined, selected: action.active || undefined }}
      disabled={action.disabled || action.busy}
      disabledStyle={action.busy ? null : undefined}
      hitSlop={props.hitSlop ?? (compact ? touchSlop(COMPACT_HEIGHT) : undefined)}
      onPress={action.onPress}
      testID={action.testID}
      style={[
        styles.button,
        compact && styles.compact,
        grow && styles.grow,
        action.active && tone === 'secondary' && styles.active,
        face,
        props.style,
      ]}
    >
      {action.busy ? (
        <Spinner size={iconSize.md} color={spinnerColor} />
      ) : (
        <Text
          numberOfLines={numberOfLines}
          style={[
            styles.label,
            compact && styles.compactLabel,
            action.active && tone === 'secondary' && styles.activeLabel,
            label,
            props.textStyle,
          ]}
        >
          {action.label}
        </Text>
      )}
    </Touchable>
  )
}

/**
 * Has to remain one module-level function, since useThemedStyles caches its sheets by identity.
 * Compact lowers the minimum height from 44 to 36 and the side padding from 16 to 12. These are
 * minimum heights, so larger text or more lines can still make the button taller.
 */
const createStyles = (colors: Palette) =>
  ({
    button: {
      minHeight: 44,
      borderRadius: radius.pill,
      paddingHorizontal: spacing.lg,
      alignItems: 'center',
      justifyContent: 'center',
      backgroundColor: colors.surfaceChip,
    },
    compact: { minHeight: COMPACT_HEIGHT, paddingHorizontal: spacing.md },
    // Shares what its neighbours leave; longer words keep more.
    grow: { flexGrow: 1, flexShrink: 1 },
    active: { backgroundColor: colors.cta },
    primary: { backgroundColor: colors.cta },
    dangerSolid: { backgroundColor: colors.sharedTaskConfirmBackground },
    label: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary, textAlign: 'center' },
    compactLabel: { ...textStyles.footnote },
    activeLabel: { color: colors.ctaText },
    primaryLabel: { color: colors.ctaText, fontWeight: fontWeight.semibold },
    dangerLabel: { color: colors.destructive },
    dangerSolidLabel: { color: colors.sharedTaskConfirmForeground, fontWeight: fontWeight.semibold },
  }) as const
