/**
 * Holds the numbers that styles are built from: spacing, type, icons, corners and motion. The text
 * helper pairs a font size with its line height, so both can be spread into a style at once. These
 * pairs repeat numbers that also stand in typeScale and lineHeight, so a change has to be made in
 * both places: body is 16 over 24 in each.
 */
const text = (fontSize: number, lineHeight: number) => ({ fontSize, lineHeight })

export const spacing = { xs: 4, sm: 8, md: 12, lg: 16, xl: 24, xxl: 32 }
export const typeScale = {
  micro: 11,
  caption: 12,
  footnote: 13,
  bodySmall: 15,
  body: 16,
  bodyLarge: 17,
  subtitle: 16,
  headline: 24,
  title: 20,
  largeTitle: 32,
}
export const lineHeight = {
  micro: 16,
  caption: 20,
  footnote: 20,
  bodySmall: 24,
  body: 24,
  bodyLarge: 28,
  subtitle: 24,
  headline: 32,
  title: 28,
  largeTitle: 40,
  bodyRelaxed: 26,
  listTitle: 24,
}
export const textStyles = {
  caption: text(12, 20),
  footnote: text(13, 20),
  bodySmall: text(15, 24),
  body: text(16, 24),
  bodyRelaxed: text(16, 26),
  bodyLarge: text(17, 28),
  subtitle: text(16, 24),
  title: text(20, 28),
  headline: text(24, 32),
  largeTitle: text(32, 40),
}
/**
 * The literal types matter: React Native's fontWeight doesn't accept a plain string.
 */
export const fontWeight = { regular: '400', medium: '500', semibold: '600', bold: '700' } as const
export const monoFont = 'JetBrains Mono'
export const iconSize = {
  xs: 12,
  sm: 14,
  md: 18,
  lg: 20,
  xl: 24,
  xxl: 26,
  action: 22,
  glyph: 16,
  hero: 48,
  swipeAction: 22,
}
export const iconStroke = { thin: 1.5, regular: 1.75, medium: 2, bold: 2.5 }
/**
 * With pill, the radius exceeds half the height of any usual control, which rounds its ends fully.
 */
export const radius = { micro: 4, control: 12, container: 20, pill: 999 }
export const motionDuration = { instant: 80, fast: 160, base: 220, enter: 280, exit: 200, spinnerCycle: 1000 }
export const motionEasing = {
  in: [0.4, 0, 1, 1],
  out: [0.2, 0.8, 0.2, 1],
  move: [0.4, 0, 0.2, 1],
} as const
export const listDisclosureMotion = { duration: 220 }
/** The edge of a header control's touch target. */
export const navigationChrome = { target: 44 }
export const quenmarLockup = { nameFontSize: 21, studioFontSize: 28, taglineFontSize: 10 }
