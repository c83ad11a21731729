import type { ReactNode } from 'react'
import { type StyleProp, useWindowDimensions, View, type ViewStyle } from 'react-native'
import Animated, { useAnimatedStyle, useDerivedValue } from 'react-native-reanimated'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useMovingKeyboardHeight } from '@/platform/screen/moving-keyboard'
import { useMobileKeyboardState } from '@/ui/keyboard/keyboard-state'
import { dockedKeyboardHeight } from './composer-geometry'

interface DockProps {
  restingBottom: number
  keyboardGap: number
}

/** What a docked keyboard covers, in every frame of its way. One that floats covers nothing. */
export function useComposerDockKeyboardHeight() {
  const window = useWindowDimensions()
  const { frame } = useMobileKeyboardState()
  const { bottom } = useSafeAreaInsets()
  const settled = dockedKeyboardHeight(frame, window, bottom)
  const moving = useMovingKeyboardHeight()
  return useDerivedValue(() => moving.get() ?? settled, [settled])
}

/** Keeps the place of a floating composer free, above the keyboard too. */
export function DockKeyboardBottomSpacer({ restingBottom, keyboardGap }: DockProps) {
  const keyboard = useComposerDockKeyboardHeight()
  const style = useAnimatedStyle(
    () => ({ height: Math.max(restingBottom, keyboard.get() + keyboardGap) }),
    [restingBottom, keyboardGap],
  )
  return <Animated.View pointerEvents="none" style={style} />
}

interface DockKeyboardLiftProps extends DockProps {
  active: boolean
  style?: StyleProp<ViewStyle>
  children?: ReactNode
}

/** Holds a floating composer. Here the screen around it makes room for the keyboard. */
export function DockKeyboardLift({ style, children }: DockKeyboardLiftProps) {
  return <View style={style}>{children}</View>
}
