import type { Palette } from './palettes'

interface NavigationTheme {
  colors: { primary: string; background: string; card: string; text: string; border: string; notification: string }
}

/** The navigator's own theme in our colours. */
export function createNavigationTheme<Theme extends NavigationTheme>(base: Theme, colors: Palette): Theme {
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
