/*
 * Writes the footer of a shared picture as one SVG string, coloured by the palette: a ring with a
 * short stroke, the name as live text and the studio's lettering as a path.
 */
import { BRAND_LETTERING } from '@/auth/login/quenmar-brand'
import { STUDIO_LETTERING } from '@/auth/login/studio-lettering'
import { textFont } from '@/platform/screen/fonts'
import type { Palette } from '@/theme/palettes'
import { quenmarLockup } from '@/theme/tokens'
import { escapeHtmlAttribute } from '../../rich-text/pages/escape-html'
import { SHARE_FOOTER_HEIGHT } from '../layout/picture-layout'

/** The mark and the name, as they stand below every shared picture. */
export function brandMarkup({ textPrimary, login }: Palette): string {
  const { width, markHeight } = BRAND_LETTERING
  // The path is scaled by a thousandth of its font size, so a size of 20 gives 0.02.
  const { nameFontSize, studioFontSize } = quenmarLockup
  // Only the height is set; the viewBox keeps the proportions.
  return `<svg height="${SHARE_FOOTER_HEIGHT}" viewBox="0 0 ${width} ${markHeight}" fill="${textPrimary}">
<circle cx="21" cy="21" r="12.5" fill="none" stroke="${textPrimary}" stroke-width="4"/>
<path d="M25 25.5 L35 35.5" stroke="${login.brandAccent}" stroke-width="4" stroke-linecap="round"/>
<text x="54" y="26" font-size="${nameFontSize}" font-family="${escapeHtmlAttribute(textFont)}" font-weight="500" letter-spacing="3">QUENMAR’S</text>
<path transform="translate(216 26) scale(${studioFontSize / 1000})" d="${STUDIO_LETTERING}"/></svg>`
}
