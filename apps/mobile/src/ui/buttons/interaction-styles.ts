import { type Insets, StyleSheet } from 'react-native'

/** How every control of the app looks while it is held down or cannot be used. */
export const mobileInteractionStyles = StyleSheet.create({
  pressed: { opacity: 0.72 },
  disabled: { opacity: 0.4 },
})

const TOUCH_TARGET = 44

/** What a control adds around a face that is smaller than a finger needs. */
export function touchSlop(height: number, width = TOUCH_TARGET): Insets | undefined {
  const upright = Math.max(0, (TOUCH_TARGET - height) / 2)
  const aside = Math.max(0, (TOUCH_TARGET - width) / 2)
  return upright + aside > 0 ? { top: upright, bottom: upright, left: aside, right: aside } : undefined
}
