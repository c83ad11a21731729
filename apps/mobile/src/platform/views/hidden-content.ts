import type { ViewStyle } from 'react-native'

/** Content that stays laid out and scrolled while nobody sees it. */
export const hiddenContentStyle: ViewStyle = { opacity: 0 }
