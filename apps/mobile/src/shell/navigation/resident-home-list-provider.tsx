/*
 * Keeps the home list mounted in one layer over the stack and shares the pane layout through
 * context. An entry published there brings the list's children and frame; until one arrives no
 * layer is drawn. The route and the window decide whether the list is the screen itself, beside
 * another or hidden. The width from the divider goes into sessionPaneLayout, whose result places
 * both the list and the divider.
 */
import { useGlobalSearchParams, useSegments } from 'expo-router'
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { StyleSheet } from 'react-native'
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import { DragBand } from '@/platform/touch/drag-band'
import { hiddenContentStyle } from '@/platform/views/hidden-content'
import { RemoteSessionStoreSubscriptionGate } from '@/sessions/store/subscription-gate'
import { useTheme } from '@/theme/theme-provider'
import { motionDuration } from '@/theme/tokens'
import { AnimationVisibilityProvider } from '@/ui/motion/looping-animation'
import { useMotionDuration } from '@/ui/motion/motion'
import { useSessionPaneDivider } from '@/ui/panes/pane-divider'
import { sessionPaneLayout } from '@/ui/panes/pane-layout'
import { PaneEdgeInsetProvider, type Panes, PanesContext, type ResidentEntry } from '@/ui/panes/panes-context'
import { TaskListPlaceContext } from '@/ui/panes/task-list-place'
import type { ViewRef } from '@/ui/view-ref'
import { useAdaptiveWindow } from '@/ui/window/adaptive-window'
import { residentListPlace } from './resident-list-place'

/** Draws the home list in a layer of its own: hidden behind a conversation on a phone, beside it in a wide window. */
export function ResidentHomeListProvider({ children }: { children: ReactNode }) {
  const window = useAdaptiveWindow()
  const host = useRef<ViewRef>(null)
  // Null until a width has been set, by the divider or through the context.
  const [width, setWidth] = useState<number | null>(null)
  const [entry, setEntry] = useState<ResidentEntry | null>(null)
  const layout = useMemo(() => sessionPaneLayout(window, width), [window, width])
  // Being beside takes both a persistent layout and a route that leaves room; the home routes give
  // 'home' in a wide window too.
  const place = residentListPlace(useSegments(), layout.persistent)
  // Only this flag goes into the context value, not the entry, so publishing a new entry over an
  // old one does not render all readers of the panes again.
  const mounted = entry !== null

  // The divider is enabled only while the list lies beside a screen. A resize comes back through
  // setWidth and goes through the layout again, so the list and the divider keep to the same
  // numbers.
  const { touch, edge, drag, rowInset } = useSessionPaneDivider({
    enabled: place === 'beside',
    width: layout.sidebarWidth,
    left: layout.detail.x,
    top: window.insets.top,
    bottom: window.insets.bottom,
    bounds: layout.resizeBounds,
    onResize: setWidth,
  })

  const panes = useMemo<Panes>(
    () => ({
      layout,
      sidebarWidth: { width, setWidth },
      dividerDrag: drag,
      resident: {
        host,
        mounted,
        publish: setEntry,
      },
    }),
    [layout, width, drag, mounted],
  )
  return (
    <PanesContext.Provider value={panes}>
      <PaneEdgeInsetProvider value={rowInset}>
        <DragBand {...touch} ref={host} style={styles.fill}>
          {children}
          {entry ? <ResidentLayer entry={entry} panes={panes} place={place} /> : null}
          {edge}
        </DragBand>
      </PaneEdgeInsetProvider>
    </PanesContext.Provider>
  )
}

interface LayerProps {
  entry: ResidentEntry
  panes: Panes
  place: ReturnType<typeof residentListPlace>
}

function ResidentLayer({ entry, panes, place }: LayerProps) {
  const { colors } = useTheme()
  const { height } = useAdaptiveWindow()
  const { sessionId } = useGlobalSearchParams()
  const { layout } = panes
  const visible = place !== 'hidden'
  // Beside a screen, the frame comes from the layout. With the detail at 340, a gap of 20 and a
  // sidebar of 320, the left edge is 340 - 20 - 320 = 0, and the height runs from the entry's top
  // to the bottom of the window.
  const beside = place === 'beside'
  // The home screen is covered then and says nothing of the width that the pane has now.
  const frame = beside
    ? {
        left: layout.detail.x - layout.sidebarGap - layout.sidebarWidth,
        top: entry.frame.top,
        width: layout.sidebarWidth,
        height: height - entry.frame.top,
      }
    : entry.frame
  // A hidden list jumps to its new frame, as does one in a persistent layout. Only a list visible
  // in a single pane moves gradually.
  const style = useMovingFrame(frame, layout.persistent || !visible)
  // Every row reads this: while the list lies hidden it must not change with the conversation.
  const currentSessionId = beside && typeof sessionId === 'string' ? sessionId : ''
  // A missing or repeated sessionId has become '' by now. The memo keeps this object the same
  // until one of its two values changes, so rows are not drawn again for nothing.
  const listPlace = useMemo(() => ({ sidebar: beside, currentSessionId }), [beside, currentSessionId])
  return (
    <Animated.View
      aria-hidden={!visible}
      pointerEvents={visible ? 'box-none' : 'none'}
      style={[
        styles.layer,
        beside && { borderRightWidth: StyleSheet.hairlineWidth, borderRightColor: colors.border },
        style,
        !visible && hiddenContentStyle,
      ]}
    >
      <AnimationVisibilityProvider visible={visible}>
        <RemoteSessionStoreSubscriptionGate enabled={visible}>
          <TaskListPlaceContext.Provider value={listPlace}>{entry.children}</TaskListPlaceContext.Provider>
        </RemoteSessionStoreSubscriptionGate>
      </AnimationVisibilityProvider>
    </Animated.View>
  )
}

/** Follows its frame at once where two panes share the window, else in a short movement. */
function useMovingFrame(frame: ResidentEntry['frame'], instant: boolean) {
  const duration = useMotionDuration(motionDuration.fast)
  const { left, top, width, height } = frame
  const shown = useSharedValue(frame)
  // The four numbers are the dependencies, not the frame object: beside a screen that object is
  // new on each render, and would start the movement again with the same values.
  useEffect(() => {
    const next = { left, top, width, height }
    // With a duration of 0 the frame is set directly, without an animation.
    shown.value = instant || duration === 0 ? next : withTiming(next, { duration })
  }, [shown, left, top, width, height, instant, duration])
  // Reading the shared value here lets the layer move without a React render for each step.
  return useAnimatedStyle(() => ({ ...shown.value }))
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  layer: { position: 'absolute', overflow: 'hidden' },
})
