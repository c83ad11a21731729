/*
 * Draws an action as a pill-shaped button on a Pressable. Tone selects the face, label and spinner
 * colours, density the size, and the action's flags decide whether it can be pressed and whether a
 * label or a spinner shows. Later entries of a style array win, so their order sets the priority:
 * base, size, active, tone, interaction state, then the caller's own style.
 */
import type { ComponentProps, Ref } from 'react'
import { type Insets, Pressable, type StyleProp, type TextStyle, type ViewStyle } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, radius, spacing, textStyles } from '@/theme/tokens'
import { mobileInteractionStyles, touchSlop } from './interaction-styles'
import { Spinner } from './spinner'
import { Text } from './text'
import type { ViewRef } from './view-ref'

export type Density = 'default' | 'compact'

/** A button as data: screens build these, controls draw them. */
export interface MainWindowAction {
  label: string
  /**
   * Falls back to "secondary" when left out.
   */
  tone?: 'primary' | 'secondary' | 'danger' | 'danger-solid'
  /**
   * Puts a spinner in place of the label and blocks presses, but without the disabled look.
   */
  busy?: boolean
  /** The current choice among its neighbours. */
  active?: boolean
  disabled?: boolean
  /**
   * Without a handler the button is disabled.
   */
  onPress?: () => void
  testID?: string
  accessibilityLabel?: string
  accessibilityHint?: string
}

interface ActionButtonProps {
  action: MainWindowAction
  density?: Density
  grow?: boolean
  /**
   * Replaces the slop worked out for compact buttons; it isn't added to it.
   */
  hitSlop?: ComponentProps<typeof Pressable>['hitSlop'] | Insets
  numberOfLines?: number
  style?: StyleProp<ViewStyle>
  textStyle?: StyleProp<TextStyle>
  buttonRef?: Ref<ViewRef>
}

/**
 * Used for both the compact style and touchSlop, so the extra touch area keeps matching the drawn
 * height.
 */
const COMPACT_HEIGHT = 36

export function MainWindowActionButton(props: ActionButtonProps) {
  const { action, density = 'default', grow = false, numberOfLines = 1 } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const tone = action.tone ?? 'secondary'
  const compact = density === 'compact'
  // Busy and a missing handler count as disabled too, for presses as well as for what
  // accessibility services are told. The dimming further down leaves busy out, so a working button
  // keeps its full colour.
  const disabled = Boolean(action.disabled || action.busy || !action.onPress)
  // Null leaves the base chip surface as it is. "danger" therefore changes the label's colour
  // alone, while "danger-solid" fills the button.
  const face = { secondary: null, primary: styles.primary, danger: null, 'danger-solid': styles.dangerSolid }[tone]
  const label = {
    secondary: null,
    primary: styles.primaryLabel,
    danger: styles.dangerLabel,
    'danger-solid': styles.dangerSolidLabel,
  }[tone]
  // Follows the label's colour on filled faces, where the usual secondary text colour might not
  // stand out.
  const spinnerColor = {
    secondary: colors.textSecondary,
    danger: colors.textSecondary,
    primary: colors.ctaText,
    'danger-solid': colors.sharedTaskConfirmForeground,
  }[tone]
  return (
    <Pressable
      ref={props.buttonRef}
      accessibilityRole="button"
      accessibilityLabel={action.accessibilityLabel ?? action.label}
      accessibilityHint={action.accessibilityHint}
      accessibilityState={{ disabled, ...(action.busy && { busy: true }), ...(action.active && { selected: true }) }}
      disabled={disabled}
      hitSlop={props.hitSlop ?? (compact ? touchSlop(COMPACT_HEIGHT) : undefined)}
      onPress={disabled ? undefined : action.onPress}
      testID={action.testID}
      style={({ pressed }) => [
        styles.button,
        compact && styles.compact,
        grow && styles.grow,
        action.active && tone === 'secondary' && styles.active,
        face,
        pressed && mobileInteractionStyles.pressed,
        disabled && !action.busy && mobileInteractionStyles.disabled,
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
    </Pressable>
  )
}

/**
 * Stays at module level because the style cache is keyed by this function. The const assertion
 * keeps values such as 'center' literal, as the style types require. Growing buttons start from a
 * basis of 0, so neighbours share the row's width equally, whatever the length of their labels.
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
    grow: { flexGrow: 1, flexShrink: 1, flexBasis: 0 },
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
