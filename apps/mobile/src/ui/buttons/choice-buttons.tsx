/*
 * Supplies pressable options, rows, cards and pills, and a label that only shows a state. The
 * pressable ones keep no state: their owner passes selected or active, which they turn into
 * colours and accessibility state before handing the remaining props to Touchable. Touchable then
 * decides whether the control is disabled, lays the pressed and disabled looks over the style
 * given here, and passes on the press. The colours come from createStyles at the end, which each
 * component reads through useThemedStyles.
 */
import type { ReactNode } from 'react'
import {
  type AccessibilityRole,
  type AccessibilityState,
  type StyleProp,
  StyleSheet,
  View,
  type ViewStyle,
} from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '../text/text'
import type { Density } from './action-button'
import { touchSlop } from './interaction-styles'
import { Touchable } from './touchable'

/**
 * What the pressable components share. Without a handler Touchable disables the control, even if
 * disabled is not set.
 */
interface ChoiceProps {
  accessibilityLabel?: string
  accessibilityRole?: AccessibilityRole
  accessibilityState?: AccessibilityState
  disabled?: boolean
  onPress?: () => void
  selected?: boolean
  style?: StyleProp<ViewStyle>
  testID?: string
}

interface OptionButtonProps extends ChoiceProps {
  label: string
  /**
   * Zero and the empty string count as no badge: nothing is drawn and the right padding stays as
   * it was.
   */
  badge?: string | number
  density?: Density
  /**
   * A segmented option grows from a basis of 0, so that neighbours of this kind share the width
   * equally whatever the length of their labels.
   */
  variant?: 'pill' | 'segmented'
}

/**
 * Least heights, from which the touch slop follows too: 32 gets (44 - 32) / 2 = 6 above and below,
 * 40 gets 2.
 */
const OPTION_HEIGHT = { default: 40, compact: 32 }
/**
 * Serves both the pill's minHeight and its touch slop, so that the two change together.
 */
const PILL_HEIGHT = 32

/** One of several short choices in a row. */
export function MainWindowOptionButton(props: OptionButtonProps) {
  // The rest still holds the owner's accessibilityLabel and accessibilityState, so the attributes
  // that replace them must come after the spread. In the state, selected comes last and wins over
  // one the owner put there.
  const { label, badge, density = 'compact', selected = false, variant = 'pill', style, ...rest } = props
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      {...rest}
      accessibilityLabel={props.accessibilityLabel ?? label}
      accessibilityState={{ ...props.accessibilityState, selected }}
      hitSlop={touchSlop(OPTION_HEIGHT[density])}
      style={[
        styles.option,
        { minHeight: OPTION_HEIGHT[density] },
        variant === 'segmented' && styles.segment,
        Boolean(badge) && styles.withBadge,
        selected && styles.selectedOption,
        style,
      ]}
    >
      <Text numberOfLines={1} style={[styles.optionLabel, selected && styles.selectedLabel]}>
        {label}
      </Text>
      {badge ? (
        <Text
          numberOfLines={1}
          style={[styles.badge, selected && styles.selectedLabel]}
          testID={props.testID ? `${props.testID}.badge` : undefined}
        >
          {badge}
        </Text>
      ) : null}
    </Touchable>
  )
}

/** The track in which buttons of the variant "segmented" lie: each leads to another view of the same thing. */
export function SegmentTrack({ label, children }: { label?: string; children: ReactNode }) {
  // Only the track gets a role here: an option inside it stays a button unless its owner passes an
  // accessibilityRole.
  const styles = useThemedStyles(createStyles)
  return (
    <View accessibilityLabel={label} accessibilityRole="tablist" style={styles.track}>
      {children}
    </View>
  )
}

interface RowButtonProps extends ChoiceProps {
  children: ReactNode
  /**
   * Leave it undefined for a row that opens nothing: false would announce it as something closed
   * that can be opened.
   */
  expanded?: boolean
  /**
   * Enough by itself to keep the row enabled, since Touchable asks for either handler.
   */
  onLongPress?: () => void
  selectedTone?: 'default' | 'primary'
}

/** A whole list row that can be pressed. */
export function MainWindowRowButton(props: RowButtonProps) {
  // The children and both handlers reach Touchable through the rest. No hitSlop is passed, as the
  // row style is already at least 44 high.
  const { expanded, selected = false, selectedTone = 'default', style, ...rest } = props
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      {...rest}
      accessibilityState={{ ...props.accessibilityState, expanded, selected }}
      style={[styles.row, selected && (selectedTone === 'primary' ? styles.primaryRow : styles.selectedRow), style]}
    />
  )
}

/**
 * Here the caller's style comes before the selected one, unlike in the other controls: a border
 * colour from outside gives way to the mark of the choice.
 */
export function MainWindowCardButton(props: ChoiceProps & { children: ReactNode }) {
  const { selected = false, style, ...rest } = props
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      {...rest}
      accessibilityState={{ ...props.accessibilityState, selected }}
      style={[styles.card, style, selected && styles.selectedCard]}
    />
  )
}

/**
 * Role and state can't be passed in: the role is Touchable's default, button, and the state
 * follows from active.
 */
interface ActionPillProps extends Omit<ChoiceProps, 'accessibilityRole' | 'accessibilityState' | 'selected'> {
  label: string
  active?: boolean
  accessibilityHint?: string
}

/**
 * An inactive pill hands on undefined and not false, so Touchable sets neither aria-selected nor
 * aria-pressed, and the pill reads as a plain button instead of a toggle that is off.
 */
export function ActionPill({ active = false, label, style, ...rest }: ActionPillProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      {...rest}
      accessibilityLabel={rest.accessibilityLabel ?? label}
      accessibilityState={{ selected: active || undefined }}
      hitSlop={touchSlop(PILL_HEIGHT)}
      style={[styles.pill, active && styles.selectedOption, style]}
    >
      <Text numberOfLines={1} style={[styles.optionLabel, active && styles.selectedLabel]}>
        {label}
      </Text>
    </Touchable>
  )
}

interface InfoPillProps {
  label: string
  strong?: boolean
  /**
   * Both tones other than default also switch the text to ctaText, to go with their filled
   * background. They combine freely with strong, which changes only padding and weight.
   */
  tone?: 'default' | 'primary' | 'attention'
  testID?: string
}

/** A word about the state of something; it can't be pressed. */
export function InfoPill({ label, strong = false, tone = 'default', testID }: InfoPillProps) {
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
 * The order of the keys here has no effect; the order in each component's style array does, where
 * the later entry wins. The "as const" keeps values such as 'row' from widening to string, which
 * style props would refuse.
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
    track: {
      flexDirection: 'row',
      padding: spacing.xs,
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
    // The stripe takes its width from the margin: the text stays in line with its neighbours.
    primaryRow: {
      backgroundColor: colors.surfaceListExpanded,
      borderLeftWidth: 3,
      borderLeftColor: colors.cta,
      paddingLeft: spacing.lg - 3,
    },
    card: {
      padding: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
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
    info: {
      justifyContent: 'center',
      borderRadius: radius.pill,
      paddingHorizontal: spacing.sm,
      backgroundColor: colors.surfaceChip,
    },
    strongInfo: { paddingHorizontal: spacing.md },
    primaryInfo: { backgroundColor: colors.cta },
    attentionInfo: { backgroundColor: colors.statusAwaiting },
    infoLabel: { ...textStyles.caption, color: colors.textPrimary },
    strongLabel: { fontWeight: fontWeight.semibold },
    invertedLabel: { color: colors.ctaText },
  }) as const
