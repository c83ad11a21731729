/*
 * Puts one button in the session header that leads to a live device screen of the task or to the
 * computer's desktop. While the screen is focused it looks up the task's live screens and
 * publishes them to the shared liveScreens store, from which the session menu lists them too. The
 * menu also uses the route opener here.
 */
import { useIsFocused } from 'expo-router'
import { Monitor, Smartphone } from 'lucide-react-native'
import { useEffect } from 'react'
import { type LiveScreen, liveScreenParam } from 'tamber-shared/remote-desktop/live-screens'
import { useTranslation } from '@/i18n/use-translation'
import { isScopedPeer } from '@/labels/computers/scoped-peers'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { pushRoute } from '@/ui/navigation/guarded-push'
import { usePaneViewport } from '@/ui/window/pane-viewport'
import type { SessionPlace } from '../session-place'
import { useSessionScreen } from '../session-screen-context'
import { useTaskLiveScreens } from './use-task-live-screens'

/**
 * Pane width from which the header also shows the desktop button; a live screen gets its button at
 * any width.
 */
const ROOM_FOR_BOTH = 600

/**
 * Without a screen the liveScreen param is left out, and the route opens for the computer as a
 * whole.
 */
export function openTaskScreen({ deviceId, deviceName }: SessionPlace, screen?: LiveScreen): void {
  const params = { deviceId, deviceName, ...(screen && { liveScreen: liveScreenParam(screen) }) }
  pushRoute({ pathname: '/devices/desktop/[deviceId]', params })
}

/** Leads to the device that the task is tried on, else to the computer's screen where the header has room for it. */
export function TaskScreenButton() {
  const { place, liveScreens } = useSessionScreen()
  const { colors } = useTheme()
  const { t } = useTranslation()
  const { width } = usePaneViewport()
  const isOwn = !isScopedPeer(place.deviceId)
  // useIsFocused stands first on purpose: behind isOwn && it would be called only sometimes, which
  // breaks the order of hooks.
  const screens = useTaskLiveScreens(place.deviceId, place.sessionId, useIsFocused() && isOwn)
  useEffect(() => liveScreens.set(screens), [liveScreens, screens])
  // Just the first live screen gets the header button; the menu lists them all.
  const [screen] = screens
  // With no live screen, a width of 599 shows nothing and 600 shows the desktop button. Returning
  // comes after the hooks, so the screens are published even when no button is drawn.
  if (!isOwn || (!screen && width < ROOM_FOR_BOTH)) return null
  const Icon = screen ? Smartphone : Monitor
  return (
    <HomeHeaderGlassButton
      accessibilityLabel={screen?.name ?? t('remoteDesktop.title')}
      onPress={() => openTaskScreen(place, screen)}
      testID={screen ? 'session.liveScreenButton' : 'session.remoteDesktopButton'}
    >
      <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
    </HomeHeaderGlassButton>
  )
}
