import type { ViewStyle } from 'react-native'

/** For a list that is also dragged sideways: without this the browser takes every drag in it for a scroll. */
export const verticalScrollStyle = { touchAction: 'pan-y pinch-zoom' } as ViewStyle
