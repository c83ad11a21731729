/*
 * Draws the floating task list with its scrim and turns drags, taps and the back button into a
 * request to close. Position lives in the shared values of the motion passed in: progress says how
 * open the drawer is, dragX how far a finger has pushed it back, and the styles add the two. A
 * close only calls onClose; the owner then sets open to false, the slide out runs, and onClosed
 * follows when it has finished. The owner must keep the surface mounted until then.
 */
import { type ReactNode, useEffect } from 'react'
import { StyleSheet, View } from 'react-native'
import { GestureDetector, usePanGesture } from 'react-native-gesture-handler'
import Animated, { cancelAnimation, useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { scheduleOnRN } from 'react-native-worklets'
import { useTranslation } from '@/i18n/use-translation'
import { subscribeBackButton } from '@/platform/device/back-button'
import { DragBand } from '@/platform/touch/drag-band'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { motionDuration } from '@/theme/tokens'
import { Touchable } from '../../buttons/touchable'
import { easing, useMotionDuration } from '../../motion/motion'
import { useSessionPaneDivider } from '../pane-divider'
import type { WidthBounds } from '../pane-layout'
import { PaneEdgeInsetProvider } from '../panes-context'
import { dragCloses, draggedProgress, rubberBand } from './drawer-drags'
import type { SessionListDrawerMotion } from './drawer-motion'

const SLOP = 16

interface SurfaceProps {
  /** The list. */
  children: ReactNode
  open: boolean
  width: number
  topInset?: number
  /**
   * Belongs to the caller and outlives this surface; the pull on the conversation writes to it as
   * well.
   */
  motion: SessionListDrawerMotion
  /**
   * Without it the edge cannot be dragged to another width.
   */
  resize?: { bounds: WidthBounds; onResize(width: number): void }
  onClose(): void
  onClosed(): void
}

/** The floating drawer over a conversation, with the scrim beside it. Both can be dragged to close it. */
export function SessionListDrawerSurface(props: SurfaceProps) {
  const { children, open, width, topInset = 0, motion, resize, onClose, onClosed } = props
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const insets = useSafeAreaInsets()
  // The panel reaches under the left inset, so its travel is width plus inset. The opening pull
  // measures against the same sum, which keeps the edge level with the finger.
  const panelWidth = width + insets.left
  const stretch = useSharedValue(0)
  const settleMs = useMotionDuration(motionDuration.base)
  const fastMs = useMotionDuration(motionDuration.fast)
  useOpenState({ open, motion, onClosed })
  // Subscribed only while open, so a drawer already sliding out does not ask to close again.
  useEffect(() => {
    if (!open) return
    return subscribeBackButton(() => {
      onClose()
      return true
    })
  }, [open, onClose])

  const relax = () => {
    stretch.value = withTiming(0, { duration: settleMs, easing: easing.out })
  }
  const divider = useSessionPaneDivider({
    enabled: open && resize !== undefined,
    width,
    left: panelWidth,
    top: topInset,
    bottom: 0,
    bounds: resize?.bounds ?? null,
    onResize: (next) => resize?.onResize(next),
    elastic: {
      onStretch: (overshoot) => {
        stretch.value = rubberBand(overshoot)
      },
      onSettle: relax,
    },
  })

  const { progress, dragX } = motion
  // An animation still running would overwrite what the finger sets, so both are halted where they
  // are.
  const stop = () => {
    'worklet'
    cancelAnimation(progress)
    cancelAnimation(dragX)
  }
  const settle = (translationX: number, velocityX: number) => {
    'worklet'
    // Counts what was already missing when the drag began: with a width of 300 and progress caught
    // at 0.9, 30 points are gone, so dragging a further 61 passes the limit of 90.
    if (dragCloses(progress.value, translationX, velocityX, panelWidth)) {
      // dragX keeps its value here, so the slide out starts from where the finger let go.
      scheduleOnRN(onClose)
      return
    }
    // Folds the drag into progress without a visible jump: at width 300, progress 1 and dragX -60
    // become 0.8 and 0, both 60 points to the left. The way back then takes a fifth of the full
    // time.
    const reached = draggedProgress(progress.value, dragX.value, panelWidth)
    stop()
    progress.value = reached
    dragX.value = 0
    progress.value = withTiming(1, { duration: fastMs * (1 - reached), easing: easing.move })
  }
  // Only a drag to the left counts; 16 points to the right or up or down make it fail, which
  // leaves vertical movement to the list. The negative hitSlop keeps it off the strip along the
  // divider.
  const panelDrag = usePanGesture({
    enabled: open,
    hitSlop: { right: -divider.rowInset },
    activeOffsetX: -SLOP,
    failOffsetX: SLOP,
    failOffsetY: [-SLOP, SLOP],
    onActivate: stop,
    onUpdate: (event) => {
      'worklet'
      dragX.value = Math.min(0, event.translationX)
    },
    onDeactivate: (event) => {
      'worklet'
      settle(event.translationX, event.velocityX)
    },
  })
  // Unlike the panel, the scrim also takes drags to the right, which stretch the panel instead of
  // moving it.
  const scrimDrag = usePanGesture({
    enabled: open,
    hitSlop: { left: -divider.rowInset },
    activeOffsetX: [-SLOP, SLOP],
    failOffsetY: [-SLOP, SLOP],
    onActivate: stop,
    onUpdate: (event) => {
      'worklet'
      dragX.value = Math.min(0, event.translationX)
      // The stretch stays below 48 points however far the finger goes: 100 points widen the panel
      // by about 26.
      stretch.value = rubberBand(Math.max(0, event.translationX))
    },
    onDeactivate: (event) => {
      'worklet'
      // Not through relax, which is no worklet and cannot be called on the UI thread.
      stretch.value = withTiming(0, { duration: settleMs, easing: easing.out })
      settle(event.translationX, event.velocityX)
    },
  })

  const panelStyle = useAnimatedStyle(() => ({
    width: panelWidth + stretch.value,
    transform: [{ translateX: (progress.value - 1) * panelWidth + dragX.value }],
  }))
  // Uses the same sum as the panel's position, so the scrim fades in step with a drag.
  const scrimStyle = useAnimatedStyle(() => ({ opacity: draggedProgress(progress.value, dragX.value, panelWidth) }))
  return (
    <DragBand
      {...divider.touch}
      pointerEvents="box-none"
      style={[StyleSheet.absoluteFill, { top: topInset }]}
      testID="sessionListDrawer"
    >
      <Animated.View style={[StyleSheet.absoluteFill, styles.scrim, scrimStyle]} />
      <GestureDetector gesture={scrimDrag} touchAction="pan-y" userSelect="auto">
        <View pointerEvents={open ? 'auto' : 'none'} style={[styles.beside, { left: panelWidth }]}>
          <Touchable accessibilityLabel={t('home.drawer.closeA11y')} onPress={onClose} style={styles.fill} />
        </View>
      </GestureDetector>
      <GestureDetector gesture={panelDrag} touchAction="pan-y" userSelect="auto" enableContextMenu>
        <Animated.View
          accessibilityViewIsModal={open}
          pointerEvents={open ? 'auto' : 'none'}
          style={[styles.panel, { paddingLeft: insets.left }, panelStyle]}
        >
          <PaneEdgeInsetProvider value={divider.rowInset}>{children}</PaneEdgeInsetProvider>
        </Animated.View>
      </GestureDetector>
      {divider.edge}
    </DragBand>
  )
}

interface OpenState {
  open: boolean
  motion: SessionListDrawerMotion
  onClosed(): void
}

/** Slides the drawer where its state wants it, unless a finger is doing that. */
function useOpenState({ open, motion, onClosed }: OpenState): void {
  const enterMs = useMotionDuration(motionDuration.enter)
  const exitMs = useMotionDuration(motionDuration.exit)
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a change of state moves the drawer
  useEffect(() => {
    const { progress, dragX, tracking, settling } = motion
    if (open) {
      // While a pull tracks or settles, the gesture drives progress itself, and a second animation
      // would fight it.
      if (!tracking.value && !settling.value) progress.value = withTiming(1, { duration: enterMs, easing: easing.out })
      return
    }
    // A drawer that is only half open takes half the time to leave.
    const reached = progress.value
    dragX.value = withTiming(0, { duration: exitMs * reached, easing: easing.move })
    progress.value = withTiming(0, { duration: exitMs * reached, easing: easing.move }, (finished) => {
      'worklet'
      // An interrupted slide reports finished as false, so a drawer opened again midway is not
      // taken for closed.
      if (finished) scheduleOnRN(onClosed)
    })
  }, [open])
  useEffect(
    () => () => {
      // A new pull may already be writing these values; resetting them would throw the drawer back
      // under the finger. Otherwise they return to closed, ready for the next mount.
      if (motion.tracking.value) return
      motion.progress.value = 0
      motion.dragX.value = 0
    },
    [motion],
  )
}

const createStyles = (colors: Palette) =>
  ({
    fill: { flex: 1 },
    scrim: { backgroundColor: colors.overlay, pointerEvents: 'none' },
    beside: { position: 'absolute', top: 0, right: 0, bottom: 0 },
    panel: {
      position: 'absolute',
      top: 0,
      bottom: 0,
      left: 0,
      overflow: 'hidden',
      borderRightWidth: StyleSheet.hairlineWidth,
      borderRightColor: colors.border,
      backgroundColor: colors.surface,
    },
  }) as const
