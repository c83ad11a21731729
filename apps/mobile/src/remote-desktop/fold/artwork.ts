/*
 * Gathers the images for the drawn computers in one object and picks the deck drawing for a skin.
 * The paths are literal because Metro resolves each require when it bundles. The type check on the
 * displays demands an image for every skin except macbook, so a new skin does not compile until it
 * has one. Decks have no such check and fall back instead.
 */
import type { ImageSourcePropType } from 'react-native'
import type { DeviceSkin } from './skins'

/** Drawn by scripts/draw-fold-skins.mjs. */
export const retroMacArtwork = {
  displays: {
    classic: require('../../../assets/retro-mac/display.webp'),
    compact: require('../../../assets/retro-mac/display-compact.webp'),
    edge: require('../../../assets/retro-mac/display-edge.webp'),
    macii: require('../../../assets/retro-mac/macii-display.webp'),
    powerbook: require('../../../assets/retro-mac/powerbook-display.webp'),
    thinkpad: require('../../../assets/retro-mac/thinkpad-display.webp'),
  } satisfies Record<Exclude<DeviceSkin, 'macbook'>, ImageSourcePropType>,
  keycap: require('../../../assets/retro-mac/keycap.webp') as ImageSourcePropType,
  darkKeycap: require('../../../assets/retro-mac/keycap-dark.webp') as ImageSourcePropType,
  trackpoint: require('../../../assets/retro-mac/trackpoint.webp') as ImageSourcePropType,
  decks: {
    classic: {
      deck: require('../../../assets/retro-mac/classic-deck.webp') as ImageSourcePropType,
      control: require('../../../assets/retro-mac/classic-control.webp') as ImageSourcePropType,
    },
    macii: {
      deck: require('../../../assets/retro-mac/macii-deck.webp') as ImageSourcePropType,
      control: require('../../../assets/retro-mac/macii-control.webp') as ImageSourcePropType,
    },
    powerbook: {
      deck: require('../../../assets/retro-mac/powerbook-deck.webp') as ImageSourcePropType,
      control: require('../../../assets/retro-mac/powerbook-control.webp') as ImageSourcePropType,
    },
    thinkpad: {
      deck: require('../../../assets/retro-mac/thinkpad-deck.webp') as ImageSourcePropType,
      control: require('../../../assets/retro-mac/thinkpad-control.webp') as ImageSourcePropType,
    },
  },
}
/**
 * Follows the keys of the decks, so another deck drawing widens this type by itself.
 */
export type DeckArtwork = keyof typeof retroMacArtwork.decks
/**
 * Skins without a deck of their own get the classic one: compact and edge have only a display
 * here, so both yield classic, while thinkpad yields itself.
 */
export const deckArtworkOf = (skin: DeviceSkin): DeckArtwork =>
  skin in retroMacArtwork.decks ? (skin as DeckArtwork) : 'classic'
