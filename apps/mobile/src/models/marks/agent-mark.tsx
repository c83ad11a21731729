/*
 * Draws the sign of an agent as an SVG in a box of 24 by 24, scaled to the wanted size. 'pi' and
 * 'codex' have drawings of their own, and every other value, even a missing one, gets the third.
 */
import Svg, { G, Path } from 'react-native-svg'
import { useTheme } from '@/theme/theme-provider'
import { iconSize } from '@/theme/tokens'

/**
 * Needs the even-odd fill: the inner box cuts the outer one down to a frame 1.5 wide, and the
 * prompt inside, lying within both, is filled again.
 */
const CLAUDE_AGENT_PATH =
  'M5 2.25H19A2.75 2.75 0 0 1 21.75 5V19A2.75 2.75 0 0 1 19 21.75H5A2.75 2.75 0 0 1 2.25 19V5A2.75 2.75 0 0 1 5 2.25ZM5 3.75A1.25 1.25 0 0 0 3.75 5V19A1.25 1.25 0 0 0 5 20.25H19A1.25 1.25 0 0 0 20.25 19V5A1.25 1.25 0 0 0 19 3.75ZM7.5 6.9 11.1 10.5 7.5 14.1 6.4 13 8.9 10.5 6.4 8ZM12 13.2H17V14.7H12Z'
/**
 * Drawn as an outline, with a stroke of 2 instead of 1.6 up to iconSize.sm, so that it stays
 * visible when small.
 */
const CODEX_AGENT_FLOWER_PATH =
  'M12 3.2A4 4 0 0 1 18 6.4 4 4 0 0 1 19.9 12.9 4 4 0 0 1 15.6 18.9 4 4 0 0 1 8.4 18.9 4 4 0 0 1 4.1 12.9 4 4 0 0 1 6 6.4 4 4 0 0 1 12 3.2Z'
const CODEX_AGENT_PROMPT_PATH = 'M8.6 9 11 11.6 8.6 14.2 9.5 15 12.7 11.6 9.5 8.2ZM13 13.9H16V15H13Z'

interface MarkProps {
  agentKind: unknown
  color?: string
  size?: number
}

/** The sign of an agent; whoever shows it says in words which one it is. */
export function MobileAgentMark({ agentKind, color, size = iconSize.sm }: MarkProps) {
  const { colors } = useTheme()
  // A colour that is passed in wins over the one of the theme.
  const ink = color ?? colors.textSecondary
  return (
    <Svg width={size} height={size} viewBox="0 0 24 24" aria-hidden>
      {agentKind === 'pi' ? (
        <G stroke={ink} strokeWidth={2.4} strokeLinecap="round" strokeLinejoin="round" fill="none">
          <Path d="M4 6.5H20" />
          <Path d="M8.5 6.5V19" />
          <Path d="M15.5 6.5V16.2A2.8 2.8 0 0 0 18.3 19H19.5" />
        </G>
      ) : agentKind === 'codex' ? (
        <G transform="translate(12 12) scale(1.1) translate(-12 -12)">
          <Path
            d={CODEX_AGENT_FLOWER_PATH}
            fill="none"
            stroke={ink}
            strokeLinejoin="round"
            strokeWidth={size <= iconSize.sm ? 2 : 1.6}
          />
          <Path d={CODEX_AGENT_PROMPT_PATH} fill={ink} stroke={ink} strokeLinejoin="round" strokeWidth={0.5} />
        </G>
      ) : (
        <Path d={CLAUDE_AGENT_PATH} fill={ink} fillRule="evenodd" clipRule="evenodd" />
      )}
    </Svg>
  )
}
