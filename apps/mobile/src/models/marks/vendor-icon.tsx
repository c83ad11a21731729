/*
 * Shows which agent works on a task, with a pulse while it runs and a badge when it works
 * remotely. The vendor value selects the label, the mark and the corner where the badge goes, and
 * the pulse wraps the finished result so that mark and badge fade together.
 */
import { type ReactNode, useEffect } from 'react'
import { View } from 'react-native'
import Animated, {
  cancelAnimation,
  Easing,
  useAnimatedStyle,
  useSharedValue,
  withRepeat,
  withTiming,
} from 'react-native-reanimated'
import { useTheme } from '@/theme/theme-provider'
import { useLoopingAnimation } from '@/ui/motion/looping-animation'
import { MobileAgentMark } from './agent-mark'
import { RemoteSourceMark } from './remote-source-mark'

const FAINTEST = 0.3
const HALF_PULSE_MS = 750

/** Breathes while something works. */
export function SessionStatusPulse({ children, running }: { children: ReactNode; running: boolean }) {
  // The hook has the last word on whether the loop plays. When it stops, the children are returned
  // bare and so stand at full opacity, wherever the fade was.
  const pulsing = useLoopingAnimation(running)
  return pulsing ? <Pulse>{children}</Pulse> : children
}

function Pulse({ children }: { children: ReactNode }) {
  const opacity = useSharedValue(FAINTEST)
  useEffect(() => {
    // Runs from 0.3 up to 1 in 750 ms and back again, so one breath takes 1.5 seconds. The -1
    // repeats it without end, which is why the cleanup has to cancel it.
    opacity.value = withRepeat(withTiming(1, { duration: HALF_PULSE_MS, easing: Easing.inOut(Easing.ease) }), -1, true)
    return () => cancelAnimation(opacity)
  }, [opacity])
  const style = useAnimatedStyle(() => ({ opacity: opacity.value }))
  return <Animated.View style={style}>{children}</Animated.View>
}

/** Where each mark's upper right corner lies, as shares of its size. */
const VENDORS = {
  codex: { label: 'Codex', corner: { x: 0.9, y: 0.1 } },
  pi: { label: 'Pi', corner: { x: 0.93, y: 0.19 } },
  'claude-code': { label: 'Claude Code', corner: { x: 0.95, y: 0.13 } },
}

interface VendorIconProps {
  vendor: unknown
  color?: string
  running?: boolean
  size?: number
  /** It works on another computer than the one that holds the task. */
  remote?: boolean
}

/** The agent that works on a task. */
export function MobileVendorIcon({ vendor, color, running = false, size = 12, remote = false }: VendorIconProps) {
  const { colors } = useTheme()
  // Anything but the two named vendors, missing values included, is shown as Claude Code.
  const agentKind = vendor === 'codex' || vendor === 'pi' ? vendor : 'claude-code'
  const { label, corner } = VENDORS[agentKind]
  const ink = color ?? (running ? colors.statusAccent : colors.textTertiary)
  const mark = <MobileAgentMark agentKind={agentKind} color={ink} size={size} />
  // Turns the corner's shares into distances from the right and top edges: for Codex at size 12
  // both come to about 1.2.
  const inset = { x: (1 - corner.x) * size, y: corner.y * size }
  return (
    <SessionStatusPulse running={running}>
      <View accessibilityRole="image" accessibilityLabel={label}>
        {remote ? (
          <RemoteSourceMark size={size} inset={inset} color={ink}>
            {mark}
          </RemoteSourceMark>
        ) : (
          mark
        )}
      </View>
    </SessionStatusPulse>
  )
}
