/*
 * Builds options, rows, cards and action pills directly on Pressable, and adds a label that can't
 * be pressed. Each pressable one first works out a disabled flag from its props and handlers, then
 * uses it for the accessibility state, for Pressable itself, for the handlers and for the style.
 * The choice belongs to the owner, who passes selected or active; nothing is stored here. Styles
 * are lists in which a later entry wins, so their order decides between the caller's style, the
 * selected look and the pressed or disabled look.
 */
import type { ReactNode } from 'react'
import {
  type AccessibilityRole,
  type AccessibilityState,
  Pressable,
  type StyleProp,
  View,
  type ViewStyle,
} from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import type { Density } from './action-button'
import { mobileInteractionStyles, touchSlop } from './interaction-styles'
import { Text } from './text'

/**
 * Shared by the pressable components. The type lets onPress be left out, but a control without a
 * handler is disabled.
 */
interface ChoiceProps {
  accessibilityLabel?: string
  accessibilityRole?: AccessibilityRole
  /**
   * Spread before the states a component sets itself: an owner can add busy or checked, but can't
   * override disabled or selected.
   */
  accessibilityState?: AccessibilityState
  disabled?: boolean
  onPress?: () => void
  selected?: boolean
  /**
   * Stands last in options, rows and pills, where it can override even the pressed and disabled
   * looks; in cards those come after it.
   */
  style?: StyleProp<ViewStyle>
  testID?: string
}

interface OptionButtonProps extends ChoiceProps {
  label: string
  /**
   * Tested for truth, not for presence: a count of 0 shows no badge, while the string '0' does.
   */
  badge?: string | number
  /**
   * Options without a density are compact, 32 high at least, and not of the density called
   * default, which is 40.
   */
  density?: Density
  /**
   * Segmented options divide their row evenly; a pill takes its width from its label and badge.
   */
  variant?: 'pill' | 'segmented'
}

/**
 * Read twice by the option, as minHeight and as the argument of touchSlop: a height changed in
 * only one of the two places would give a touch area that doesn't fit the face.
 */
const OPTION_HEIGHT = { default: 40, compact: 32 }
const PILL_HEIGHT = 32

/** One of several short choices in a row. */
export function MainWindowOptionButton(props: OptionButtonProps) {
  const { label, badge, density = 'compact', selected = false, variant = 'pill', testID } = props
  const styles = useThemedStyles(createStyles)
  // A missing handler disables the option just as the prop does, so it is also dimmed and
  // announced as disabled.
  const disabled = Boolean(props.disabled || !props.onPress)
  return (
    <Pressable
      accessibilityRole={props.accessibilityRole ?? 'button'}
      accessibilityLabel={props.accessibilityLabel ?? label}
      accessibilityState={{ ...props.accessibilityState, disabled, selected }}
      disabled={disabled}
      hitSlop={touchSlop(OPTION_HEIGHT[density])}
      onPress={disabled ? undefined : props.onPress}
      testID={testID}
      style={({ pressed }) => [
        styles.option,
        { minHeight: OPTION_HEIGHT[density] },
        variant === 'segmented' && styles.segment,
        Boolean(badge) && styles.withBadge,
        selected && styles.selectedOption,
        pressed && mobileInteractionStyles.pressed,
        disabled && mobileInteractionStyles.disabled,
        props.style,
      ]}
    >
      <Text numberOfLines={1} style={[styles.optionLabel, selected && styles.selectedLabel]}>
        {label}
      </Text>
      {badge ? (
        <Text
          numberOfLines={1}
          style={[styles.badge, selected && styles.selectedLabel]}
          testID={testID ? `${testID}.badge` : undefined}
        >
          {badge}
        </Text>
      ) : null}
    </Pressable>
  )
}

interface RowButtonProps extends ChoiceProps {
  children: ReactNode
  /**
   * Written after the owner's accessibilityState even when undefined, so an expanded state has to
   * come through this prop; one inside accessibilityState is lost.
   */
  expanded?: boolean
  onLongPress?: () => void
  /**
   * Counts only while the row is selected. Both tones give the same background, and primary adds a
   * stripe of 3 at the left edge.
   */
  selectedTone?: 'default' | 'primary'
}

/** A whole list row that can be pressed. */
export function MainWindowRowButton(props: RowButtonProps) {
  const { selected = false, selectedTone = 'default' } = props
  const styles = useThemedStyles(createStyles)
  // Either handler keeps the row enabled. With onLongPress alone, a short press does nothing but
  // still shows the pressed look.
  const disabled = Boolean(props.disabled || (!props.onPress && !props.onLongPress))
  return (
    <Pressable
      accessibilityRole={props.accessibilityRole ?? 'button'}
      accessibilityLabel={props.accessibilityLabel}
      accessibilityState={{ ...props.accessibilityState, disabled, expanded: props.expanded, selected }}
      disabled={disabled}
      onPress={disabled ? undefined : props.onPress}
      onLongPress={disabled ? undefined : props.onLongPress}
      testID={props.testID}
      style={({ pressed }) => [
        styles.row,
        selected && (selectedTone === 'primary' ? styles.primaryRow : styles.selectedRow),
        pressed && mobileInteractionStyles.pressed,
        disabled && mobileInteractionStyles.disabled,
        props.style,
      ]}
    >
      {props.children}
    </Pressable>
  )
}

