import { type ComponentProps, createContext, type ReactNode, type Ref, useContext } from 'react'
import { type AccessibilityState, type Insets, Pressable, type StyleProp, View, type ViewStyle } from 'react-native'
import { HitArea } from '@/platform/touch/hit-area'
import type { ViewRef } from '../view-ref'
import { mobileInteractionStyles } from './interaction-styles'

type PressableProps = ComponentProps<typeof Pressable>

export interface TouchableProps
  extends Omit<PressableProps, 'accessibilityState' | 'children' | 'disabled' | 'hitSlop' | 'ref' | 'style'> {
  accessibilityState?: AccessibilityState
  children?: ReactNode
  disabled?: boolean
  disabledStyle?: StyleProp<ViewStyle>
  hitSlop?: number | Insets
  pressedStyle?: StyleProp<ViewStyle>
  ref?: Ref<ViewRef>
  style?: StyleProp<ViewStyle>
}

/** True for the face of a menu's trigger or of a row that is one control: what is around it takes the press and speaks for it. */
export const MenuTriggerFace = createContext(false)

/**
 * What every control that can be pressed is made of. It is disabled when it has nothing to do, tells its state to the
 * browser too, and can be touched beyond its face.
 */
export function Touchable(props: TouchableProps) {
  const { accessibilityRole = 'button', accessibilityState, children, hitSlop, style, ...rest } = props
  const { disabledStyle = mobileInteractionStyles.disabled, pressedStyle = mobileInteractionStyles.pressed } = rest
  const disabled = Boolean(props.disabled) || !(props.onPress || props.onLongPress)
  if (useContext(MenuTriggerFace)) {
    return (
      <View
        aria-label={props.accessibilityLabel}
        style={[style, props.disabled && disabledStyle]}
        testID={props.testID}
      >
        {children}
      </View>
    )
  }
  return (
    // Browsers have another element for each role, and the touches of the last one would be followed.
    <Pressable
      key={accessibilityRole}
      {...rest}
      {...ariaState(accessibilityRole, accessibilityState)}
      accessibilityRole={accessibilityRole}
      aria-disabled={disabled}
      disabled={disabled}
      hitSlop={hitSlop}
      onLongPress={disabled ? undefined : props.onLongPress}
      onPress={disabled ? undefined : props.onPress}
      style={({ pressed }) => [style, pressed && pressedStyle, disabled && disabledStyle]}
    >
      {hitSlop !== undefined && !disabled ? <HitArea slop={hitSlop} /> : null}
      {children}
    </Pressable>
  )
}

/** The state as attributes, which Android and browsers both read; a browser's button is pressed, not selected. */
function ariaState(role: string, { busy, checked, expanded, selected }: AccessibilityState = {}) {
  return {
    'aria-busy': busy,
    'aria-checked': checked,
    'aria-expanded': expanded,
    'aria-selected': selected,
    ...(role === 'button' && { 'aria-pressed': selected }),
  }
}
