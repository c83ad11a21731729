/*
 * Builds the tree of providers and lets the app start in stages. RootLayout waits for the endpoint
 * gate, RootAfterEndpoints for the scripts to settle, and Screens for a user or the end of auth
 * initialization; only then is the navigation mounted. If the endpoint gate fails, a blocked page
 * with one action takes the place of the later stages. Inner levels read what outer ones provide,
 * as Screens does with useAuth, so a provider can't be moved below its readers.
 */
import { Fragment, lazy, Suspense, useEffect, useState } from 'react'
import { StyleSheet } from 'react-native'
import { GestureHandlerRootView } from 'react-native-gesture-handler'
import { SafeAreaProvider } from 'react-native-safe-area-context'
import { useAuth } from '@/auth/auth-context'
import { AuthProvider } from '@/auth/auth-provider'
import { MobileLoginHandoffProvider, useLoginHandoff } from '@/auth/login/login-handoff-provider'
import { MobileLoginHandoffStage } from '@/auth/login/login-handoff-stage'
import { startupText } from '@/auth/startup-texts'
import { DeviceLinkProvider } from '@/device-link/provider/device-link-provider'
import { firstMetrics } from '@/platform/screen/first-metrics'
import { pressWithSpaceKey } from '@/platform/touch/space-key'
import { HandheldModeBridge } from '@/settings/handheld/handheld-mode-bridge'
import { ThemeProvider } from '@/theme/theme-provider'
import { ConnectionNoticeProvider } from '@/ui/notices/connection-notice'
import { OutsideTapProvider } from '@/ui/outside-tap/outside-tap-provider'
import { AdaptiveWindowProvider } from '@/ui/window/adaptive-window'
import { AfterFirstScreen } from './after-first-screen/after-first-screen'
import { AuthHandoffBridge, EndpointHandoffBridge } from './bridges'
import './features'
import { LocaleProvider } from './locale-provider'
import { NavigationGate } from './navigation/navigation-gate'
import { renderErrorFallback, StartupGateBlockedContent } from './startup/blocked-start'
import { startWithFirstCommit } from './startup/first-commit'
import { RootErrorBoundary } from './startup/root-error-boundary'
import { type StartupEndpointGate, useStartupEndpointGate } from './startup/startup-endpoint-gate'
import { useStartupOtaGate } from './startup/startup-ota-gate'
import { StartupSplashOverlay } from './startup/startup-splash'
import { UnlessUpdateForced } from './startup/unless-update-forced'

/** In a build for pictures, a small world inside the app takes the place of the network. */
const World =
  process.env.EXPO_PUBLIC_VISUAL_MOCK === '1'
    ? lazy(async () => (await import('@/dev/inside/mock-world')).openMockWorld())
    : Fragment

/**
 * Defined outside the components, so DeviceLinkProvider gets the same function on each render. The
 * module is imported only when this is called.
 */
const readComputers = () => import('./computers')

/** Everything that lives as long as the app. The order matters: each level may use those around it. */
export function RootLayout() {
  // Passed as an initializer, firstMetrics is not called again on later renders, and the provider
  // keeps getting the same starting values.
  const [metrics] = useState(firstMetrics)
  // Only 'ready' mounts the app and only 'error' the blocked page; on any other status neither is
  // there. The splash overlay is told to hide on 'error', or it would cover the page that holds
  // the retry button.
  const endpointGate = useStartupEndpointGate()
  // Both functions are themselves the effects and run after the first commit; a function they
  // return would serve as the cleanup.
  useEffect(startWithFirstCommit, [])
  useEffect(pressWithSpaceKey, [])
  return (
    <GestureHandlerRootView style={styles.fill}>
      <OutsideTapProvider>
        <SafeAreaProvider initialMetrics={metrics}>
          <AdaptiveWindowProvider>
            <ThemeProvider>
              <LocaleProvider>
                <MobileLoginHandoffProvider>
                  <EndpointHandoffBridge status={endpointGate.status} />
                  <StartupSplashOverlay hidden={endpointGate.status === 'error'}>
                    <ConnectionNoticeProvider>
                      {endpointGate.status === 'error' ? <EndpointsUnavailable gate={endpointGate} /> : null}
                      {endpointGate.status === 'ready' ? (
                        <Suspense fallback={null}>
                          <World>
                            <RootAfterEndpoints />
                          </World>
                        </Suspense>
                      ) : null}
                    </ConnectionNoticeProvider>
                  </StartupSplashOverlay>
                </MobileLoginHandoffProvider>
              </LocaleProvider>
            </ThemeProvider>
          </AdaptiveWindowProvider>
        </SafeAreaProvider>
      </OutsideTapProvider>
    </GestureHandlerRootView>
  )
}

/** Begun for nobody, they would be drawn again for the user of the last time, who is known a moment later. */
function Screens() {
  const { user, initialized } = useAuth()
  // A known user is enough, even before initialization ends. Without one, initialization has to
  // finish first, and then the gate can send the user to the login.
  return user || initialized ? <NavigationGate /> : null
}

function EndpointsUnavailable({ gate }: { gate: StartupEndpointGate }) {
  // The replacement is a function so that a reason containing a pattern such as '$&' is put in as
  // written. An empty reason becomes 'unknown'.
  const subtitle = startupText('endpointGateSubtitle').replace('{reason}', () => gate.reason || 'unknown')
  // One flag picks both the label and the action, so the button does what it says: reset where
  // that is possible, otherwise retry.
  return (
    <MobileLoginHandoffStage staticBrand>
      <StartupGateBlockedContent
        title={startupText('endpointGateTitle')}
        subtitle={subtitle}
        actionLabel={startupText(gate.canResetToDev ? 'endpointGateResetToDev' : 'retry')}
        onAction={gate.canResetToDev ? gate.resetToDev : gate.retry}
      />
    </MobileLoginHandoffStage>
  )
}

/** The signed-in world: the account, its computers, and what watches over both. */
function RootAfterEndpoints() {
  const { dispatch } = useLoginHandoff()
  const areScriptsSettled = useStartupOtaGate()
  // Tells the login handoff that this stage is over. The effect has to stand above the early
  // return below, since hooks must run in the same order on each render.
  useEffect(() => {
    if (areScriptsSettled) dispatch({ type: 'ota-ready' })
  }, [areScriptsSettled, dispatch])
  // Until the scripts are settled, AuthProvider and everything inside it stay unmounted, so no
  // account or device work starts from there.
  if (!areScriptsSettled) return null
  // The error boundary lies inside the account and device providers. When a screen breaks, only
  // the part within the boundary gives way to the fallback, and the providers and bridges around
  // it stay mounted.
  return (
    <AuthProvider>
      <AuthHandoffBridge />
      <DeviceLinkProvider readCode={readComputers}>
        <HandheldModeBridge />
        <AfterFirstScreen />
        <RootErrorBoundary fallback={renderErrorFallback}>
          <UnlessUpdateForced>
            <Screens />
          </UnlessUpdateForced>
        </RootErrorBoundary>
      </DeviceLinkProvider>
    </AuthProvider>
  )
}

const styles = StyleSheet.create({ fill: { flex: 1 } })
