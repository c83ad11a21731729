/*
 * Wraps Touchable so that busy, selected and expanded reach assistive technology, and a busy
 * control is disabled as well.
 */
import type { ReactNode } from 'react'
import type { Insets, StyleProp, ViewStyle } from 'react-native'
import { Touchable } from '@/ui/buttons/touchable'

interface InteractionTouchButtonProps {
  accessibilityLabel?: string
  accessibilityHint?: string
  busy?: boolean
  disabled?: boolean
  selected?: boolean
  expanded?: boolean
  hitSlop?: number | Insets
  onPress?: () => void
  style?: StyleProp<ViewStyle>
  testID?: string
  children: ReactNode
}

/** Every control of the panel. */
export function InteractionTouchButton(props: InteractionTouchButtonProps) {
  // Without a default, expanded stays undefined and is left out of the accessibility state; a
  // default of false would announce ordinary buttons as collapsed.
  const { busy = false, disabled = false, selected = false, expanded, ...rest } = props
  return (
    <Touchable
      {...rest}
      accessibilityState={{ busy, selected, ...(expanded !== undefined && { expanded }) }}
      disabled={disabled || busy}
    />
  )
}
