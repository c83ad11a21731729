import type { ThemeMode } from '@/theme/palettes'

/** How the lower half of a half-folded phone looks. */
export const FOLD_DESKTOP_SKINS = [
  ...(['classic', 'compact', 'edge', 'macii', 'powerbook', 'thinkpad', 'macbook'] as const),
  ...(['modern', 'keyboard'] as const),
] as const
export type FoldSkin = (typeof FOLD_DESKTOP_SKINS)[number]
/** Those that look like the case of a computer, above and below the fold. */
export type DeviceSkin = Exclude<FoldSkin, 'modern' | 'keyboard'>
export const DEFAULT_FOLD_DESKTOP_SKIN: FoldSkin = 'keyboard'

export const isDeviceSkin = (skin: FoldSkin): skin is DeviceSkin => skin !== 'modern' && skin !== 'keyboard'

/** A case keeps its colours, whatever the app shows. */
export const foldDesktopSkinColors = (skin: FoldSkin): ThemeMode =>
  skin === 'powerbook' || skin === 'thinkpad' ? 'dark' : 'light'

export const foldDesktopKeyDepth = (skin: FoldSkin): number => (skin === 'macbook' ? 3 : 7)

/** The skin so many places further on; behind the last one comes the first. */
export function neighbourSkin(skin: FoldSkin, by: number): FoldSkin {
  const { length } = FOLD_DESKTOP_SKINS
  return FOLD_DESKTOP_SKINS[(FOLD_DESKTOP_SKINS.indexOf(skin) + by + length) % length] ?? skin
}
