/*
 * Centres an icon in a square of the given size and leaves the press and the disabled state to
 * Touchable.
 */
import type { ReactNode } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTheme } from '@/theme/theme-provider'
import { navigationChrome, radius } from '@/theme/tokens'
import { touchSlop } from './interaction-styles'
import { Touchable } from './touchable'

interface HeaderButtonProps {
  /**
   * Required, because an icon has no text to read out.
   */
  accessibilityLabel: string
  /** The icon. */
  children: ReactNode
  onPress?: () => void
  disabled?: boolean
  /**
   * Without it the button has no background of its own.
   */
  prominent?: boolean
  /**
   * Width and height alike: 36 gains a slop of 4 on each side, 44 or more gains none.
   */
  size?: number
  testID?: string
}

/** The round icon button of headers and floating bars. */
export function HomeHeaderGlassButton(props: HeaderButtonProps) {
  const { disabled = false, prominent = false, size = navigationChrome.target } = props
  const { colors } = useTheme()
  return (
    <Touchable
      accessibilityLabel={props.accessibilityLabel}
      disabled={disabled}
      disabledStyle={styles.disabled}
      hitSlop={touchSlop(size, size)}
      onPress={props.onPress}
      testID={props.testID}
      style={[
        styles.button,
        { width: size, height: size },
        prominent && { backgroundColor: colors.cta, borderRadius: radius.pill },
      ]}
    >
      <View pointerEvents="none">{props.children}</View>
    </Touchable>
  )
}

/**
 * The disabled style here replaces Touchable's default one of 0.4.
 */
const styles = StyleSheet.create({
  button: { flexShrink: 0, alignItems: 'center', justifyContent: 'center' },
  disabled: { opacity: 0.46 },
})
