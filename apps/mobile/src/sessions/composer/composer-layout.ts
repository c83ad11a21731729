interface ComposerSurroundings {
  screenHeight: number
  keyboardHeight: number
}

const FALLBACK_HEIGHT = 812
const SHORT_SCREEN = 520
const between = (value: number, least: number, most: number) => Math.min(Math.max(Math.round(value), least), most)

/** How much of the screen the composer and the lists above it may take, beside the keyboard and what was said. */
export function buildSessionNativeShellLayout({ screenHeight, keyboardHeight }: ComposerSurroundings) {
  const height = Number.isFinite(screenHeight) && screenHeight > 0 ? screenHeight : FALLBACK_HEIGHT
  const isShort = height < SHORT_SCREEN
  const keyboard = Math.min(Math.max(0, keyboardHeight), Math.round(height * 0.62))
  const left = Math.max(320, height - keyboard)
  const isCramped = keyboard >= 80 && left < height * 0.72
  const base = isCramped ? left : height
  const pick = (short: number, tall: number) => (isShort ? short : tall)
  return {
    composerMaxHeight: isCramped
      ? between(base * 0.42, pick(112, 156), pick(188, 264))
      : between(base * pick(0.3, 0.36), pick(118, 196), pick(184, 360)),
    paletteMaxHeight: isCramped
      ? between(base * 0.28, pick(96, 112), pick(180, 260))
      : between(base * 0.32, pick(118, 160), pick(180, 260)),
  }
}
