/*
 * Hands each new text to one SteadyText and draws the string that its store holds, which keys the
 * view, so a changed line mounts anew.
 */
import { useEffect, useState } from 'react'
import type { StyleProp, TextStyle } from 'react-native'
import Animated, { FadeInUp } from 'react-native-reanimated'
import { useStore } from '@/lib/use-store'
import { motionDuration } from '@/theme/tokens'
import { useReduceMotionEnabled } from '@/ui/motion/reduce-motion'
import { Text } from '@/ui/text/text'
import { SteadyText } from './steady-text'

/** What somebody is doing, in one line that changes without hurry. */
export function WorkingStatusText({ text, style }: { text: string; style?: StyleProp<TextStyle> }) {
  const [steady] = useState(() => new SteadyText(text))
  // Only a plain false lets the line fade in; any other answer of the hook leaves it still.
  const moves = useReduceMotionEnabled() === false
  useEffect(() => steady.set(text), [steady, text])
  // The effect returns dispose as its cleanup, so a new text doesn't trigger it.
  useEffect(() => steady.dispose, [steady])
  const shown = useStore(steady.shown)
  return (
    <Animated.View
      key={shown}
      entering={moves ? FadeInUp.duration(motionDuration.fast) : undefined}
      style={{ flexShrink: 1, minWidth: 0 }}
    >
      <Text numberOfLines={1} style={style}>
        {shown}
      </Text>
    </Animated.View>
  )
}
