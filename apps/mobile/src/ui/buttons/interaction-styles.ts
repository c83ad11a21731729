import { type Insets, StyleSheet } from 'react-native'

/** How every control of the app looks while it is held down or cannot be used. */
export const mobileInteractionStyles = StyleSheet.create({
  pressed: { opacity: 0.72 },
  disabled: { opacity: 0.4 },
})

const TOUCH_TARGET = 44

/** What a control adds above and below a face that is lower than a finger needs. */
export function touchSlop(minHeight: number): Insets | undefined {
  const slop = Math.max(0, (TOUCH_TARGET - minHeight) / 2)
  return slop > 0 ? { top: slop, bottom: slop } : undefined
}
