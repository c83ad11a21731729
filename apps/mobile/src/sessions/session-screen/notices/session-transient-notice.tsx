/*
 * Fades a short message in, holds it, and fades it out again. The `notice` store says what should
 * be visible, while local `shown` state keeps the last message on screen until its fade has ended.
 * One effect handles both directions: a message starts the timer that empties the store, and the
 * empty store starts the fade-out.
 */
import { useEffect, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import { useStore } from '@/lib/use-store'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { motionDuration, radius, spacing, textStyles } from '@/theme/tokens'
import { useMotionDuration } from '@/ui/motion/motion'
import { Text } from '@/ui/text/text'
import { useSessionScreen } from '../session-screen-context'

/**
 * Counted from the moment the message arrives, so the fade-in is part of these 1.5 seconds.
 */
const SHOWN_MS = 1_500

/** A few words that say that something was done, and go by themselves. */
export function SessionTransientNotice() {
  const styles = useThemedStyles(createStyles)
  const { notice } = useSessionScreen()
  const message = useStore(notice)
  const [shown, setShown] = useState(message)
  const opacity = useSharedValue(0)
  const inMs = useMotionDuration(motionDuration.fast)
  const outMs = useMotionDuration(motionDuration.instant)
  useEffect(() => {
    // The text must outlive the store's value, or it would vanish before the fade. With a message
    // set at 0 ms, the store is emptied at 1500 ms, this branch runs, and `shown` is cleared
    // `outMs` later.
    if (!message) {
      opacity.value = withTiming(0, { duration: outMs })
      const timer = setTimeout(() => setShown(null), outMs)
      return () => clearTimeout(timer)
    }
    setShown(message)
    opacity.value = withTiming(1, { duration: inMs })
    const timer = setTimeout(() => notice.set(null), SHOWN_MS)
    // A new message clears the former timer first, so it gets its full time and is not cut short
    // by the one it replaces.
    return () => clearTimeout(timer)
  }, [message, notice, opacity, inMs, outMs])
  const fade = useAnimatedStyle(() => ({ opacity: opacity.value }))
  if (!shown) return null
  // The overlay spans the full width, so `pointerEvents="none"` is needed to let touches reach
  // what lies beneath.
  return (
    <View pointerEvents="none" style={styles.place}>
      <Animated.View style={[styles.pill, fade]}>
        <Text accessibilityRole="alert" style={styles.text} testID="session.transientNotice">
          {shown.message}
        </Text>
      </Animated.View>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    place: { position: 'absolute', left: 0, right: 0, top: spacing.sm, alignItems: 'center' },
    pill: {
      paddingVertical: spacing.sm,
      paddingHorizontal: spacing.lg,
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    text: { ...textStyles.footnote, color: colors.textPrimary },
  }) as const
