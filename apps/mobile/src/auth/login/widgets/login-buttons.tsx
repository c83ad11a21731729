/*
 * Supplies the pressable parts that the login steps are built from, from the main button to the
 * rows and circles for other ways in. What a press does comes in as a callback, and no sign-in
 * state is kept here. Two parts do more than draw: the resend countdown runs its own clock, and
 * the back button also answers the system's Back. Styles come from one factory over the login
 * palette.
 */
import { Building2, ChevronLeft, ExternalLink, Mail, Phone, User } from 'lucide-react-native'
import { Children, isValidElement, type ReactNode, useEffect, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { Touchable } from '@/ui/buttons/touchable'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { formatResendCountdown, RESEND_COUNTDOWN_TICK_MS, resendCountdownRemaining } from '../resend-countdown'

interface ButtonProps {
  label: string
  onPress: () => void
  disabled?: boolean
  /**
   * Read by the primary and the social button; the text action and the back button take no notice
   * of it.
   */
  busy?: boolean
  testID?: string
}

/**
 * Busy blocks the press just as disabled does. The label stays in the layout at zero opacity while
 * the spinner lies over it in absolute position, so the button keeps its size when work starts and
 * ends.
 */
export function LoginPrimaryButton({ label, onPress, disabled = false, busy = false, testID }: ButtonProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityState={{ busy }}
      disabled={disabled || busy}
      // While it works, it is no fainter.
      disabledStyle={busy ? null : undefined}
      pressedStyle={styles.primaryPressed}
      onPress={onPress}
      testID={testID}
      style={styles.primary}
    >
      {busy ? (
        <View accessibilityRole="progressbar" style={styles.spinner}>
          <Spinner size={iconSize.lg} color={colors.login.primaryButtonText} />
        </View>
      ) : null}
      <Text numberOfLines={1} style={[styles.primaryLabel, busy && styles.behindSpinner]}>
        {label}
      </Text>
    </Touchable>
  )
}

export function LoginTextAction({ label, onPress, disabled = false, testID }: ButtonProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable disabled={disabled} onPress={onPress} testID={testID} style={styles.textAction}>
      <Text numberOfLines={1} style={styles.textActionLabel}>
        {label}
      </Text>
    </Touchable>
  )
}

interface CountdownProps {
  /** When a new code may be asked for, in milliseconds since the epoch. */
  deadline?: number
  countdownTemplate: string
  resendLabel: string
  onResend: () => void
  disabled?: boolean
  testID?: string
}

/**
 * Shows the time left until the deadline and then gives way to the resend action. A deadline that
 * is missing or 0 counts as passed, so the action is there from the start.
 */
export function LoginResendCountdown(props: CountdownProps) {
  const { deadline, countdownTemplate, resendLabel, onResend, disabled, testID } = props
  const styles = useThemedStyles(createStyles)
  // The clock is kept in state because a render has to follow each tick; the function is passed
  // uncalled, so it is read for the first render only.
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!deadline) return
    // Reads the real time instead of counting ticks, so timers that were held up do not stretch
    // the wait. The interval ends itself once nothing remains.
    const tick = () => {
      setNow(Date.now())
      if (resendCountdownRemaining(deadline, Date.now()) <= 0) clearInterval(timer)
    }
    const timer = setInterval(tick, RESEND_COUNTDOWN_TICK_MS)
    // Must follow the setInterval line: tick reads the timer constant when the deadline has
    // passed, and that would throw before it is assigned. The immediate call also refreshes a
    // clock that had stopped. If it stopped at second 60 and a deadline of second 150 arrives at
    // second 90, the old value would leave 90 seconds instead of 60.
    tick()
    // Runs when the deadline changes or the countdown goes away; clearing an interval that has
    // already ended does no harm.
    return () => clearInterval(timer)
  }, [deadline])
  const remaining = deadline ? resendCountdownRemaining(deadline, now) : 0
  if (remaining <= 0)
    return <LoginTextAction label={resendLabel} onPress={onResend} disabled={disabled} testID={testID} />
  // Uses the same box style as the resend action, so the minimum height does not change when one
  // replaces the other.
  return (
    <View style={styles.textAction}>
      <Text numberOfLines={1} style={styles.countdown}>
        {formatResendCountdown(countdownTemplate, remaining)}
      </Text>
    </View>
  )
}

/** To the step before. The phone's own Back leads there too. */
export function LoginBackButton({ label, onPress, disabled = false, testID }: ButtonProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // The handler is registered even while the button is disabled, and the check inside it keeps the
  // system's Back from running onPress then.
  useBackCloses(true, () => {
    if (!disabled) onPress()
  })
  return (
    <Touchable
      accessibilityLabel={label}
      disabled={disabled}
      disabledStyle={null}
      onPress={onPress}
      testID={testID}
      style={styles.back}
    >
      <ChevronLeft size={iconSize.action} strokeWidth={iconStroke.medium} color={colors.login.controlText} />
    </Touchable>
  )
}

