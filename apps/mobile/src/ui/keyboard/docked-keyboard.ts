export interface WindowSize {
  width: number
  height: number
}

export interface KeyboardFrame {
  screenX: number
  screenY: number
  width: number
  height: number
}

/** A keyboard at least this share of the window's width is docked; a narrower one floats. */
const DOCKED_WIDTH_RATIO = 0.95

/** What a docked keyboard will probably take, for layouts that must be ready before it shows. */
export function fallbackKeyboardHeight({ width, height }: WindowSize): number {
  return Math.round(width < height ? height * 0.38 : Math.max(height * 0.42, 220))
}

export function isKeyboardDocked(frame: KeyboardFrame, window: WindowSize): boolean {
  return frame.width >= window.width * DOCKED_WIDTH_RATIO
}

/** How far a docked keyboard reaches up into the window. */
export function iosKeyboardOverlap(frame: KeyboardFrame, window: WindowSize): number {
  if (!isKeyboardDocked(frame, window) || frame.screenY + frame.height < window.height) return 0
  return Math.max(0, Math.min(frame.height, window.height - frame.screenY))
}
