/*
 * Joins the desktop session to the controls drawn over a device's picture. The buttons the lease
 * reports are arranged here and press keys through the connection, while changes of the picture go
 * out through `send`. Which picture mode is chosen, whether zoom is being edited and whether the
 * device follows the phone's turning are local state, lost on unmount.
 */
import { useEffect, useRef, useState } from 'react'
import { readLiveScreenButtons } from 'tamber-shared/remote-desktop/live-screens'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { useDesktopSession } from '../session/session-context'
import { arrangeLiveScreenButtons } from './live-screen-buttons'
import { LiveScreenControls, type PictureMode } from './live-screen-controls'

/** Over the picture of a plugin's device, in place of the tools for a desktop. */
export function LiveScreenLayer() {
  const { connection, state, deviceName, send, open, show, layout, isInputAllowed, isKeyboard, onBack } =
    useDesktopSession()
  const { t } = useTranslation()
  const stats = useStore(connection.picture.stats)
  const [picture, setPicture] = useState<PictureMode>('fit')
  const [isEditing, setEditing] = useState(false)
  const [isFollowing, setFollowing] = useState(false)
  const { lease, status, isConnecting, hasPicture } = state
  const screen = lease?.screen
  const buttons = arrangeLiveScreenButtons(readLiveScreenButtons(screen?.buttons), (button) =>
    connection.sendKeys([{ kind: 'press', button }]),
  )

  // The device turns with the phone.
  const { landscape } = layout
  // Starts at the present orientation, so mounting presses nothing. Turns made while following is
  // off are recorded too, so switching it on later does not replay an old one.
  const wasLandscape = useRef(landscape)
  // Holds the rotate buttons of the latest render, so the effect can press a current one without
  // listing an array among its dependencies.
  const turn = useRef(buttons.rotate)
  turn.current = buttons.rotate
  useEffect(() => {
    if (wasLandscape.current === landscape) return
    wasLandscape.current = landscape
    // The first rotate button serves landscape, the second portrait; a device without them is left
    // alone.
    if (isFollowing) turn.current[landscape ? 0 : 1]?.onPress()
  }, [landscape, isFollowing])

  // Ends only the editing: `picture` stays at 'zoom'.
  const endZoom = () => {
    setEditing(false)
    send({ type: 'mode', mode: 'device' })
  }
  // Zoom needs a mode for moving the picture, so it sends `{ type: 'mode', mode: 'pan' }`; another
  // choice is itself the message, as 'fit' sends `{ type: 'fit' }`.
  const changePicture = (mode: PictureMode) => {
    setPicture(mode)
    setEditing(mode === 'zoom')
    if (mode === 'zoom') send({ type: 'mode', mode: 'pan' })
    else send({ type: mode })
  }
  // Compared with null so that a latency of 0 still shows; 41.6 becomes " · 42 ms".
  const latency = status === 'live' && stats && stats.latencyMs !== null ? ` · ${Math.round(stats.latencyMs)} ms` : ''
  const tone = status === 'live' ? 'live' : status === 'disconnected' ? 'failed' : 'connecting'
  // Must stay below the hooks, which have to run in the same order on each render.
  if (!hasPicture || !screen) return null
  return (
    <LiveScreenControls
      platform={screen.platform ?? 'android'}
      name={screen.name || deviceName}
      status={{ text: t(`remoteDesktop.${isConnecting ? 'connecting' : status}`) + latency, tone }}
      buttons={buttons}
      onKeyboard={screen.keyboard ? () => show('inputMethod') : null}
      orientation={{ following: isFollowing, onFollow: setFollowing }}
      picture={{ value: picture, editing: isEditing, onChange: changePicture, onDone: endZoom }}
      inputDisabled={!isInputAllowed}
      onSettings={() => show('operations')}
      onBack={onBack}
      hidden={open === 'operations' || isKeyboard}
    />
  )
}
