import type { ReactNode } from 'react'
import { View } from 'react-native'
import Svg, { Circle, Path } from 'react-native-svg'
import { useTheme } from '@/theme/theme-provider'

const BADGE = 16.64
/** From the badge's corner to the middle of its sign. */
const REACH = 3.64

interface RemoteMarkProps {
  size: number
  /** Where the drawing's upper right corner lies in the box. */
  inset: { x: number; y: number }
  color?: string
  children: ReactNode
}

/** Marks what runs on, or comes from, another computer. */
export function RemoteSourceMark({ size, inset, color, children }: RemoteMarkProps) {
  const { colors } = useTheme()
  const ink = color ?? colors.textSecondary
  return (
    <View aria-hidden pointerEvents="none" style={{ width: size, height: size }}>
      {children}
      <View style={{ position: 'absolute', right: inset.x - REACH, top: inset.y - REACH }}>
        <Svg width={BADGE} height={BADGE} viewBox="0 0 16 16">
          <Path d="M12 1.4A2.6 2.6 0 0 1 14.6 4" fill="none" stroke={ink} strokeWidth={1.4} strokeLinecap="round" />
          <Circle cx={12.6} cy={3.4} r={0.95} fill={ink} />
        </Svg>
      </View>
    </View>
  )
}
