import { lineHeight, spacing, typeScale } from '@/theme/tokens'

/** Of the composer's text, in the page and wherever else it is drawn. */
export const COMPOSER_TEXT_FONT_SIZE = typeScale.bodySmall
export const COMPOSER_TEXT_LINE_HEIGHT = lineHeight.body
export const COMPOSER_TEXT_HORIZONTAL_PADDING = spacing.xs
export const COMPOSER_TEXT_VERTICAL_PADDING = 3
export const COMPOSER_SINGLE_LINE_HEIGHT = COMPOSER_TEXT_LINE_HEIGHT + 2 * COMPOSER_TEXT_VERTICAL_PADDING
