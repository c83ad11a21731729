import { useEffect } from 'react'
import { Dimensions } from 'react-native'

interface Window {
  windowWidth: number
  windowHeight: number
}
interface Insets {
  top: number
  left: number
  right: number
}

const size = (value: number) => (Number.isFinite(value) && value > 0 ? value : 0)

/** A small phone whose window stops short of the screen's own edges. */
export function isLegacyPhoneWindow(screen: { width: number; height: number }, window: Window): boolean {
  const shortSide = Math.min(screen.width, screen.height)
  const missing = screen.height - window.windowHeight
  const isFullWidth = Math.abs(window.windowWidth - screen.width) < 1
  return shortSide > 0 && shortSide < 600 && isFullWidth && missing >= 0 && missing <= 96
}

/** Such phones, held upright, may report the insets of the other way round: then the last known top holds. */
export function resolveScreenEdgePadding(
  { windowWidth, windowHeight }: Window,
  insets: Insets,
  legacy: { isLegacyPhone: boolean; knownTop: number },
) {
  const [top, left, right] = [size(insets.top), size(insets.left), size(insets.right)]
  const isTurned = legacy.isLegacyPhone && windowHeight > windowWidth && top === 0 && left + right > 0
  if (isTurned) return { paddingTop: size(legacy.knownTop), paddingLeft: 0, paddingRight: 0 }
  return { paddingTop: top, paddingLeft: left, paddingRight: right }
}

/** Seen last while a window was held upright. */
let stablePortraitTop = 0

/** What the screen keeps clear at its edges. */
export function useScreenEdgePadding(insets: Insets, window: Window) {
  const { windowWidth, windowHeight } = window
  const { top } = insets
  useEffect(() => {
    if (windowHeight > windowWidth && size(top) > 0) stablePortraitTop = top
  }, [top, windowHeight, windowWidth])
  const isLegacyPhone = isLegacyPhoneWindow(Dimensions.get('screen'), window)
  return resolveScreenEdgePadding(window, insets, { isLegacyPhone, knownTop: stablePortraitTop })
}
