import { useSharedValue } from 'react-native-reanimated'

/** Browsers make room for the keyboard by themselves. */
export const useMovingKeyboardHeight = () => useSharedValue<number | null>(null)
