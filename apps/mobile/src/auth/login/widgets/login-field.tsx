/*
 * Draws the text input of the sign-in form: a rounded shell around an optional prefix and the real
 * TextInput. The caller owns the text through value, while the component itself remembers only
 * whether the input has focus. Focus and text together choose the border colour, and an error
 * overrides both. The phone variant is the same field with its keyboard and autofill props filled
 * in.
 */
import { type ComponentProps, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'

type InputProps = ComponentProps<typeof TextInput>

/**
 * The text is a required string because the field compares it with an empty one; undefined would
 * count as filled.
 */
interface FieldProps extends InputProps {
  value: string
  error?: boolean
  center?: boolean
  /** Stands before the text, such as a country code. */
  prefix?: string
}

/** One line of the sign-in form. It lights up while it is used or holds something. */
export function LoginSkinInput({
  error = false,
  center = false,
  prefix,
  editable = true,
  testID,
  ...input
}: FieldProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const [focused, setFocused] = useState(false)
  // The value is not taken out of the rest props, so the same text is read here and passed on to
  // TextInput by the spread.
  const active = focused || input.value !== ''
  return (
    <View
      style={[styles.shell, active && styles.active, error && styles.error]}
      testID={testID && prefix ? `${testID}.shell` : undefined}
    >
      {prefix ? (
        <View aria-hidden style={styles.prefix}>
          <Text numberOfLines={1} style={styles.prefixText}>
            {prefix}
          </Text>
        </View>
      ) : null}
      <TextInput
        accessibilityLabel={input.placeholder}
        placeholderTextColor={colors.login.controlPlaceholder}
        {...input}
        editable={editable}
        testID={testID}
        onFocus={(event) => {
          // This handler stands after the spread and so replaces the caller's own, which has to be
          // called from here or it would be lost.
          setFocused(true)
          input.onFocus?.(event)
        }}
        onBlur={(event) => {
          setFocused(false)
          input.onBlur?.(event)
        }}
        // The placeholder of an empty field stays light.
        style={[styles.input, input.value !== '' && styles.filledInput, center && styles.center]}
      />
    </View>
  )
}

/**
 * The presets come before the spread, so a caller can still replace one of them, such as
 * keyboardType.
 */
export function LoginSkinPhoneInput(props: FieldProps & { prefix: string }) {
  return <LoginSkinInput keyboardType="phone-pad" autoComplete="tel" textContentType="telephoneNumber" {...props} />
}

/**
 * Kept outside the component, so useThemedStyles is handed the same function on each render.
 */
const createStyles = ({ login }: Palette) =>
  ({
    shell: {
      minHeight: 52,
      flexDirection: 'row',
      alignItems: 'center',
      paddingHorizontal: 20,
      borderRadius: radius.pill,
      borderWidth: 1.5,
      borderColor: login.controlBorder,
      backgroundColor: login.controlBg,
    },
    active: { borderColor: login.controlBorderActive },
    error: { borderColor: login.loginError },
    prefix: {
      borderRightWidth: StyleSheet.hairlineWidth,
      borderRightColor: login.controlBorder,
      paddingRight: spacing.md,
      marginRight: spacing.md,
    },
    prefixText: { ...textStyles.bodyLarge, lineHeight: undefined, color: login.controlText },
    input: {
      flex: 1,
      minWidth: 0,
      minHeight: 48,
      paddingVertical: 0,
      fontSize: textStyles.bodyLarge.fontSize,
      color: login.controlPlaceholder,
    },
    filledInput: { fontWeight: fontWeight.semibold, color: login.controlText },
    center: { textAlign: 'center', letterSpacing: 2 },
  }) as const
