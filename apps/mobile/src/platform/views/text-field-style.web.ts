import type { TextStyle } from 'react-native'

/**
 * The caret in the app's colour, and no ring inside the frame that shows the focus already. A field of several lines is
 * as high as its text, as on Android.
 */
export const textFieldStyle = (caretColor: string, multiline?: boolean) =>
  ({ caretColor, outlineStyle: 'none', ...(multiline && { fieldSizing: 'content' }) }) as unknown as TextStyle
