import type { ViewStyle } from 'react-native'

/** In a browser the keyboard would still find its way into content that is merely transparent. */
export const hiddenContentStyle = { opacity: 0, visibility: 'hidden' } as ViewStyle
