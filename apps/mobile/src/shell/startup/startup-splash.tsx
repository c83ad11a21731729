/*
 * Lays the splash over the app and takes it away in two stages. First a copy of the system's start
 * picture fades from above the splash; then, once some screen below has called `releaseSplash`,
 * the splash itself fades and unmounts. The app is mounted beneath from the start, so it can draw
 * while covered. Screens reach the release and `splashActive` through the context.
 */
import { createContext, type ReactNode, useCallback, useContext, useEffect, useMemo, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import { resolveStartupSplashHandoff, useLoginFirstLaunchLight } from '@/auth/login/first-launch-gate'
import { useLoginHandoffOptional } from '@/auth/login/login-handoff-provider'
import { QuenmarLogo } from '@/auth/login/quenmar-brand'
import { startPicture } from '@/platform/screen/start-picture'
import { DISPLAY_BRAND_NAME } from '@/theme/brand'
import { useTheme } from '@/theme/theme-provider'
import { motionDuration } from '@/theme/tokens'
import { CenteredScreen } from './centered-screen'

const OVERLAY_FADE_MS = 220

interface StartupSplash {
  releaseSplash(): void
  splashActive: boolean
}

/**
 * Outside the overlay, releasing does nothing and no splash counts as active.
 */
const SplashContext = createContext<StartupSplash>({ releaseSplash: () => undefined, splashActive: false })
export const useStartupSplash = (): StartupSplash => useContext(SplashContext)

/** Lets the splash go once the first screen is drawn, whichever it is. `release` may change until it works. */
export function useHomeStartupSplashRelease(release: () => void, isFirstScreenDrawn: boolean): void {
  useEffect(() => {
    if (!isFirstScreenDrawn) return
    // Waits for the next frame after the screen reports itself drawn. The cleanup cancels a frame
    // still to come when `release` changes, so only the latest one is called.
    const frame = requestAnimationFrame(release)
    return () => cancelAnimationFrame(frame)
  }, [release, isFirstScreenDrawn])
}

/** Covers the app from its first frame until the first screen is ready; once gone it never returns. */
export function StartupSplashOverlay({ hidden = false, children }: { hidden?: boolean; children: ReactNode }) {
  const { mode } = useTheme()
  const { showNativeBridge } = resolveStartupSplashHandoff(useLoginFirstLaunchLight(), mode)
  const reducedMotion = useLoginHandoffOptional()?.state.reducedMotion ?? false
  const [released, setReleased] = useState(false)
  // Read once, on the first render. If the start picture is already up, this overlay never mounts,
  // and neither does the bridge, whose state starts from the same value.
  const [mounted, setMounted] = useState(() => !startPicture.isShown())
  const [bridgeVisible, setBridgeVisible] = useState(mounted)
  const bridgeOpacity = useSharedValue(1)
  const overlayOpacity = useSharedValue(1)
  // Both are needed, in either order: a release that comes early is remembered until the bridge
  // has gone.
  const fading = released && !bridgeVisible

  useEffect(() => {
    if (hidden) startPicture.giveWay()
  }, [hidden])

  useEffect(() => {
    if (!bridgeVisible || showNativeBridge) return
    // With the overlay hidden or motion reduced, the bridge goes at once. Its state must still be
    // cleared, or `fading` would never become true.
    if (hidden || reducedMotion) {
      bridgeOpacity.value = 0
      setBridgeVisible(false)
      return
    }
    bridgeOpacity.value = withTiming(0, { duration: motionDuration.fast }, (finished) => {
      'worklet'
      // The callback runs on the UI thread, so the state change is handed to the React Native
      // thread. An animation that was cut short reports `finished` as false and must not remove
      // the bridge.
      if (finished) scheduleOnRN(setBridgeVisible, false)
    })
  }, [bridgeVisible, showNativeBridge, hidden, reducedMotion, bridgeOpacity])

  useEffect(() => {
    if (!fading || !mounted) return
    // Nobody would see the fade, so the overlay is dropped without one.
    if (hidden) {
      setMounted(false)
      return
    }
    overlayOpacity.value = withTiming(0, { duration: OVERLAY_FADE_MS }, (finished) => {
      'worklet'
      if (finished) scheduleOnRN(setMounted, false)
    })
  }, [fading, hidden, mounted, overlayOpacity])

  const releaseSplash = useCallback(() => setReleased(true), [])
  // False as soon as the fade begins, up to 220 ms before the overlay unmounts. Touches pass
  // through to the app from the same moment.
  const splashActive = mounted && !fading && !hidden
  const value = useMemo(() => ({ releaseSplash, splashActive }), [releaseSplash, splashActive])
  const overlay = useAnimatedStyle(() => ({ opacity: overlayOpacity.value }))
  return (
    <SplashContext.Provider value={value}>
      {children}
      {mounted && !hidden ? (
        <Animated.View
          pointerEvents={fading ? 'none' : 'auto'}
          style={[StyleSheet.absoluteFill, styles.overlay, overlay]}
        >
          <CenteredScreen title={DISPLAY_BRAND_NAME} variant="splash" />
          {bridgeVisible ? <NativeBridge opacity={bridgeOpacity} /> : null}
        </Animated.View>
      ) : null}
    </SplashContext.Provider>
  )
}

/** Repeats the picture that the system showed, so that the first frame looks like no change at all. */
function NativeBridge({ opacity }: { opacity: { value: number } }) {
  const { colors } = useTheme()
  const style = useAnimatedStyle(() => ({ opacity: opacity.value }))
  return (
    <Animated.View
      pointerEvents="none"
      style={[StyleSheet.absoluteFill, styles.bridge, { backgroundColor: colors.brandSplashBackground }, style]}
    >
      <View aria-hidden>
        <QuenmarLogo size={128} />
      </View>
    </Animated.View>
  )
}

/**
 * `zIndex` orders the overlay above its siblings; `elevation` does so on Android, where a raised
 * sibling would otherwise be drawn over it.
 */
const styles = StyleSheet.create({
  overlay: { elevation: 1000, zIndex: 1000 },
  bridge: { alignItems: 'center', justifyContent: 'center' },
})
