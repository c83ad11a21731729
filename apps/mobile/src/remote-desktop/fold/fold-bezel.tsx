/*
 * Draws what surrounds the computer's screen on the upper part of the fold: plain surfaces for
 * macbook, a stretched drawing for the other skins. Both let touches through to what lies beneath.
 */
import { StyleSheet, View, type ViewStyle } from 'react-native'
import { activePalettes } from '@/theme/palettes'
import type { WindowRect } from '@/ui/window/window-geometry'
import { retroMacArtwork } from './artwork'
import { DISPLAY_OPENINGS } from './fold-layout'
import type { DeviceSkin } from './skins'
import { SlicedArtwork } from './sliced-artwork'

/**
 * Only the region's size is used here, as the viewport is already measured from the region's
 * corner.
 */
interface BezelProps {
  region: WindowRect
  skin: DeviceSkin
  /** The screen in it, relative to the region. */
  viewport: WindowRect
}

/** The case around the computer's screen. */
export function FoldDesktopBezel({ region, skin, viewport }: BezelProps) {
  const { light, dark } = activePalettes
  if (skin === 'macbook') {
    const { x: left, y, width, height } = viewport
    // Sits directly under the screen and is as wide: with y 40 and height 300 it starts at 340.
    const strip: ViewStyle = {
      ...{ position: 'absolute' as const, left, top: y + height, width, height: 20, backgroundColor: dark.surface },
      boxShadow: '0 9px 12px rgba(0, 0, 0, 0.38)',
    }
    return (
      <View
        pointerEvents="none"
        aria-hidden
        style={[StyleSheet.absoluteFill, { backgroundColor: light.surfaceChip }]}
        testID="remoteDesktop.macbookBezel"
      >
        <View style={strip} />
      </View>
    )
  }
  // With macbook handled above, the skin is narrowed to those that have a display image and an
  // opening.
  return (
    <View pointerEvents="none" aria-hidden style={StyleSheet.absoluteFill} testID="remoteDesktop.retroBezel">
      <SlicedArtwork
        source={retroMacArtwork.displays[skin]}
        opening={DISPLAY_OPENINGS[skin]}
        target={viewport}
        width={region.width}
        height={region.height}
      />
    </View>
  )
}
