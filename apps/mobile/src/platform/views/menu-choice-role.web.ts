import type { AccessibilityRole } from 'react-native'

/** In a browser a plain entry cannot be on or off. */
export const menuChoiceRole = 'menuitemcheckbox' as AccessibilityRole
