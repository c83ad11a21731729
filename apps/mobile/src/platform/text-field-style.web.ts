import type { TextStyle } from 'react-native'

/** The caret in the app's colour, and no ring inside the frame that shows the focus already. */
export const textFieldStyle = (caretColor: string) => ({ caretColor, outlineStyle: 'none' }) as unknown as TextStyle
