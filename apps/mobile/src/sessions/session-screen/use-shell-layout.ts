import { useWindowDimensions } from 'react-native'
import { useMobileKeyboardState } from '@/ui/keyboard/keyboard-state'
import { buildSessionNativeShellLayout } from '../composer/composer-layout'

/** How high things may grow in this screen as it is now, with or without a keyboard. */
export function useSessionShellLayout() {
  const { height: screenHeight } = useWindowDimensions()
  const { height: keyboardHeight } = useMobileKeyboardState()
  return buildSessionNativeShellLayout({ screenHeight, keyboardHeight })
}
