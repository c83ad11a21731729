import type { TextStyle } from 'react-native'

/** The system reads each paragraph of a text its own way. */
export const ownDirections: TextStyle = {}
