import type { TextStyle } from 'react-native'

/** Android takes the caret's colour from properties and draws no ring of its own. */
export const textFieldStyle = (_caretColor: string, _multiline?: boolean): TextStyle => ({})