/**
 * The selected style follows the caller's, so a borderColor from outside can't hide the choice. It
 * changes the colour of the border but not its width, and the content doesn't shift. With no label
 * prop to fall back on, accessibilityLabel is passed on as it is.
 */
export function MainWindowCardButton(props: ChoiceProps & { children: ReactNode }) {
  const { selected = false } = props
  const styles = useThemedStyles(createStyles)
  const disabled = Boolean(props.disabled || !props.onPress)
  return (
    <Pressable
      accessibilityRole={props.accessibilityRole ?? 'button'}
      accessibilityLabel={props.accessibilityLabel}
      accessibilityState={{ ...props.accessibilityState, disabled, selected }}
      disabled={disabled}
      onPress={disabled ? undefined : props.onPress}
      testID={props.testID}
      style={({ pressed }) => [
        styles.card,
        props.style,
        selected && styles.selectedCard,
        pressed && mobileInteractionStyles.pressed,
        disabled && mobileInteractionStyles.disabled,
      ]}
    >
      {props.children}
    </Pressable>
  )
}

/**
 * The pill fixes its role as button and derives its state from active, so neither can be passed
 * in.
 */
interface ActionPillProps extends Omit<ChoiceProps, 'accessibilityRole' | 'accessibilityState' | 'selected'> {
  label: string
  active?: boolean
  accessibilityHint?: string
}

export function ActionPill(props: ActionPillProps) {
  const { active = false, label } = props
  const styles = useThemedStyles(createStyles)
  // Goes into the accessibility state beside selected, which is added only for an active pill: an
  // inactive, enabled one reports { disabled: false } and says nothing about being selected.
  const disabled = Boolean(props.disabled || !props.onPress)
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={props.accessibilityLabel ?? label}
      accessibilityHint={props.accessibilityHint}
      accessibilityState={{ disabled, ...(active && { selected: true }) }}
      disabled={disabled}
      hitSlop={touchSlop(PILL_HEIGHT)}
      onPress={disabled ? undefined : props.onPress}
      testID={props.testID}
      style={({ pressed }) => [
        styles.pill,
        active && styles.selectedOption,
        pressed && mobileInteractionStyles.pressed,
        disabled && mobileInteractionStyles.disabled,
        props.style,
      ]}
    >
      <Text numberOfLines={1} style={[styles.optionLabel, active && styles.selectedLabel]}>
        {label}
      </Text>
    </Pressable>
  )
}

interface InfoPillProps {
  label: string
  strong?: boolean
  /**
   * Any tone but default also inverts the text colour, since the background is then a filled one.
   */
  tone?: 'default' | 'primary' | 'attention'
  testID?: string
}

/** A word about the state of something; it can't be pressed. */
export function InfoPill({ label, strong = false, tone = 'default', testID }: InfoPillProps) {
  // The tones exclude one another, while strong goes with each: strong with attention gives the
  // wider padding, the statusAwaiting background and semibold text in ctaText.
  const styles = useThemedStyles(createStyles)
  return (
    <View
      testID={testID}
      style={[
        styles.info,
        strong && styles.strongInfo,
        tone === 'primary' && styles.primaryInfo,
        tone === 'attention' && styles.attentionInfo,
      ]}
    >
      <Text
        numberOfLines={1}
        style={[styles.infoLabel, strong && styles.strongLabel, tone !== 'default' && styles.invertedLabel]}
      >
        {label}
      </Text>
    </View>
  )
}

/**
 * A function of the palette, so that no colour is fixed when the module loads. The "as const"
 * keeps 'row' and 'center' as literal types, which the style props ask for.
 */
const createStyles = (colors: Palette) =>
  ({
    option: {
      flexDirection: 'row',
      alignItems: 'center',
      justifyContent: 'center',
      gap: spacing.xs,
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    segment: { flexGrow: 1, flexShrink: 1, flexBasis: 0 },
    withBadge: { paddingRight: spacing.sm },
    selectedOption: { backgroundColor: colors.cta },
    optionLabel: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.textPrimary, flexShrink: 1 },
    selectedLabel: { color: colors.ctaText },
    badge: { ...textStyles.caption, fontWeight: fontWeight.semibold, color: colors.textPrimary, flexShrink: 0 },
    row: { minHeight: 44, justifyContent: 'center', paddingHorizontal: spacing.lg },
    selectedRow: { backgroundColor: colors.surfaceListExpanded },
    primaryRow: { backgroundColor: colors.surfaceListExpanded, borderLeftWidth: 3, borderLeftColor: colors.cta },
    card: {
      padding: spacing.lg,
      borderRadius: radius.container,
      borderWidth: 1,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    selectedCard: { borderColor: colors.cta },
    pill: {
      minHeight: PILL_HEIGHT,
      alignItems: 'center',
      justifyContent: 'center',
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    info: { borderRadius: radius.pill, paddingHorizontal: spacing.sm, backgroundColor: colors.surfaceChip },
    strongInfo: { paddingHorizontal: spacing.md },
    primaryInfo: { backgroundColor: colors.cta },
    attentionInfo: { backgroundColor: colors.statusAwaiting },
    infoLabel: { ...textStyles.caption, color: colors.textPrimary },
    strongLabel: { fontWeight: fontWeight.semibold },
    invertedLabel: { color: colors.ctaText },
  }) as const
