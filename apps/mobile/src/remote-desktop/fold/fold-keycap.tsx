/*
 * Draws the decoration of single keys: a cap cut from artwork or built from plain views, and a
 * stick placed by the key rectangles. Nothing here handles touches, since both kinds of cap let
 * them through. The caller supplies sizes and positions, so the drawing follows whatever the key
 * layout computed.
 */
import { Image, StyleSheet, View } from 'react-native'
import { activePalettes } from '@/theme/palettes'
import { radius } from '@/theme/tokens'
import type { KeyRect } from '../keyboard/key-rows'
import { retroMacArtwork } from './artwork'
import { type DeviceSkin, foldDesktopKeyDepth, foldDesktopSkinColors } from './skins'

/**
 * A key wider than this many times its height is drawn in three pieces, so that its ends are not
 * stretched along with its middle.
 */
const WIDE = 1.3
const TILT = [{ perspective: 220 }, { rotateX: '12deg' }]

/** The face of a key, as seen from the front of the case. */
export function FoldDesktopKeycap({ skin, rect: { width, height } }: { skin: DeviceSkin; rect: KeyRect }) {
  if (skin === 'macbook') return <FlatKeycap />
  const source = foldDesktopSkinColors(skin) === 'dark' ? retroMacArtwork.darkKeycap : retroMacArtwork.keycap
  // Shows the part of the picture that begins at `from` and is `share` wide, by laying the whole
  // picture behind a clipping box and shifting it left.
  const piece = (left: number, wide: number, from: number, share: number) => (
    <View key={from} style={{ position: 'absolute', left, top: 0, width: wide, height, overflow: 'hidden' }}>
      <Image
        source={source}
        resizeMode="stretch"
        style={{ position: 'absolute', top: 0, height, width: wide / share, left: (-from * wide) / share }}
      />
    </View>
  )
  // For a key of 90 by 40 the ends are 10 wide and the middle 70. Each end shows a quarter of a
  // picture drawn 40 by 40, so only the middle is stretched.
  const end = height / 4
  return (
    <View pointerEvents="none" style={[StyleSheet.absoluteFill, { transform: TILT }]}>
      {width > WIDE * height
        ? [piece(0, end, 0, 0.25), piece(end, width - 2 * end, 0.25, 0.5), piece(width - end, end, 0.75, 0.25)]
        : piece(0, width, 0, 1)}
    </View>
  )
}

/**
 * Takes the dark palette whatever the theme. The face ends 3 above the bottom and the front 1
 * above it, which leaves a strip of 2 before the tilt.
 */
function FlatKeycap() {
  const { dark } = activePalettes
  const front = { backgroundColor: dark.border, borderBottomColor: dark.surface, borderBottomWidth: 1 }
  const face = {
    backgroundColor: dark.surfaceElevated,
    borderColor: dark.border,
    borderWidth: StyleSheet.hairlineWidth,
  }
  return (
    <View pointerEvents="none" style={StyleSheet.absoluteFill}>
      <View style={[StyleSheet.absoluteFill, { top: 3, bottom: 1, borderRadius: radius.micro }, front]} />
      <View
        style={[
          StyleSheet.absoluteFill,
          { bottom: foldDesktopKeyDepth('macbook'), borderRadius: radius.micro, transform: TILT },
          face,
        ]}
      />
    </View>
  )
}

const STICK = 18

/** The stick between the keys of some notebooks. */
export function Trackpoint({ rects }: { rects: KeyRect[] }) {
  // The stick is centred on the right edge of this key and begins 7 above its lower edge; a layout
  // without the key gets no stick.
  const key = rects.find(({ id }) => id === 'KeyG')
  if (!key) return null
  const place = { left: key.x + key.width - STICK / 2, top: key.y + key.height - 7 }
  return (
    <Image
      aria-hidden
      source={retroMacArtwork.trackpoint}
      style={{ position: 'absolute', width: STICK, height: STICK, ...place }}
    />
  )
}
