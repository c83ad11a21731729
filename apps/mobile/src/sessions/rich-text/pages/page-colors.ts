import type { Palette } from '@/theme/palettes'

const COLOR = /^(?:#[0-9a-f]{3,8}|(?:rgb|hsl)a?\([0-9,.%\s/]*\))$/i

/** A colour that can stand in a page's styles, or the default: anything else could end the rule. */
export function pageColor(color: string | undefined, fallback: string): string {
  const trimmed = color?.trim() ?? ''
  return COLOR.test(trimmed) ? trimmed : fallback
}

/** By the kinds of tokens that code consists of. */
export const pageSyntaxColors = (colors: Palette) => ({
  comment: colors.syntaxComment,
  function: colors.syntaxFunction,
  keyword: colors.syntaxKeyword,
  number: colors.syntaxNumber,
  property: colors.syntaxProperty,
  string: colors.syntaxString,
})

/** What the app builds itself runs its own scripts and loads nothing. */
export const CLOSED_PAGE_POLICY = `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; font-src data:; img-src data: blob:">`
