import type { ViewStyle } from 'react-native'

/** For a list that is also dragged sideways; the system tells the two apart by itself. */
export const verticalScrollStyle: ViewStyle = {}
