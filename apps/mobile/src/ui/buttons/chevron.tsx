import { ChevronDown, ChevronLeft, ChevronRight, ChevronUp } from 'lucide-react-native'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'

const GLYPHS = { down: ChevronDown, left: ChevronLeft, right: ChevronRight, up: ChevronUp }
/** The share of the glyph's box that stays empty beside its outermost line. */
const EMPTY = { down: 0.21, left: 0.34, right: 0.34, up: 0.21 }

interface ChevronProps {
  direction: keyof typeof GLYPHS
  color?: string
  size?: number
}

/** An arrow at the edge of a row: its tip meets the margin, not the box around it. */
export function Chevron({ direction, color, size = iconSize.lg }: ChevronProps) {
  const { colors } = useTheme()
  const Glyph = GLYPHS[direction]
  const inset = -Math.floor(size * EMPTY[direction])
  const margin = direction === 'left' ? { marginLeft: inset } : { marginRight: inset }
  return (
    <Glyph
      aria-hidden
      color={color ?? colors.textTertiary}
      size={size}
      strokeWidth={iconStroke.regular}
      style={{ flexShrink: 0, ...margin }}
    />
  )
}
