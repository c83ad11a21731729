import { useState } from 'react'
import { deviceInfo } from '@/platform/device/device-info'
import { spacing } from '@/theme/tokens'
import { useAdaptiveWindow } from '@/ui/window/adaptive-window'
import { useLoginKeyboardRect } from './keyboard-rect'
import { computeLoginKeyboardShift } from './login-input-rules'
import { resolveLoginGroupPlacement } from './login-surface'
import { useLoginSurface } from './use-login-surface'

const MARGIN = spacing.md
/** The panel never gets lower than this, whatever the keyboard leaves. */
const MIN_HEIGHT = 160

/** Where the sign-in panel stands, as tall as its content and clear of the keyboard. */
export function useLoginPanelFrame() {
  const whole = useAdaptiveWindow()
  const keyboard = useLoginKeyboardRect()
  const [contentHeight, setContentHeight] = useState(0)
  const surface = useLoginSurface()
  const { insets } = whole
  const window = { ...whole, insets: { ...insets, top: insets.top + MARGIN, bottom: insets.bottom + MARGIN } }
  const placement = resolveLoginGroupPlacement(
    window,
    surface,
    contentHeight / (surface.scale * surface.loginGroupScale),
    0,
  )

  const panel = { x: placement.x, y: placement.y, width: placement.width, height: placement.height }
  const { shift } = computeLoginKeyboardShift({
    keyboard: keyboard.rect,
    visible: keyboard.visible,
    controlsUnion: panel,
    safeTop: window.insets.top,
    viewportWidth: whole.width,
    viewportHeight: whole.height,
    // Android may shrink the window for the keyboard or leave it as it is.
    fullViewportHeight: surface.viewportHeight,
    systemBarBottom: insets.bottom,
    panelBottomY: panel.y + panel.height,
    platform: deviceInfo.platform === 'web' ? 'web' : 'android',
  })
  const top = panel.y - shift
  const covered = keyboard.visible && keyboard.rect ? keyboard.rect.height : 0
  const room = Math.min(whole.height, surface.viewportHeight - covered) - window.insets.bottom - top
  return {
    mode: surface.mode,
    shift,
    top,
    style: { left: panel.x, top, width: panel.width, maxHeight: Math.max(MIN_HEIGHT, room) },
    setContentHeight,
  }
}
