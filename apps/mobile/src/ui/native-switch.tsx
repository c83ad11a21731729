/*
 * Draws the platform's switch in the theme's colours, inside a view that speaks for it when a
 * label is given.
 */
import { Switch, View } from 'react-native'
import { useTheme } from '@/theme/theme-provider'

interface NativeSwitchProps {
  value: boolean
  /**
   * Gets the wanted value; the switch shows `value`, so the owner has to store the change and pass
   * it back.
   */
  onValueChange?: (value: boolean) => void
  accessibilityLabel?: string
  disabled?: boolean
  /** The colour of the switched-on track. */
  seedColor?: string
  testID?: string
}

/** The system's switch, spoken as one element when it has a label. */
export function NativeSwitch(props: NativeSwitchProps) {
  const { value, onValueChange, accessibilityLabel, disabled = false, testID } = props
  const { colors } = useTheme()
  // With a label the wrapper is the one accessible element, so it must answer an assistive tap
  // itself by asking for the opposite value. Without one it steps aside and the inner switch is
  // reached directly.
  const labelled = Boolean(accessibilityLabel)
  const on = props.seedColor ?? colors.cta
  return (
    <View
      accessible={labelled}
      accessibilityRole="switch"
      accessibilityLabel={accessibilityLabel}
      accessibilityState={{ checked: value, disabled }}
      onAccessibilityTap={labelled && !disabled ? () => onValueChange?.(!value) : undefined}
    >
      <Switch
        value={value}
        disabled={disabled}
        onValueChange={onValueChange}
        thumbColor={colors.ctaText}
        trackColor={{ false: colors.borderStrong, true: on }}
        testID={testID}
      />
    </View>
  )
}

export const usesNativeSwitch = () => true
