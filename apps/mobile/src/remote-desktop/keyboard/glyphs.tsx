/*
 * Builds icons from SVG path strings and passes them off as lucide icons, so that they fit
 * wherever a LucideIcon is expected. Each is made once, when the module loads, which keeps its
 * component identity stable between renders.
 */
import type { LucideIcon, LucideProps } from 'lucide-react-native'
import Svg, { Path } from 'react-native-svg'

/** A line icon like the others, on the same grid of 24 points. */
const glyph = (lines: string): LucideIcon => {
  // biome-ignore lint/correctness/noComponentHookFactories: each is made once, with this module
  const Glyph = ({ size = 24, color = 'currentColor', strokeWidth = 2 }: LucideProps) => (
    <Svg width={size} height={size} viewBox="0 0 24 24" fill="none">
      <Path d={lines} stroke={color} strokeWidth={strokeWidth} strokeLinecap="round" strokeLinejoin="round" />
    </Svg>
  )
  // The cast only satisfies the type: size, color and strokeWidth are used, and other lucide props
  // are dropped.
  return Glyph as unknown as LucideIcon
}
/**
 * A monitor on its stand. Strings appended to it must begin with an absolute M, so that they start
 * a new line instead of continuing the stand.
 */
const SCREEN = 'M4 4h16a2 2 0 0 1 2 2v9a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2zM8 21h8M12 17v4'

export const WorkspaceLeftIcon = glyph(`${SCREEN}M16 10.5H8M11 7.5l-3 3 3 3`)
export const WorkspaceRightIcon = glyph(`${SCREEN}M8 10.5h8M13 7.5l3 3-3 3`)
export const ShowDesktopIcon = glyph(`${SCREEN}M8 13.5h8`)
export const AllWindowsIcon = glyph(
  'M5 8h9a2 2 0 0 1 2 2v8a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-8a2 2 0 0 1 2-2zM3 12h13M8 8V6a2 2 0 0 1 2-2h9a2 2 0 0 1 2 2v8a2 2 0 0 1-2 2h-3',
)
export const OmarchyMenuIcon = glyph(
  'M5 3h14a2 2 0 0 1 2 2v14a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2zM8 8h8v8H8zM12 3v5M12 16v5',
)
export const PostureClosedIcon = glyph('M9 2h6a2 2 0 0 1 2 2v16a2 2 0 0 1-2 2H9a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2zM11 18h2')
export const PostureOpenIcon = glyph('M12 5v16l-8-3V3zM12 5l8-2v15l-8 3')
export const PostureFlatIcon = glyph('M5 4h14a2 2 0 0 1 2 2v12a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2zM12 4v16')
