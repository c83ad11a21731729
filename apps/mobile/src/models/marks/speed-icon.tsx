/*
 * Draws the sign for a model's speed mode in a single colour, as a library icon or as a drawing of
 * its own.
 */
import { Zap } from 'lucide-react-native'
import Svg, { Path } from 'react-native-svg'
import type { FastMode } from 'tamber-shared/channels'
import { iconSize, iconStroke } from '@/theme/tokens'

interface SpeedIconProps {
  mode: FastMode
  size?: number
  color: string
}

/** A bolt for fast mode, with a second one behind it for the faster one. */
export function ModelSpeedIcon({ mode, size = iconSize.glyph, color }: SpeedIconProps) {
  // Any mode but 'ultrafast' ends here with the single bolt, so whether an icon is shown at all is
  // up to the caller.
  if (mode !== 'ultrafast') return <Zap size={size} color={color} fill={color} strokeWidth={iconStroke.regular} />
  return (
    <Svg width={size} height={size} viewBox="0 0 24 24" fill={color}>
      <Path d="M11.5 2 2 13h5l-2 9L15.5 10h-5l1-8Z" />
      <Path
        d="m16 3-1 5h6L10 21"
        fill="none"
        stroke={color}
        strokeWidth={iconStroke.regular}
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </Svg>
  )
}
