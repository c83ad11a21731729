import { View, type ViewProps } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useMobileKeyboardState } from './keyboard-state'

// Android draws the keyboard over the app and leaves the window as large as it is.

/** How much of the window the keyboard covers, from the lower edge. The system counts it without its own bar there. */
export function useKeyboardCover(enabled = true): number {
  const { height } = useMobileKeyboardState(enabled)
  const { bottom } = useSafeAreaInsets()
  return height > 0 ? height + bottom : 0
}

interface AboveKeyboardProps extends ViewProps {
  enabled?: boolean
}

/** Ends at the lower edge of the window, where its content keeps clear of the system's bar, or that far into the keyboard. */
export function AboveKeyboard({ enabled, style, ...view }: AboveKeyboardProps) {
  const { height } = useMobileKeyboardState(enabled)
  return <View {...view} style={[style, { paddingBottom: height }]} />
}
