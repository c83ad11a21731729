/*
 * Lays out the lower half of the fold as a keyboard with a pointing area and a switch for the
 * skin. The macbook skin is built from plain views, the others from artwork placed by measured
 * coordinates. Both variants share the same key surface and send pointer input through the same
 * wiring as the keys.
 */
import { useState } from 'react'
import { Image, StyleSheet, View } from 'react-native'
import { activePalettes } from '@/theme/palettes'
import { ThemeOverrideProvider } from '@/theme/theme-provider'
import { radius, spacing } from '@/theme/tokens'
import { type KeyWiring, RemoteKeySurface } from '../keyboard/key-surface'
import { deckArtworkOf, retroMacArtwork } from './artwork'
import { FoldDesktopKeycap, Trackpoint } from './fold-keycap'
import { CONTROL_ASPECT, DECK_RAIL, deckWell, retroDeckLayout, type SafeInsets, WELL_PADDING } from './fold-layout'
import { FoldDesktopSkinSwitch } from './skin-switch'
import { type DeviceSkin, type FoldSkin, foldDesktopSkinColors } from './skins'
import { SlicedArtwork } from './sliced-artwork'
import { FoldTouchpad } from './touchpad'

/**
 * The insets are the screen edges to keep clear. Keys and touchpad both take send and enabled from
 * the one wiring, so they are switched on and off together.
 */
interface DeckProps {
  keys: KeyWiring
  skin: DeviceSkin
  onChange: (skin: FoldSkin) => void
  safeInsets: SafeInsets
}

/**
 * Height of the flat deck's pointing area, before the bottom inset is added.
 */
const PALM_REST = 110

/** The lower half of a drawn computer: its keys, and a palm rest to point with. */
export function FoldDesktopDeck(props: DeckProps) {
  // The theme mode follows the skin, so the controls inside match the case and not the app's own
  // theme.
  return (
    <ThemeOverrideProvider mode={foldDesktopSkinColors(props.skin)}>
      {props.skin === 'macbook' ? <FlatDeck {...props} /> : <DrawnDeck {...props} skin={props.skin} />}
    </ThemeOverrideProvider>
  )
}

/**
 * Keyed by skin, so another skin mounts a new key surface and nothing held in the old one carries
 * over. Only thinkpad gets the trackpoint over its keys.
 */
const DeckKeys = ({ keys, skin }: Pick<DeckProps, 'keys' | 'skin'>) => (
  <RemoteKeySurface
    key={skin}
    {...keys}
    mode="classic"
    renderKeycap={(rect) => <FoldDesktopKeycap skin={skin} rect={rect} />}
    renderOverlay={skin === 'thinkpad' ? (rects) => <Trackpoint rects={rects} /> : undefined}
    testID="remoteDesktop.retroKeys"
  />
)

/**
 * Everything here is placed absolutely from the measured size, which is zero until the first
 * layout.
 */
function DrawnDeck({ keys, skin, onChange, safeInsets }: DeckProps) {
  const [size, setSize] = useState({ width: 0, height: 0 })
  const { well, control } = retroDeckLayout(size, skin, safeInsets, 0)
  const drawn = deckArtworkOf(skin)
  const { deck, control: pad } = retroMacArtwork.decks[drawn]
  // Leaves 8 free in the control band and caps the height: a band of 50 gives 42, but 24 on
  // thinkpad. The lower limit keeps it from going negative before there is a measurement.
  const height = Math.max(0, Math.min(control.height - 8, skin === 'thinkpad' ? 24 : 56))
  // The width follows from the height, so the control keeps the proportions of its drawing.
  const width = height * (CONTROL_ASPECT[drawn] ?? CONTROL_ASPECT.classic)
  const { left, right, top } = safeInsets
  // The padding comes off both sides, hence twice from the width and the height.
  const inWell = {
    ...{ left: well.x + WELL_PADDING, top: well.y + WELL_PADDING },
    ...{ width: well.width - 2 * WELL_PADDING, height: well.height - 2 * WELL_PADDING },
  }
  // Centred across the whole deck, and vertically within its band: a control 42 high in a band of
  // 50 starts 4 below the band's top.
  const middle = {
    ...{ left: (size.width - width) / 2, top: control.y + (control.height - height) / 2 },
    ...{ width, height },
  }
  // Later children lie on top, so the artwork comes first and the touchpad covers the drawn
  // control. It spans the whole band between the side insets, not just that drawing. The keys wait
  // for a measured width, as there is no well to fill before that.
  return (
    <View
      onLayout={({ nativeEvent: { layout } }) => setSize({ width: layout.width, height: layout.height })}
      style={[styles.deck, { backgroundColor: activePalettes[foldDesktopSkinColors(skin)].surface }]}
      testID="remoteDesktop.retroDeck"
    >
      <SlicedArtwork source={deck} opening={deckWell(skin)} target={well} {...size} />
      <Image aria-hidden source={pad} resizeMode="stretch" style={[styles.placed, middle]} />
      <View
        style={[styles.placed, { left, right, top: control.y, height: control.height }]}
        testID="remoteDesktop.palmrest"
      >
        <FoldTouchpad bare send={keys.send} enabled={keys.enabled} />
      </View>
      {size.width > 0 ? (
        <View style={[styles.placed, inWell]}>
          <DeckKeys keys={keys} skin={skin} />
        </View>
      ) : null}
      <View style={[styles.placed, { left, right, top, height: DECK_RAIL }]}>
        <FoldDesktopSkinSwitch skin={skin} onChange={onChange} />
      </View>
    </View>
  )
}

/**
 * Needs no measuring: the switch and the palm rest take their height, and flex gives the remainder
 * to the keys.
 */
function FlatDeck({ keys, skin, onChange, safeInsets }: DeckProps) {
  const { light } = activePalettes
  const { left, right, top, bottom } = safeInsets
  // The bottom inset is added here and to the surrounding view alike, so the pad keeps its height
  // on any phone and only moves clear of the edge.
  const pad = {
    ...{ left: '23%', right: '23%', top: 6, bottom: bottom + spacing.sm },
    ...{ borderWidth: StyleSheet.hairlineWidth, borderColor: light.borderStrong, borderRadius: radius.control },
    backgroundColor: light.surfaceListExpanded,
  } as const
  // Top and side insets become padding of the deck. The bottom one is left to the palm rest, whose
  // surface reaches down to the edge.
  return (
    <View
      style={[
        styles.deck,
        { backgroundColor: light.surfaceChip, paddingTop: top, paddingLeft: left, paddingRight: right },
      ]}
      testID="remoteDesktop.retroDeck"
    >
      <FoldDesktopSkinSwitch skin={skin} onChange={onChange} />
      <View style={[styles.well, { backgroundColor: light.textSecondary }]}>
        <ThemeOverrideProvider mode="dark">
          <DeckKeys keys={keys} skin={skin} />
        </ThemeOverrideProvider>
      </View>
      <View style={{ height: PALM_REST + bottom }}>
        <View style={[styles.placed, pad]} testID="remoteDesktop.palmrest">
          <FoldTouchpad bare send={keys.send} enabled={keys.enabled} />
        </View>
      </View>
    </View>
  )
}

/**
 * The deck clips whatever overhangs, such as artwork stretched beyond its edges. The well belongs
 * to the flat deck alone, since the drawn one gets its well from the layout.
 */
const styles = StyleSheet.create({
  deck: { flex: 1, overflow: 'hidden' },
  placed: { position: 'absolute' },
  well: { flex: 1, marginHorizontal: '4%', marginBottom: 6, padding: 3, borderRadius: radius.control },
})
