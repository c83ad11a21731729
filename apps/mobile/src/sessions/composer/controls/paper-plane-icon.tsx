/*
 * Draws a filled shape from one path in a 24 by 24 view box, so `size` scales it without touching
 * the coordinates.
 */
import Svg, { Path } from 'react-native-svg'

const DART =
  'M2.6 3.35A1 1 0 0 1 3.68 3.22L20.88 11.22A.88 .88 0 0 1 20.88 12.78L3.68 20.78A1 1 0 0 1 2.3 19.6L4.34 13.16L13 12L4.34 10.84L2.3 4.4A1 1 0 0 1 2.6 3.35Z'

/** Sends something new on its way. */
export function PaperPlaneIcon({ color, size }: { color: string; size: number }) {
  return (
    <Svg width={size} height={size} viewBox="0 0 24 24">
      <Path d={DART} fill={color} />
    </Svg>
  )
}
