/*
 * Makes the one DesktopConnection of a session screen and ties it to the screen's mount, its
 * focus, the app's foreground and the device's link. The connection is created on the first render
 * with callbacks that read current values from a ref, so it outlives later renders without using
 * old ones. Effects then drive it: they open it, begin once something needed has come, suspend and
 * resume it with the app, and close it at the end. Its state comes back through a store, which
 * renders the screen anew.
 */
import { useIsFocused } from 'expo-router'
import { type RefObject, useEffect, useRef, useState } from 'react'
import { REMOTE_DESKTOP_CHANNEL } from 'tamber-shared/remote-desktop/protocol'
import { useAuth } from '@/auth/auth-context'
import { DEVICE_LINK_API_BASE_URL } from '@/auth/session-realm'
import { useDeviceConnection, useLatestDeviceLink } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { showAlert } from '@/platform/device/alerts'
import { appState, isAppEnding } from '@/platform/device/app-state'
import type { EmbeddedPageHandle } from '@/platform/views/embedded-page-types'
import { showConfirm } from '@/ui/sheets/confirm'
import { useAdaptiveWindow } from '@/ui/window/adaptive-window'
import { DesktopConnection } from '../connection/desktop-connection'
import type { DesktopSubject } from '../connection/desktop-state'
import { readRememberedResolution, rememberResolution } from '../preferences/remembered-resolution'
import { audioChoice, computerChoices, inputModeChoice, readChoices } from '../preferences/stored-choices'
import {
  REMOTE_DESKTOP_ICE_CONFIG_PATH,
  REMOTE_DESKTOP_ICE_CONFIG_TIMEOUT_MS,
  resolveDesktopIceServers,
} from '../viewing/ice-servers'
import type { DesktopRequester } from '../viewing/viewer-session'

/** The computer's screen, for as long as this screen stands. */
export function useDesktopConnection(
  deviceId: string,
  subject: DesktopSubject,
  page: RefObject<EmbeddedPageHandle | null>,
) {
  const { t } = useTranslation()
  const { apiFetch } = useAuth()
  const getLink = useLatestDeviceLink()
  const isFocused = useIsFocused()
  const { width, height } = useAdaptiveWindow()
  // Window sizes can be fractions: 411.4 by 914.3 becomes 411 by 914, so that resolutions are
  // worked out from whole numbers.
  const window = { width: Math.round(width), height: Math.round(height) }
  const latest = useRef({ t, apiFetch, isFocused, window, isHydrated: false })
  // Leaves isHydrated out on purpose: naming it here would set it back on each render after the
  // choices were read.
  Object.assign(latest.current, { t, apiFetch, isFocused, window })

  // The initializer runs for the mount, not for each render. It keeps the deviceId and subject of
  // that first render, so another computer or subject needs a freshly mounted screen.
  const [{ connection, request }] = useState(() => {
    const choices = computerChoices(deviceId)
    const ask: DesktopRequester = (desktopRequest, preSend) =>
      getLink().invoke(deviceId, REMOTE_DESKTOP_CHANNEL, [desktopRequest], { preSend })
    const created = new DesktopConnection({
      subject,
      request: ask,
      openLink: () => getLink().openLink(deviceId),
      // All four must hold at the moment of asking: the stored choices are read, the screen has
      // the focus, the app is active and the device is online.
      mayConnect: () =>
        latest.current.isHydrated &&
        latest.current.isFocused &&
        appState.get() === 'active' &&
        getLink().getConnectionState(deviceId).status === 'online',
      post: (command) => page.current?.post(JSON.stringify(command)),
      reloadViewer: () => page.current?.reload(),
      // Read when asked, so a choice changed during the session counts the next time.
      preferences: () => ({
        inputMode: inputModeChoice.get(),
        lockOnExit: choices.lockOnExit.get(),
        idleMinutes: choices.idleMinutes.get(),
        audio: audioChoice.get(),
      }),
      // Goes through the ref to fetch with the current apiFetch, not the one of the first render.
      loadIce: () =>
        resolveDesktopIceServers(() =>
          latest.current.apiFetch(REMOTE_DESKTOP_ICE_CONFIG_PATH, {
            baseUrl: DEVICE_LINK_API_BASE_URL,
            timeoutMs: REMOTE_DESKTOP_ICE_CONFIG_TIMEOUT_MS,
          }),
        ),
      resolutions: {
        read: (displayId) => readRememberedResolution(deviceId, displayId),
        remember: (displayId, record) => void rememberResolution(deviceId, displayId, record),
        window: () => latest.current.window,
      },
      // The answer is passed on whichever way the sheet ends, so the connection is not left
      // waiting on a refusal.
      askTakeover(answer) {
        const say = latest.current.t
        void showConfirm({
          title: say('remoteDesktop.connectionBusy'),
          message: say('remoteDesktop.connectionBusyTakeover'),
          cancelLabel: say('remoteDesktop.close'),
          confirmLabel: say('remoteDesktop.takeoverConnection'),
          ...{ destructive: true, cancelable: true },
        }).then(answer)
      },
      onLockFailed: () =>
        showAlert({
          title: latest.current.t('remoteDesktop.lockOnExit'),
          message: latest.current.t('remoteDesktop.lockOnExitFailed'),
        }),
    })
    return { connection: created, request: ask }
  })

  useEffect(() => {
    // begin waits for the choices, because preferences reads their stores without waiting; a
    // connection begun earlier could start with defaults.
    void readChoices(deviceId).then(() => {
      latest.current.isHydrated = true
      connection.begin()
    })
    connection.open()
    const unsubscribe = appState.subscribe(() => {
      if (appState.get() === 'active') connection.resume()
      // Whoever loads the page anew comes back at once; for anybody else the computer sees to itself.
      else if (!isAppEnding()) connection.suspend()
    })
    // Unsubscribes first, so that no change of the app's state reaches a connection that is
    // closing. A cleanup cannot wait, so close runs on by itself.
    return () => {
      unsubscribe()
      void connection.close()
    }
  }, [connection, deviceId])

  // Whatever was missing to begin may just have come.
  const isOnline = useDeviceConnection(deviceId).status === 'online'
  // Losing the focus leaves the connection whether the device is online or not. With the focus but
  // offline, nothing is done here; the effect runs again when the device is back.
  useEffect(() => {
    if (!isFocused) connection.leave()
    else if (isOnline) connection.begin()
  }, [connection, isOnline, isFocused])

  return { connection, request, state: useStore(connection.state) }
}