/**
 * The keys are also the values that a row's icon prop accepts, so an icon added here can be used
 * at once.
 */
const METHOD_ICONS = { enterprise: Building2, person: User, email: Mail, phone: Phone }

interface MethodRowProps extends Omit<ButtonProps, 'label' | 'busy'> {
  title: string
  subtitle?: string
  icon?: keyof typeof METHOD_ICONS
  /** The way leads out of the app. */
  external?: boolean
}

/** Another way to sign in. */
export function LoginMethodRow(props: MethodRowProps) {
  // The default of external depends on icon, which therefore has to be destructured before it. A
  // row without an icon gets the building and the outward arrow; one with "person" gets the
  // chevron, unless external says otherwise.
  const { title, subtitle, icon = 'enterprise', external = icon === 'enterprise', disabled = false } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const Icon = METHOD_ICONS[icon]
  return (
    <Touchable
      accessibilityLabel={title}
      disabled={disabled}
      onPress={props.onPress}
      testID={props.testID}
      style={styles.method}
    >
      <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.login.secondaryText} />
      <View style={styles.methodTexts}>
        <Text numberOfLines={1} style={styles.methodTitle}>
          {title}
        </Text>
        {subtitle ? (
          <Text numberOfLines={1} style={styles.methodSubtitle}>
            {subtitle}
          </Text>
        ) : null}
      </View>
      {external ? (
        <ExternalLink size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.login.secondaryText} />
      ) : (
        <Chevron direction="right" color={colors.login.secondaryText} />
      )}
    </Touchable>
  )
}

/** Ways to sign in, with lines between them; they end the panel. */
export function LoginMethodList({ topLine = false, children }: { topLine?: boolean; children: ReactNode }) {
  // Children.toArray drops null, so a row that is left out takes no line with it. Two rows have
  // one line between them, or two lines with topLine. If the first row is missing, the next one
  // moves to index 0 and follows the rule for the first.
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.methodList}>
      {Children.toArray(children).map((row, index) => (
        <View key={isValidElement(row) ? row.key : index} style={(topLine || index > 0) && styles.methodLine}>
          {row}
        </View>
      ))}
    </View>
  )
}

export function LoginSocialRow({ children }: { children: ReactNode }) {
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.socialRow} testID="login.socialRow">
      {children}
    </View>
  )
}

interface SocialButtonProps extends Omit<ButtonProps, 'disabled'> {
  /** The provider's mark. */
  children: ReactNode
  variant?: 'default' | 'apple'
}

/**
 * Busy is only announced to accessibility services and does not disable the press. Whoever passes
 * onPress has to check for it, as the identifier step and the social row do.
 */
export function LoginSocialButton({
  label,
  onPress,
  children,
  busy = false,
  variant = 'default',
  testID,
}: SocialButtonProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityState={{ busy }}
      onPress={onPress}
      testID={testID}
      style={[styles.social, variant === 'apple' && styles.apple]}
    >
      {children}
    </Touchable>
  )
}

/**
 * Kept at module level, so each component hands useThemedStyles the same function on every render.
 * The closing "as const" keeps values such as 'center' and 'row' as literals, which the style
 * types ask for. The absolute spinner depends on the centring of the primary style for its place.
 */
const createStyles = ({ login }: Palette) =>
  ({
    primary: {
      minHeight: 52,
      alignItems: 'center',
      justifyContent: 'center',
      paddingHorizontal: spacing.lg,
      borderRadius: radius.pill,
      backgroundColor: login.primaryButtonBg,
    },
    primaryPressed: { backgroundColor: login.brandAccentPressed },
    primaryLabel: { ...textStyles.bodySmall, fontWeight: fontWeight.semibold, color: login.primaryButtonText },
    spinner: { position: 'absolute' },
    behindSpinner: { opacity: 0 },
    textAction: { minHeight: 44, alignItems: 'center', justifyContent: 'center', paddingHorizontal: spacing.md },
    textActionLabel: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: login.linkText },
    countdown: { ...textStyles.bodySmall, color: login.secondaryText },
    // The chevron's tip stands at the panel's margin.
    back: {
      width: 44,
      height: 44,
      marginLeft: -19,
      marginTop: -spacing.md,
      marginBottom: -spacing.sm,
      alignItems: 'center',
      justifyContent: 'center',
    },
    method: {
      minHeight: 56,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      paddingVertical: spacing.sm,
    },
    methodList: { marginBottom: -spacing.md },
    methodLine: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: login.panelBorder },
    methodTexts: { flex: 1, minWidth: 0 },
    methodTitle: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: login.controlText },
    methodSubtitle: { ...textStyles.caption, color: login.secondaryText },
    socialRow: { flexDirection: 'row', justifyContent: 'center', gap: spacing.lg, marginBottom: spacing.md },
    social: {
      width: 48,
      height: 48,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: login.controlBorder,
    },
    apple: { backgroundColor: login.appleCircleBg, borderWidth: 0 },
  }) as const
