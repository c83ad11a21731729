import { type ReactNode, useEffect } from 'react'
import { StyleSheet, View } from 'react-native'
import Animated, { Easing, useAnimatedStyle, useSharedValue, withDelay, withTiming } from 'react-native-reanimated'
import { StatusBar } from '@/platform/screen/status-bar'
import { ThemeOverrideProvider, useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { useAdaptiveWindow } from '@/ui/window/adaptive-window'
import type { AdaptiveWindow } from '@/ui/window/window-geometry'
import { resolveStartupSplashHandoff, useLoginFirstLaunchLight } from './first-launch-gate'
import { LOGIN_HANDOFF_EASING, LOGIN_HANDOFF_TIMING, type LoginHandoffState, loginHandoffMoveMs } from './login-handoff'
import { useLoginHandoffOptional } from './login-handoff-provider'
import { LOGIN_GROUP, LOGIN_SPINNER } from './login-metrics'
import type { LoginSurface } from './login-surface'
import { QuenmarBackground, QuenmarBrand } from './quenmar-brand'
import { SplashSpinner } from './splash-spinner'
import { useLoginSurface } from './use-login-surface'

interface StageProps {
  children?: ReactNode
  showBrand?: boolean
  /** The final picture, whatever the splash is doing. */
  staticBrand?: boolean
  /** How far the controls are lifted for the keyboard. */
  keyboardShiftPx?: number
  /** Where the panel begins, when its content leaves the brand less room than the design does. */
  panelTop?: number
  testID?: string
  accessibilityLabel?: string
}

/** The brand behind the splash, the sign-in screen and the screens that block a start. */
export function MobileLoginHandoffStage({ showBrand = true, staticBrand = false, ...props }: StageProps) {
  const { mode } = useTheme()
  const { targetTheme } = resolveStartupSplashHandoff(useLoginFirstLaunchLight(), mode)
  if (targetTheme === null && !staticBrand) return null
  return (
    <ThemeOverrideProvider mode={targetTheme}>
      <Stage {...props} showBrand={showBrand && targetTheme !== null} staticBrand={staticBrand} />
    </ThemeOverrideProvider>
  )
}

const BRAND_HEIGHT = 60
const BRAND_GAP = 100
const BRAND_MIN_TOP = 48
/** Share of the window above the brand while the app starts. */
const SPLASH_TOP = 0.38

/** Above the panel; beside it where the window is too low for both. */
function brandPlace(surface: LoginSurface, insets: AdaptiveWindow['insets'], panelTop?: number) {
  const groupLeft = surface.offsetX + surface.loginX * surface.scale
  const splashTop = SPLASH_TOP * surface.viewportHeight
  if (surface.mode === 'compact-wide')
    return { left: insets.left, width: groupLeft - insets.left, top: splashTop, fits: true }
  const top = panelTop ?? surface.offsetY + surface.loginY * surface.scale
  const lowest = top - BRAND_HEIGHT - spacing.md
  return {
    left: groupLeft,
    width: LOGIN_GROUP.width * surface.loginGroupScale * surface.scale,
    top: Math.min(Math.max(BRAND_MIN_TOP, top - BRAND_GAP), lowest),
    fits: lowest >= insets.top,
  }
}

function Stage(props: StageProps) {
  const { children, showBrand, staticBrand, keyboardShiftPx = 0, panelTop, testID, accessibilityLabel } = props
  const { colors, mode } = useTheme()
  const handoff = useLoginHandoffOptional()
  const { insets } = useAdaptiveWindow()
  const surface = useLoginSurface()
  // Nobody signs in: the splash gives way to the tasks as it stands.
  const leadsToTasks = !children && handoff?.state.authenticated === true
  const phase = staticBrand || !handoff ? 'done' : leadsToTasks ? 'splash' : handoff.state.phase
  const dispatch = handoff?.dispatch
  useEffect(() => dispatch?.({ type: 'assets-ready' }), [dispatch])

  const spinnerOpacity = useSharedValue(phase === 'done' ? 0 : 1)
  useEffect(() => {
    if (phase === 'handoff') spinnerOpacity.value = withTiming(0, { duration: LOGIN_HANDOFF_TIMING.spinnerFadeMs })
    else spinnerOpacity.value = phase === 'splash' ? 1 : 0
  }, [phase, spinnerOpacity])

  const { fits, ...column } = brandPlace(surface, insets, panelTop)
  const move = useBrandMove(phase, SPLASH_TOP * surface.viewportHeight - column.top, surface.mode)
  const isCovered = phase === 'done' && (keyboardShiftPx > 0 || !fits)
  // The sign-in screen finds its own place; any other words stand where its panel would.
  const besideBrand = staticBrand && surface.mode === 'compact-wide' && { marginLeft: column.left + column.width }
  return (
    <View
      accessibilityLabel={accessibilityLabel}
      style={[styles.stage, { backgroundColor: colors.login.bgBase }]}
      testID={testID}
    >
      <StatusBar style={mode === 'dark' ? 'light' : 'dark'} />
      <QuenmarBackground />
      {showBrand ? (
        <Animated.View pointerEvents="none" style={[styles.brandColumn, column, isCovered && styles.covered, move]}>
          <QuenmarBrand style={styles.brand} />
          {phase !== 'done' && handoff ? <SplashSpinner size={LOGIN_SPINNER.size} opacity={spinnerOpacity} /> : null}
        </Animated.View>
      ) : null}
      <View style={[styles.children, besideBrand]}>{children}</View>
    </View>
  )
}

/** Leads the brand from where the splash had it, `distance` further down, to its place at the panel. */
function useBrandMove(phase: LoginHandoffState['phase'], distance: number, mode: LoginSurface['mode']) {
  const offset = useSharedValue(phase === 'done' ? 0 : 1)
  useEffect(() => {
    if (phase !== 'handoff') {
      offset.value = phase === 'splash' ? 1 : 0
      return
    }
    const duration = loginHandoffMoveMs(mode) || LOGIN_HANDOFF_TIMING.panelInMs
    const easing = Easing.bezier(...LOGIN_HANDOFF_EASING.brandMove)
    offset.value = withDelay(LOGIN_HANDOFF_TIMING.brandMoveDelayMs, withTiming(0, { duration, easing }))
  }, [phase, mode, offset])
  return useAnimatedStyle(() => ({ transform: [{ translateY: offset.value * distance }] }))
}

const styles = StyleSheet.create({
  stage: { flex: 1, overflow: 'hidden' },
  brandColumn: { position: 'absolute', alignItems: 'center', gap: 24 },
  brand: { width: '88%', maxWidth: 340, height: BRAND_HEIGHT },
  covered: { opacity: 0 },
  children: { flex: 1 },
})
