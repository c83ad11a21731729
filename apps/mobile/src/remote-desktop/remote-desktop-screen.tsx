/*
 * Turns the route's parameters into one remote desktop session and hides the system header, the
 * status bar and the back gesture around it. On focus it also takes other desktop screens out of
 * the navigation history, so that only the active one is left. The session gets its identity from
 * a key built of those parameters and the account generation.
 */
import { Stack, useLocalSearchParams, useNavigation } from 'expo-router'
import { useCallback } from 'react'
import { liveScreenParam, parseLiveScreenParam } from 'tamber-shared/remote-desktop/live-screens'
import { useAuth } from '@/auth/auth-context'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import { activeDesktopRoute, type HistoryState, removeDesktopHistory } from './navigation/desktop-history'
import { logDesktopNavigation } from './navigation/navigation-log'
import { RemoteDesktopSession } from './session/remote-desktop-session'

/**
 * A route parameter can also be missing or a list; both become empty text here.
 */
const text = (value: unknown) => (typeof value === 'string' ? value : '')

export function RemoteDesktopScreen() {
  const params = useLocalSearchParams()
  const deviceId = text(params.deviceId)
  const handoff = text(params.handoff) || undefined
  const screen = parseLiveScreenParam(params.liveScreen) ?? undefined
  const onBack = useGuardedBack()
  const { accountGeneration } = useAuth()
  useOnlyDesktopScreen()
  // A change in any part of the key mounts a new session instead of handing new props to the
  // running one, so no state passes from one account, computer, handoff or live screen to another.
  return (
    <>
      <Stack.Screen options={{ headerShown: false, gestureEnabled: false, statusBarHidden: true }} />
      <RemoteDesktopSession
        key={[accountGeneration, deviceId, handoff, screen && liveScreenParam(screen)].join()}
        deviceId={deviceId}
        deviceName={deviceDisplayName(deviceId, text(params.deviceName), remoteSessionStore.getDeviceIdentity())}
        subject={{ handoff, screen }}
        onBack={onBack}
      />
    </>
  )
}

/** An earlier screen of a computer, left behind in the history, would come back to life on the way home. */
function useOnlyDesktopScreen(): void {
  const navigation = useNavigation() as unknown as { getState(): HistoryState; reset(state: HistoryState): void }
  // The history is reset only if the removal returned a different state object. Without that
  // comparison each focus would reset the navigator even with nothing to remove. The callback is
  // memoised so that a plain render does not run the effect again.
  useFocusEffect(
    useCallback(() => {
      const state = navigation.getState()
      logDesktopNavigation('opened', state)
      const kept = removeDesktopHistory(state, activeDesktopRoute(state)?.key ?? '')
      if (kept && kept !== state) navigation.reset(kept)
      return () => logDesktopNavigation('left', navigation.getState())
    }, [navigation]),
  )
}
