import type { Palette } from '@/theme/palettes'
import type { ThemeValue } from '@/theme/theme-provider'
import type { BridgeStart, BridgeTheme } from './page/bridge-start'
import { PLUGIN_BRIDGE_PAGE } from './page/plugin-bridge.page.generated'

/** What the names by which plugins know colours mean here. */
const COLORS = {
  background: 'surface',
  surface: 'surfaceElevated',
  text: 'textPrimary',
  'text-secondary': 'textSecondary',
  border: 'border',
  accent: 'cta',
  danger: 'destructive',
} as const satisfies Record<string, keyof Palette>

export const bridgeTheme = ({ mode, colors }: Pick<ThemeValue, 'mode' | 'colors'>): BridgeTheme => ({
  scheme: mode,
  colors: Object.fromEntries(Object.entries(COLORS).map(([name, color]) => [name, colors[color]])),
})

/** The program that gives a plugin's page its one way out. */
export const bridgePrelude = (start: BridgeStart): string =>
  `{const START=${JSON.stringify(start).replace(/</g, '\\u003c')};${PLUGIN_BRIDGE_PAGE}}`
