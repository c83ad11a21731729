import { iosKeyboardOverlap, type KeyboardFrame, type WindowSize } from '@/ui/keyboard/docked-keyboard'

/** Of the composer that floats over its screen, in points. */
export const composerGeometry = {
  cornerRadius: 30,
  horizontalInset: 16,
  keyboardGap: 8,
  restingGap: 8,
  pillHeight: 55,
} as const

/** What the composer needs around its text. */
export const composerRowChrome = { expanded: 78, collapsed: 22, verticalPadding: 12 } as const

/** Where the composer last stood, and in which window. */
export interface RememberedComposerGeometry {
  x: number
  y: number
  width: number
  height: number
  windowWidth: number
  windowHeight: number
}

type Remembered = RememberedComposerGeometry | null

/** A place from before the phone was turned, or the window split, says nothing. */
function fitting(geometry: Remembered, windowWidth: number, windowHeight: number): Remembered {
  if (!geometry) return null
  const { y, width, height } = geometry
  const isSameWindow =
    Math.abs(geometry.windowWidth - windowWidth) < 1 && Math.abs(geometry.windowHeight - windowHeight) < 1
  return isSameWindow && width > 0 && height > 0 && y >= 0 && y + height <= windowHeight ? geometry : null
}

/** From the bottom of the window up to the composer. */
export function composerRestingBottom(
  geometry: Remembered,
  windowWidth: number,
  windowHeight: number,
  safeAreaBottom: number,
): number {
  const known = fitting(geometry, windowWidth, windowHeight)
  return known ? windowHeight - known.y - known.height : safeAreaBottom + composerGeometry.restingGap
}

export const composerPillHeight = (geometry: Remembered, windowWidth: number, windowHeight: number): number =>
  fitting(geometry, windowWidth, windowHeight)?.height ?? composerGeometry.pillHeight

export const composerBottomContentPadding = (whole: number, ...taken: [number, number]): number =>
  Math.max(0, whole - taken[0] - taken[1])

/** How far a resting keyboard reaches up into the window; nothing when it floats. */
export function dockedKeyboardHeight(frame: KeyboardFrame | null, window: WindowSize, systemBar: number): number {
  if (!frame || frame.screenY <= 0) return 0
  // Android's frames end above the bar of the system. The keyboard stands on the bottom of the window.
  return iosKeyboardOverlap({ ...frame, height: frame.height + systemBar }, window)
}
