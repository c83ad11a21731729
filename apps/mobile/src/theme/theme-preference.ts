/*
 * Keeps the theme choice in the key-value store and turns it, together with the device's scheme,
 * into light or dark.
 */
import { keyValueStore } from '@/platform/storage/key-value-store'
import type { ThemeMode } from './palettes'

/** In the order in which they are offered. */
export const THEME_PREFERENCES = ['system', 'light', 'dark'] as const satisfies readonly ('system' | ThemeMode)[]
export type ThemePreference = (typeof THEME_PREFERENCES)[number]

const KEY = 'zephyn.mobile.theme-preference.v1'

export async function readThemePreference(): Promise<ThemePreference> {
  // A failed read counts as no choice, so callers get "system" instead of a rejection.
  const stored = await keyValueStore.getItem(KEY).catch(() => null)
  return stored === 'light' || stored === 'dark' ? stored : 'system'
}

export function saveThemePreference(preference: ThemePreference): Promise<void> {
  return preference === 'system' ? keyValueStore.removeItem(KEY) : keyValueStore.setItem(KEY, preference)
}

export function resolveThemeMode(preference: ThemePreference, systemScheme: string | null | undefined): ThemeMode {
  if (preference !== 'system') return preference
  // Null, undefined and any scheme other than "dark" give light.
  return systemScheme === 'dark' ? 'dark' : 'light'
}
