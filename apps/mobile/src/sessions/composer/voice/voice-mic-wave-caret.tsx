import { Mic } from 'lucide-react-native'
import { type Ref, useEffect } from 'react'
import { View } from 'react-native'
import Animated, {
  Easing,
  useAnimatedStyle,
  useSharedValue,
  withDelay,
  withRepeat,
  withSequence,
  withTiming,
} from 'react-native-reanimated'
import { iconSize, iconStroke, radius } from '@/theme/tokens'
import { useLoopingAnimation } from '@/ui/motion/looping-animation'
import type { ViewRef } from '@/ui/view-ref'

const STEP_MS = 120
const RISE = { duration: 320, easing: Easing.inOut(Easing.ease) }

interface VoiceMicWaveCaretProps {
  color: string
  testID?: string
  /** To find the line that the dictation goes into. */
  viewRef?: Ref<ViewRef>
}

/** Stands in the text where the words will come. */
export function VoiceMicWaveCaret({ color, testID, viewRef }: VoiceMicWaveCaretProps) {
  return (
    <View ref={viewRef} collapsable={false} pointerEvents="none" style={styles.caret} testID={testID}>
      <Mic size={iconSize.lg} strokeWidth={iconStroke.regular} color={color} />
      {[styles.side, styles.middle, styles.side].map((height, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: three bars that never change places
        <LevelBar key={index} index={index} style={[styles.bar, height, { backgroundColor: color }]} />
      ))}
    </View>
  )
}

function LevelBar({ index, style }: { index: number; style: object[] }) {
  const isMoving = useLoopingAnimation()
  const level = useSharedValue(1)
  useEffect(() => {
    if (!isMoving) {
      level.set(1)
      return
    }
    level.set(0)
    // The wait is part of every round: the bars drift apart, as a voice does.
    level.set(withRepeat(withSequence(withDelay(index * STEP_MS, withTiming(1, RISE)), withTiming(0, RISE)), -1))
  }, [isMoving, index, level])
  const shown = useAnimatedStyle(() => ({
    opacity: 0.5 + 0.5 * level.get(),
    transform: [{ scaleY: 0.42 + 0.58 * level.get() }],
  }))
  return <Animated.View style={[...style, shown]} />
}

const styles = {
  caret: { flexDirection: 'row', alignItems: 'center', gap: 2 },
  bar: { width: 2.5, borderRadius: radius.pill },
  side: { height: 10 },
  middle: { height: 16 },
} as const
