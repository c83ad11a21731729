import { KeyboardState, useAnimatedKeyboard, useDerivedValue } from 'react-native-reanimated'

/** The height of the keyboard in every frame of its way in or out; null while it rests. */
export function useMovingKeyboardHeight() {
  const { height, state } = useAnimatedKeyboard({
    isStatusBarTranslucentAndroid: true,
    isNavigationBarTranslucentAndroid: true,
  })
  return useDerivedValue<number | null>(() =>
    state.get() === KeyboardState.OPENING || state.get() === KeyboardState.CLOSING ? height.get() : null,
  )
}
