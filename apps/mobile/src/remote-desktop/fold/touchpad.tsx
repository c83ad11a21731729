/*
 * Turns one finger's movement into relative pointer commands. A touch sends a start, then a step
 * for each move, perhaps a tap, and finally an end; a touch that is taken away sends releaseInput
 * instead. The `touch` ref carries the last position, the way covered and the starting time
 * between these handlers, and null means that no touch is being followed.
 */
import { useEffect, useRef } from 'react'
import { type GestureResponderEvent, StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import type { ViewerCommand } from '../viewer/viewer-messages'

/**
 * A touch is a tap only if it stays under both limits, in page units and in milliseconds.
 */
const TAP_WAY = 8
const TAP_MS = 400

interface TouchpadProps {
  send: (command: ViewerCommand) => void
  enabled: boolean
  /** Its owner has drawn what lies under the finger. */
  bare?: boolean
}

/** Moves the computer's pointer as on a small computer: where the finger begins does not matter, only how far it goes. */
export function FoldTouchpad({ send, enabled, bare = false }: TouchpadProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // A ref, because moves come fast and nothing drawn depends on it.
  const touch = useRef<{ x: number; y: number; distance: number; time: number } | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a pad that may no longer work lets everything go
  useEffect(
    () => () => {
      // Runs on unmount and also whenever send or enabled changes. A send function made anew on
      // each render would therefore cut off a touch in progress, so callers should keep it stable.
      touch.current = null
      send({ type: 'releaseInput' })
    },
    [send, enabled],
  )

  const begin = ({ nativeEvent: { pageX: x, pageY: y } }: GestureResponderEvent) => {
    touch.current = { x, y, distance: 0, time: Date.now() }
    send({ type: 'nativeTouchpad', phase: 'start' })
  }
  const move = ({ nativeEvent: { pageX: x, pageY: y } }: GestureResponderEvent) => {
    const last = touch.current
    // After the cleanup above, the finger may still be down; its moves are ignored until a new
    // touch begins.
    if (!last || !enabled) return
    const [dx, dy] = [x - last.x, y - last.y]
    // Adds up the way covered, not the distance from the start: 5 to the right and 5 back make 10,
    // which is no longer a tap though the finger is back where it began.
    touch.current = { ...last, x, y, distance: last.distance + Math.abs(dx) + Math.abs(dy) }
    send({ type: 'nativeTouchpad', dx, dy })
  }
  const end = () => {
    const last = touch.current
    touch.current = null
    const isTap = last !== null && last.distance < TAP_WAY && Date.now() - last.time < TAP_MS
    // The tap goes out before the end, while the touch is still open. The end is sent even when
    // the pad has been disabled meanwhile.
    if (enabled && isTap) send({ type: 'nativeTouchpad', tap: true })
    send({ type: 'nativeTouchpad', phase: 'end' })
  }
  return (
    <View
      accessible
      accessibilityLabel={t('remoteDesktop.pointer')}
      accessibilityHint={t('remoteDesktop.pointerHint')}
      aria-disabled={!enabled}
      onStartShouldSetResponder={() => enabled}
      onResponderGrant={begin}
      onResponderMove={move}
      onResponderRelease={end}
      onResponderTerminate={() => {
        // Another responder took the touch over, so it must not count as a tap.
        touch.current = null
        send({ type: 'releaseInput' })
      }}
      style={bare ? styles.bare : styles.pad}
      testID="remoteDesktop.foldTouchpad"
    >
      {bare ? null : <Text style={styles.label}>{t('remoteDesktop.pointer')}</Text>}
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    bare: { position: 'absolute', inset: 0, minHeight: 44 },
    pad: {
      flex: 1,
      minHeight: 44,
      margin: spacing.sm,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    label: { ...textStyles.footnote, color: colors.textTertiary },
  }) as const
