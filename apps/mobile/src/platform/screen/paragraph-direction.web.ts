import type { TextStyle } from 'react-native'

/** Arabic and English paragraphs of one text are each read their own way, from their own side. */
export const ownDirections = { unicodeBidi: 'plaintext' } as TextStyle
