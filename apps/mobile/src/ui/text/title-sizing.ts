import { navigationChrome, spacing } from '@/theme/tokens'

/** The widest title that leaves a header room for its buttons. */
export function navigationTitleMaxWidth(windowWidth: number, { barItems = 3, max = 260 } = {}): number {
  return Math.max(0, Math.min(max, windowWidth - barItems * navigationChrome.target - 4 * spacing.lg))
}

/** The widest title that stays centred between `sideButtons` buttons on each side. */
export function centeredHomeTitleWidth(windowWidth: number, sideButtons: number): number {
  const { target } = navigationChrome
  const side = target * Math.max(1, sideButtons) + 2 * spacing.lg + spacing.md
  return Math.max(target, Math.min(360, windowWidth - 2 * side))
}

/**
 * How far a title at the end of its slot moves towards the start to stand centred on `center`. It never leaves the slot,
 * so beside wide buttons it stands as near to the centre as it can.
 */
export function balancedTitleShift(title: {
  center: number
  contentWidth: number
  slotStart: number
  slotEnd: number
}): number {
  const { center, contentWidth, slotStart, slotEnd } = title
  const end = Math.min(slotEnd, Math.max(slotStart + contentWidth, center + contentWidth / 2))
  return Math.min(0, end - slotEnd)
}
