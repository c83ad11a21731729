import { lineHeight, spacing, typeScale } from '@/theme/tokens'

/** Of the composer's text, in the page and wherever else it is drawn. */
export const COMPOSER_TEXT_FONT_SIZE = typeScale.bodySmall
export const COMPOSER_TEXT_LINE_HEIGHT = lineHeight.body
export const COMPOSER_TEXT_HORIZONTAL_PADDING = spacing.xs
export const COMPOSER_TEXT_VERTICAL_PADDING = 3
const COMPOSER_TEXT_OPTICAL_OFFSET_Y = 3
export const COMPOSER_SINGLE_LINE_HEIGHT = COMPOSER_TEXT_LINE_HEIGHT + 2 * COMPOSER_TEXT_VERTICAL_PADDING

/** Above and below the text; some systems draw it higher than its box says. */
export function composerTextPaddingForPlatform(platform: string, { optical = true } = {}) {
  const offset = optical && platform === 'ios' ? COMPOSER_TEXT_OPTICAL_OFFSET_Y : 0
  return { top: COMPOSER_TEXT_VERTICAL_PADDING + offset, bottom: COMPOSER_TEXT_VERTICAL_PADDING - offset }
}
