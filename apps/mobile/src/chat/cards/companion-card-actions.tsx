/*
 * Lays out a card's buttons in a row and changes to a column once a label wraps. The container
 * shares its arrangement through a context: buttons measure their labels and report a wrap, and
 * the container answers with the stacked state, which makes them full width. The change goes one
 * way for as long as the container is mounted, so the layout can't swing back and forth between
 * the two.
 */
import { createContext, type ReactNode, useContext, useMemo, useState } from 'react'
import { type StyleProp, View, type ViewStyle } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'

interface Arrangement {
  stacked: boolean
  onWrap(): void
}
/**
 * Null means that a button stands outside such a container; it then measures nothing and keeps its
 * own width.
 */
const ArrangementContext = createContext<Arrangement | null>(null)

interface ActionsProps {
  children: ReactNode
  style?: StyleProp<ViewStyle>
  onStacked?: () => void
}

/** The buttons of a card: side by side until a label needs a second line, from then on one below the other. */
export function CompanionCardActions({ children, style, onStacked }: ActionsProps) {
  const styles = useThemedStyles(createStyles)
  const [stacked, setStacked] = useState(false)
  // The memo spares the buttons a render when nothing has changed. It holds just as long as the
  // caller passes the same `onStacked` function.
  const arrangement = useMemo(
    () => ({
      stacked,
      // Several labels may wrap in the same layout pass, before the buttons render again. Setting
      // the state twice does no harm, but `onStacked` can then run more than once.
      onWrap() {
        setStacked(true)
        onStacked?.()
      },
    }),
    [stacked, onStacked],
  )
  return (
    <ArrangementContext value={arrangement}>
      <View
        style={[styles.actions, stacked && styles.stacked, style]}
        testID={stacked ? 'companion.cardActions.stacked' : undefined}
      >
        {children}
      </View>
    </ArrangementContext>
  )
}

interface ButtonProps {
  label: string
  onPress?: (() => void) | undefined
  primary?: boolean
  busy?: boolean
  disabled?: boolean
  accessibilityLabel?: string
  testID?: string
  style?: StyleProp<ViewStyle>
}

/**
 * Busy and disabled both block presses, but just disabled fades the button. While busy the spinner
 * takes the label's place, and the accessibility label still names the button.
 */
export function CompanionCardButton(props: ButtonProps) {
  const { label, primary = false, busy = false, disabled = false } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const arrangement = useContext(ArrangementContext)
  // Measuring ends once the buttons are stacked. A label too long even for the full width would
  // otherwise go on reporting.
  const watches = arrangement && !arrangement.stacked
  return (
    <Touchable
      accessibilityLabel={props.accessibilityLabel ?? label}
      accessibilityState={{ busy }}
      disabled={disabled || busy}
      disabledStyle={disabled ? styles.disabled : null}
      hitSlop={{ top: 3, bottom: 3 }}
      onPress={props.onPress}
      style={[styles.button, primary && styles.primary, arrangement?.stacked && styles.wide, props.style]}
      testID={props.testID}
    >
      {busy ? (
        <Spinner size={iconSize.md} color={primary ? colors.ctaText : colors.textSecondary} />
      ) : (
        <Text
          onLayout={
            watches
              ? ({ nativeEvent }) => {
                  // Halfway between one line and two, which leaves room for rounding. With a line
                  // height of 20 the limit is 30: one line of 20 stays, two lines of 40 stack the
                  // buttons.
                  if (nativeEvent.layout.height > textStyles.bodySmall.lineHeight * 1.5) arrangement.onWrap()
                }
              : undefined
          }
          style={[styles.label, primary && styles.primaryLabel]}
        >
          {label}
        </Text>
      )}
    </Touchable>
  )
}

/**
 * In a column `flexGrow` acts on the height, so `wide` sets it to 0 and takes its width from the
 * percentage.
 */
const createStyles = (colors: Palette) =>
  ({
    actions: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm, marginTop: spacing.md },
    stacked: { flexDirection: 'column', flexWrap: 'nowrap', width: '100%' },
    button: {
      flexGrow: 1,
      flexShrink: 1,
      minHeight: 38,
      alignItems: 'center',
      justifyContent: 'center',
      paddingHorizontal: spacing.lg,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    primary: { backgroundColor: colors.cta },
    wide: { width: '100%', flexGrow: 0 },
    disabled: { opacity: 0.45 },
    label: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, textAlign: 'center', color: colors.textPrimary },
    primaryLabel: { color: colors.ctaText },
  }) as const
