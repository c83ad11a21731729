import { Mic } from 'lucide-react-native'
import type { Ref } from 'react'
import { View } from 'react-native'
import Animated from 'react-native-reanimated'
import { iconSize, iconStroke, radius } from '@/theme/tokens'
import { useLoopingAnimation } from '@/ui/motion/looping-animation'
import type { ViewRef } from '@/ui/view-ref'

const STEP_MS = 120
const RISE_MS = 320
const LOW = { opacity: 0.5, transform: [{ scaleY: 0.42 }] }
const HIGH = { opacity: 1, transform: [{ scaleY: 1 }] }

/** Up and down after a wait that is part of every round: the bars drift apart, as a voice does. */
function moving(index: number) {
  const waitMs = index * STEP_MS
  const roundMs = waitMs + 2 * RISE_MS
  const at = (ms: number) => `${Math.round((ms / roundMs) * 100)}%` as const
  return {
    animationName: { '0%': LOW, [at(waitMs)]: LOW, [at(waitMs + RISE_MS)]: HIGH, '100%': LOW },
    animationDuration: roundMs,
    animationIterationCount: 'infinite',
    animationTimingFunction: 'ease-in-out',
  } as const
}
const MOVING = [moving(0), moving(1), moving(2)]

interface VoiceMicWaveCaretProps {
  color: string
  testID?: string
  /** To find the line that the dictation goes into. */
  viewRef?: Ref<ViewRef>
}

/** Stands in the text where the words will come. */
export function VoiceMicWaveCaret({ color, testID, viewRef }: VoiceMicWaveCaretProps) {
  const isMoving = useLoopingAnimation()
  return (
    <View ref={viewRef} collapsable={false} pointerEvents="none" style={styles.caret} testID={testID}>
      <Mic size={iconSize.lg} strokeWidth={iconStroke.regular} color={color} />
      {[styles.side, styles.middle, styles.side].map((height, index) => (
        <Animated.View
          // biome-ignore lint/suspicious/noArrayIndexKey: three bars that never change places
          key={index}
          style={[styles.bar, height, { backgroundColor: color }, isMoving && MOVING[index]]}
        />
      ))}
    </View>
  )
}

const styles = {
  caret: { flexDirection: 'row', alignItems: 'center', gap: 2 },
  bar: { width: 2.5, borderRadius: radius.pill },
  side: { height: 10 },
  middle: { height: 16 },
} as const
