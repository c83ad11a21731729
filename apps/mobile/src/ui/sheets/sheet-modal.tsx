/*
 * Shows children in a transparent modal window above a backdrop that can be tapped, sliding them
 * in from below while the backdrop fades. useModalFadeLifecycle keeps the window alive until the
 * way out has finished, and one progress value drives both movements. The window's geometry
 * decides whether the sheet fills the layer, takes a computed region or hangs at the lower end of
 * its pane. The children learn from context how much room they have and whether they float.
 */
import { type ReactNode, useRef, useState } from 'react'
import { Pressable, StyleSheet, View } from 'react-native'
import { GestureHandlerRootView } from 'react-native-gesture-handler'
import Animated, { useAnimatedStyle } from 'react-native-reanimated'
import { useTranslation } from '@/i18n/use-translation'
import { Modal } from '@/platform/views/modal'
import { motionDuration, spacing } from '@/theme/tokens'
import { AboveKeyboard, useKeyboardCover } from '../keyboard/above-keyboard'
import { useMotionDuration } from '../motion/motion'
import { useAdaptiveWindow } from '../window/adaptive-window'
import { FloatingSheetContext, type PaneViewport, PaneViewportProvider, usePaneViewport } from '../window/pane-viewport'
import { BlurBackdrop } from './blur-backdrop'
import { useModalFadeLifecycle } from './modal-fade'
import { modalLayout } from './modal-layout'

export interface SheetModalProps {
  visible: boolean
  /** The system's back button. */
  onRequestClose: () => void
  onBackdropPress: () => void
  /** The sheet has fully left the screen. */
  onClosed?: () => void
  onShow?: () => void
  /** The sheet holds text fields: it stands above the keyboard. */
  keyboardAvoiding?: boolean
  backdropTestID?: string
  /** What is behind is read meanwhile: it stays bright, and the sheet at the lower end of its pane. */
  leavesViewClear?: boolean
  children: ReactNode
}

/** Presents a sheet's content: at the bottom edge of a phone, as a card in a wide or lying window. */
export function SheetModal(props: SheetModalProps) {
  const { visible, keyboardAvoiding = false, leavesViewClear = false } = props
  const { t } = useTranslation()
  const window = useAdaptiveWindow()
  const pane = usePaneViewport()
  const inMs = useMotionDuration(motionDuration.enter)
  const outMs = useMotionDuration(motionDuration.exit)
  const { mounted, progress, onShowStartIn } = useModalFadeLifecycle(visible, { inMs, outMs, onClosed: props.onClosed })
  // The window's height stands in until the first layout has measured the layer.
  const [layerHeight, setLayerHeight] = useState(window.height)
  const contentKey = useContentKey(visible, mounted)

  const keyboardCover = useKeyboardCover(keyboardAvoiding)
  const { floating, region } = modalLayout(window, keyboardCover)
  // True when the sheet cannot simply fill the window: it floats, or regions, a bar or side insets
  // take part of the width. Its position then comes from modalLayout, which already knows the
  // keyboard, so AboveKeyboard is left off to avoid lifting it twice.
  const placed =
    floating ||
    window.regions.length > 0 ||
    window.barEdge !== 'none' ||
    window.insets.left > 0 ||
    window.insets.right > 0
  const place = !placed
    ? styles.fill
    : floating && leavesViewClear
      ? lowerEnd(pane, region.width, Math.max(keyboardCover, window.insets.bottom))
      : { position: 'absolute' as const, left: region.x, top: region.y, width: region.width, height: region.height }

  const fade = useAnimatedStyle(() => ({ opacity: progress.value }))
  // Travels by the window's height, not the sheet's, so any sheet starts out of sight: in a window
  // 800 high, a progress of 0.25 leaves it 600 down.
  const slide = useAnimatedStyle(() => ({ transform: [{ translateY: (1 - progress.value) * window.height }] }))

  if (!mounted) return null
  return (
    <Modal
      transparent
      statusBarTranslucent
      navigationBarTranslucent
      animationType="none"
      supportedOrientations={['portrait', 'portrait-upside-down', 'landscape-left', 'landscape-right']}
      onRequestClose={props.onRequestClose}
      onShow={() => {
        // Comes first and without a condition, as the lifecycle has to know that the window is up
        // even if the sheet was closed meanwhile. The caller hears of it only while the sheet is
        // still wanted.
        onShowStartIn()
        if (visible) props.onShow?.()
      }}
    >
      <GestureHandlerRootView style={styles.fill}>
        <AboveKeyboard enabled={keyboardAvoiding && !placed} pointerEvents="box-none" style={styles.content}>
          <View
            pointerEvents="box-none"
            style={[place, floating && !leavesViewClear ? styles.centred : styles.docked]}
            onLayout={(event) => setLayerHeight(event.nativeEvent.layout.height)}
          >
            <Animated.View key={contentKey} pointerEvents="box-none" style={slide}>
              <PaneViewportProvider viewport={{ width: placed ? region.width : window.width, height: layerHeight }}>
                <FloatingSheetContext value={floating}>{props.children}</FloatingSheetContext>
              </PaneViewportProvider>
            </Animated.View>
          </View>
        </AboveKeyboard>
        {/* Below the sheet, yet after it: a keyboard or screen reader begins with the sheet. */}
        <Animated.View style={[StyleSheet.absoluteFill, fade]}>
          {leavesViewClear ? null : <BlurBackdrop />}
          <Pressable
            accessibilityRole="button"
            accessibilityLabel={t('shared.closePanel')}
            onPress={props.onBackdropPress}
            style={StyleSheet.absoluteFill}
            testID={props.backdropTestID}
          />
        </Animated.View>
      </GestureHandlerRootView>
    </Modal>
  )
}

/**
 * Centres the sheet in the pane, not in the window: a pane 800 wide that starts at 400 puts a
 * sheet of 560 at 400 + 120 = 520. A narrower pane shrinks it to keep the margins.
 */
function lowerEnd({ x = 0, width: paneWidth }: PaneViewport, wanted: number, covered: number) {
  const width = Math.min(wanted, paneWidth - 2 * spacing.lg)
  const left = x + (paneWidth - width) / 2
  return { position: 'absolute', left, width, top: 0, bottom: covered + spacing.lg } as const
}

/** A sheet opened again while it closes starts afresh. */
function useContentKey(visible: boolean, mounted: boolean): number {
  // Closing and opening again before the window has gone raises the key from 0 to 1, which mounts
  // the contents anew. After a full close the contents are unmounted anyway, so the key stays.
  const closing = useRef(false)
  const key = useRef(0)
  if (!mounted) closing.current = false
  else if (!visible) closing.current = true
  else if (closing.current) {
    closing.current = false
    key.current += 1
  }
  return key.current
}

/**
 * The zIndex lifts the sheet over the backdrop, which is rendered later and would otherwise cover
 * it and take its touches.
 */
const styles = StyleSheet.create({
  fill: { flex: 1 },
  content: { flex: 1, zIndex: 1 },
  docked: { justifyContent: 'flex-end' },
  centred: { justifyContent: 'center' },
})
