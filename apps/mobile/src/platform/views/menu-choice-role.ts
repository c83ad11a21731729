import type { AccessibilityRole } from 'react-native'

/** An entry of a menu that is on or off. */
export const menuChoiceRole: AccessibilityRole = 'menuitem'
