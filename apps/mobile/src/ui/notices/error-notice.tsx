/*
 * Draws a failure as a card: an icon, a selectable message with an optional description and a
 * cross to dismiss it, then further content and a wrapping row of actions. The card keeps no state
 * of its own. Whether it is shown, busy or disabled is up to the caller, who also has to take it
 * away after `onDismiss`. The action buttons are a separate component that the caller passes in,
 * drawn from the same styles.
 */
import { CircleAlert, X } from 'lucide-react-native'
import type { ComponentProps, ReactNode } from 'react'
import { StyleSheet, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, lineHeight, radius, spacing, textStyles, typeScale } from '@/theme/tokens'
import { Touchable } from '../buttons/touchable'
import { Text } from '../text/text'

/**
 * Accepts what a View accepts, so a `testID` or an accessibility prop given here lands on the card
 * itself.
 */
interface ErrorNoticeProps extends ComponentProps<typeof View> {
  message: string
  messageTestID?: string
  description?: string
  /**
   * Replaces the default circle. It is drawn inside a hidden view, so a screen reader doesn't tell
   * what only the icon says.
   */
  icon?: ReactNode
  /** A row of `ErrorNoticeAction`. */
  actions?: ReactNode
  /**
   * Without it no cross is drawn, and the other dismiss props have no effect.
   */
  onDismiss?: () => void
  /**
   * The cross has no text and there is no default label, so pass this together with `onDismiss`.
   */
  dismissLabel?: string
  dismissHint?: string
  dismissTestID?: string
  dismissDisabled?: boolean
  /**
   * Sets only the accessibility state here. Dimming and blocking the cross go with
   * `dismissDisabled`.
   */
  dismissBusy?: boolean
}

/** A failure, told where it happened. The message can be copied. */
export function ErrorNotice(props: ErrorNoticeProps) {
  const { message, messageTestID, description, icon, actions, children, style, ...rest } = props
  // What remains in `view` is spread onto the card, so a new prop of the notice's own has to be
  // taken out in one of these two steps. `style` is taken out above to be merged after the card's
  // style instead of replacing it.
  const { onDismiss, dismissLabel, dismissHint, dismissTestID, dismissDisabled, dismissBusy, ...view } = rest
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  return (
    <View {...view} style={[styles.card, style]}>
      <View style={styles.header}>
        <View aria-hidden style={styles.icon}>
          {icon ?? <CircleAlert size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.statusError} />}
        </View>
        <View style={styles.heading}>
          <Text selectable style={styles.message} testID={messageTestID}>
            {message}
          </Text>
          {description ? <Text style={styles.description}>{description}</Text> : null}
        </View>
        {onDismiss ? (
          <Touchable
            accessibilityLabel={dismissLabel}
            accessibilityHint={dismissHint}
            accessibilityState={{ busy: Boolean(dismissBusy) }}
            disabled={dismissDisabled}
            disabledStyle={styles.disabled}
            hitSlop={4}
            onPress={onDismiss}
            testID={dismissTestID}
            style={styles.dismiss}
          >
            <X size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
          </Touchable>
        ) : null}
      </View>
      {children ? <View style={styles.content}>{children}</View> : null}
      {actions ? <View style={styles.actions}>{actions}</View> : null}
    </View>
  )
}

interface ErrorNoticeActionProps {
  label: string
  icon?: ReactNode
  onPress?: () => void
  disabled?: boolean
  busy?: boolean
  hint?: string
  /**
   * Fills the pill and gives its border the same colour; the others show an outline only.
   */
  primary?: boolean
  testID?: string
}

/**
 * The outer box is at least 44 high to touch, while the pill drawn inside it may be lower. The
 * label is both the visible text and the accessible name.
 */
export function ErrorNoticeAction(props: ErrorNoticeActionProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      accessibilityLabel={props.label}
      accessibilityHint={props.hint}
      accessibilityState={{ busy: Boolean(props.busy) }}
      disabled={props.disabled}
      disabledStyle={styles.disabled}
      onPress={props.onPress}
      testID={props.testID}
      style={styles.action}
    >
      <View style={[styles.actionFace, props.primary && styles.primaryFace]}>
        {props.icon}
        <Text style={styles.actionLabel}>{props.label}</Text>
      </View>
    </Touchable>
  )
}

/**
 * Side of the square around the cross. The negative margins below take the excess back: with a
 * line height L the button fills 44 + (L - 44) = L of the row's height, so it doesn't make a
 * one-line notice taller.
 */
const TARGET = 44

/**
 * The icon's top margin is half of what the line height exceeds it by, which centres it on the
 * first line of a message that wraps. `heading` may shrink to nothing, so a long message breaks
 * into lines instead of pushing the cross out of the card. The pill's minimum height is one line
 * of text plus its padding above and below.
 */
const createStyles = (colors: Palette) =>
  ({
    card: {
      gap: spacing.lg,
      padding: spacing.lg,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radius.container,
      backgroundColor: colors.surfaceElevated,
    },
    header: { flexDirection: 'row', alignItems: 'flex-start', gap: spacing.sm },
    icon: { marginTop: (lineHeight.caption - iconSize.sm) / 2 },
    heading: { flex: 1, minWidth: 0 },
    message: { fontSize: typeScale.footnote, lineHeight: lineHeight.caption, color: colors.textPrimary },
    description: { fontSize: typeScale.footnote, lineHeight: lineHeight.caption, color: colors.textSecondary },
    dismiss: {
      width: TARGET,
      height: TARGET,
      // The cross, not its target, stands on the first line and at the margin.
      marginVertical: (lineHeight.caption - TARGET) / 2,
      marginRight: (iconSize.sm - TARGET) / 2,
      alignItems: 'center',
      justifyContent: 'center',
    },
    disabled: { opacity: 0.5 },
    content: { gap: spacing.sm },
    actions: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: spacing.md },
    action: { minHeight: 44, maxWidth: '100%', justifyContent: 'center' },
    actionFace: {
      flexDirection: 'row',
      alignItems: 'center',
      justifyContent: 'center',
      gap: spacing.sm,
      minHeight: lineHeight.bodySmall + 2 * spacing.sm,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.sm,
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    primaryFace: { backgroundColor: colors.surfaceChip, borderColor: colors.surfaceChip },
    actionLabel: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary, flexShrink: 1 },
  }) as const
