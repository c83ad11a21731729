/*
 * Lets the user resize the pane left of a divider, by dragging in a band around it or through
 * accessibility actions. The hook turns finger movement into widths within the bounds and reports
 * them through `onResize`; the owner holds the width and passes it back in. The same drag handlers
 * serve the hook's own touch band and `BesideDivider`, which covers content drawn outside that
 * view. A drag runs from `onBegin` through `onMove` to `onEnd`, and the width at its start is kept
 * in a ref for that time.
 */
import { type ReactNode, useMemo, useRef } from 'react'
import { type AccessibilityActionEvent, StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { DragBand } from '@/platform/touch/drag-band'
import type { DragBandProps } from '@/platform/touch/drag-band-types'
import { spacing } from '@/theme/tokens'
import { useAdaptiveWindow } from '../window/adaptive-window'
import { dragPaneWidth, PANE_DIVIDER_BAND, type WidthBounds } from './pane-layout'

const HALF_BAND = PANE_DIVIDER_BAND / 2

interface DividerOptions {
  enabled: boolean
  /** The present width of the pane. */
  width: number
  /** Where the divider stands. */
  left: number
  top: number
  bottom: number
  bounds: WidthBounds | null
  onResize(width: number): void
  /** Answers a finger that has gone beyond the bounds. */
  elastic?: { onStretch(overshoot: number): void; onSettle(): void }
}

export type PaneDrag = Pick<DragBandProps, 'onBegin' | 'onMove' | 'onEnd'>

/** Resizes the pane left of a divider: by a drag near it, or step by step through accessibility. */
export function useSessionPaneDivider(options: DividerOptions) {
  const { t } = useTranslation()
  const window = useAdaptiveWindow()
  const { width, bounds } = options
  const active = options.enabled && bounds !== null
  // Holds the latest options, so that the memoised handlers below keep their identity through a
  // drag and still see new bounds and callbacks.
  const current = useRef(options)
  current.current = options
  // The pane's width when the drag began; null means that no drag is running.
  const start = useRef<number | null>(null)
  const place = useRef(options)
  // The touch area must not move under the finger that drags it.
  if (start.current === null) place.current = options
  const { left, top, bottom } = place.current

  const drag = useMemo<PaneDrag>(() => {
    const onMove = (dx: number) => {
      const { bounds: limits, elastic, onResize } = current.current
      if (start.current === null || !limits) return
      // `dx` counts from the start of the drag, not from the last move, so it is added to the
      // starting width. From 400 with bounds of 300 to 420, a `dx` of 60 gives a width of 420 and
      // an overshoot of 40.
      const reached = dragPaneWidth(start.current, dx, limits)
      onResize(reached.width)
      elastic?.onStretch(reached.overshoot)
    }
    return {
      onBegin: () => {
        start.current = current.current.width
      },
      onMove,
      onEnd: (dx) => {
        if (start.current === null) return
        // The final distance is applied while `start` is still set, since `onMove` ignores calls
        // without it. Clearing it then lets the band follow the divider at the next render.
        // `onSettle` runs even if the bounds went away during the drag.
        onMove(dx)
        start.current = null
        current.current.elastic?.onSettle()
      },
    }
  }, [])
  const band = { left: left - HALF_BAND, width: PANE_DIVIDER_BAND, top, bottom }
  const touch = { ...drag, enabled: active, band }

  const step = ({ nativeEvent }: AccessibilityActionEvent) => {
    if (!bounds) return
    const change = nativeEvent.actionName === 'increment' ? spacing.xl : -spacing.xl
    options.onResize(Math.max(bounds.min, Math.min(bounds.max, width + change)))
  }
  const edge =
    active && bounds ? (
      <View
        accessible
        accessibilityRole="adjustable"
        accessibilityLabel={t('session.paneResize.label')}
        accessibilityHint={t('session.paneResize.hint')}
        accessibilityValue={{ min: bounds.min, max: bounds.max, now: width, text: String(width) }}
        accessibilityActions={[{ name: 'increment' }, { name: 'decrement' }]}
        onAccessibilityAction={step}
        pointerEvents="none"
        style={[styles.edge, { left: left - HALF_BAND, top, height: Math.max(0, window.height - top - bottom) }]}
        testID="session.paneDivider"
      />
    ) : null
  return { touch, edge, drag: active ? drag : null, rowInset: active ? HALF_BAND : 0 }
}

const NO_DRAG: PaneDrag = { onBegin: () => undefined, onMove: () => undefined, onEnd: () => undefined }

/** Content that begins at the divider, yet is drawn outside the view that watches it. */
export function BesideDivider({ drag, children }: { drag: PaneDrag | null; children: ReactNode }) {
  // A drag that outlasts the divider still has to end.
  const latest = useRef(NO_DRAG)
  if (drag) latest.current = drag
  // The content starts at the divider, so only the right half of the band lies over it.
  const band = { left: 0, width: HALF_BAND }
  return (
    <DragBand {...latest.current} enabled={drag !== null} band={band} style={styles.content}>
      {children}
    </DragBand>
  )
}

const styles = StyleSheet.create({
  edge: { position: 'absolute', width: PANE_DIVIDER_BAND, zIndex: 1 },
  content: { flex: 1 },
})
