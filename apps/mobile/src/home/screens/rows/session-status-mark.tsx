import { Archive, Bot, Pencil, Pi, RadioTower, SquareTerminal, UsersRound } from 'lucide-react-native'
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
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { useLoopingAnimation } from '@/ui/motion/looping-animation'
import type { RemoteSessionListItem } from '../../data/tasks/session-list-item'
import { homeListStyles } from './home-list-styles'

const FAINTEST = 0.3
const HALF_PULSE_MS = 750

/** Breathes while something works. */
export function SessionStatusPulse({ children, running }: { children: ReactNode; running: boolean }) {
  const pulsing = useLoopingAnimation(running)
  return pulsing ? <Pulse>{children}</Pulse> : children
}

function Pulse({ children }: { children: ReactNode }) {
  const opacity = useSharedValue(FAINTEST)
  useEffect(() => {
    opacity.value = withRepeat(withTiming(1, { duration: HALF_PULSE_MS, easing: Easing.inOut(Easing.ease) }), -1, true)
    return () => cancelAnimation(opacity)
  }, [opacity])
  const style = useAnimatedStyle(() => ({ opacity: opacity.value }))
  return <Animated.View style={style}>{children}</Animated.View>
}

const VENDORS = {
  codex: { label: 'Codex', Icon: Bot },
  pi: { label: 'Pi', Icon: Pi },
  'claude-code': { label: 'Claude Code', Icon: SquareTerminal },
}

interface VendorIconProps {
  vendor: unknown
  color?: string
  running?: boolean
  size?: number
}

/** The agent that works on a task. */
export function MobileVendorIcon({ vendor, color, running = false, size = 12 }: VendorIconProps) {
  const { colors } = useTheme()
  const { label, Icon } = VENDORS[vendor === 'codex' || vendor === 'pi' ? vendor : 'claude-code']
  return (
    <SessionStatusPulse running={running}>
      <View accessibilityRole="image" accessibilityLabel={label}>
        <Icon
          size={size}
          strokeWidth={iconStroke.thin}
          color={color ?? (running ? colors.statusAccent : colors.textTertiary)}
        />
      </View>
    </SessionStatusPulse>
  )
}

interface StatusMarkProps {
  item: RemoteSessionListItem
  running: boolean
  /** Something is written but not sent. */
  showDraftIndicator?: boolean
}

export function SessionStatusMark({ item: { session }, running, showDraftIndicator = false }: StatusMarkProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(homeListStyles)
  const color = running ? colors.statusAccent : colors.textTertiary
  const icon = { color, strokeWidth: iconStroke.thin }
  if (session.status === 'archived') {
    return (
      <View style={styles.sessionStatusMark}>
        <Archive size={iconSize.lg} strokeWidth={iconStroke.thin} color={colors.textTertiary} />
      </View>
    )
  }
  const isAttached = session.attached === true || session.deviceLinkAttached === true
  return (
    <View style={styles.sessionStatusMark}>
      {session.brumeRole === 'lead' ? (
        <SessionStatusPulse running={running}>
          <UsersRound size={iconSize.action} {...icon} />
        </SessionStatusPulse>
      ) : isAttached ? (
        <SessionStatusPulse running={running}>
          <RadioTower size={iconSize.lg} {...icon} />
        </SessionStatusPulse>
      ) : (
        <MobileVendorIcon vendor={session.agentKind} color={color} running={running} size={iconSize.lg} />
      )}
      {showDraftIndicator ? (
        <View style={styles.sessionDraftIndicator}>
          <Pencil size={9} strokeWidth={iconStroke.medium} color={colors.textSecondary} />
        </View>
      ) : null}
    </View>
  )
}
