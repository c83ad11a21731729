/*
 * Lays the palette's colours over a navigator's theme; other fields of the base theme stay, and
 * the base object itself isn't changed.
 */
import type { Palette } from './palettes'

/** The navigator's own theme in our colours. */
export function createNavigationTheme<Theme extends { colors: object }>(base: Theme, colors: Palette): Theme {
  return {
    ...base,
    colors: {
      ...base.colors,
      primary: colors.inputCaret,
      background: colors.surface,
      card: colors.surface,
      text: colors.textPrimary,
      border: colors.border,
      notification: colors.statusError,
    },
  }
}
