import { useEventListener } from 'expo'
import { useVideoPlayer, VideoView } from 'expo-video'
import { useEffect, useRef } from 'react'
import { type StyleProp, View, type ViewStyle } from 'react-native'

interface MediaPlayerProps {
  /** Of a film or of sound alone. Another address needs another player: give it as the key, too. */
  url: string
  /** Seconds from the beginning. */
  startAt?: number
  /** It pauses out of sight. */
  isVisible: boolean
  onReady?(): void
  /** It can't go on; with the second at which it stands. */
  onError(at: number): void
  style?: StyleProp<ViewStyle>
  testID?: string
}

/** Plays while the rest is still coming, with the system's own controls. */
export function MediaPlayer({ url, startAt = 0, isVisible, onReady, onError, style, testID }: MediaPlayerProps) {
  const player = useVideoPlayer(url, (created) => {
    created.timeUpdateEventInterval = 1
  })
  /** The player forgets it when it fails. */
  const at = useRef(startAt)
  const hasStarted = useRef(false)
  useEventListener(player, 'timeUpdate', ({ currentTime }) => {
    if (currentTime > 0) at.current = currentTime
  })
  useEventListener(player, 'statusChange', ({ status }) => {
    if (status === 'error') return onError(at.current)
    if (status !== 'readyToPlay' || hasStarted.current) return
    hasStarted.current = true
    if (startAt > 0) player.currentTime = startAt
    player.play()
    onReady?.()
  })
  useEffect(() => {
    if (!isVisible) player.pause()
  }, [isVisible, player])
  return (
    <View style={style} testID={testID}>
      <VideoView contentFit="contain" nativeControls player={player} style={{ width: '100%', height: '100%' }} />
    </View>
  )
}
