/*
 * Holds the app's theme in a React context and turns it into colours and style sheets. The
 * provider joins the stored preference with the device's scheme into one mode and hands it down
 * with its palette; a nested override can replace both for its own children. Styled components
 * read the nearest mode and take their sheets from a cache that the whole module shares.
 */
import { createContext, type ReactNode, useCallback, useContext, useEffect, useMemo, useRef, useState } from 'react'
import { Appearance, StyleSheet, useColorScheme } from 'react-native'
import { matchSurroundings } from '@/platform/screen/app-surroundings'
import { activePalettes, type Palette, type ThemeMode } from './palettes'
import { readThemePreference, resolveThemeMode, saveThemePreference, type ThemePreference } from './theme-preference'

export interface ThemeValue {
  mode: ThemeMode
  colors: Palette
  preference: ThemePreference
  /** The stored preference has been read; until then the device decides. */
  preferenceReady: boolean
  setPreference(preference: ThemePreference): Promise<void>
}

/**
 * Seen by components outside a provider: light, nothing to wait for, and a setter that does
 * nothing.
 */
const ThemeContext = createContext<ThemeValue>({
  mode: 'light',
  colors: activePalettes.light,
  preference: 'system',
  preferenceReady: true,
  setPreference: async () => undefined,
})

function overrideSystemScheme(preference: ThemePreference): void {
  // "unspecified" drops the override, so the device's own scheme is reported again.
  Appearance.setColorScheme?.(preference === 'system' ? 'unspecified' : preference)
}

export function ThemeProvider({ children }: { children: ReactNode }) {
  const systemScheme = useColorScheme()
  const [preference, showPreference] = useState<ThemePreference>('system')
  const [preferenceReady, setReady] = useState(false)
  // Set by the first call of setPreference, so a slow read can't overwrite a choice made
  // meanwhile. It is a ref because the mount effect's closure would keep seeing the state of the
  // first render.
  const chosen = useRef(false)

  useEffect(() => {
    let mounted = true
    readThemePreference().then((stored) => {
      if (!mounted) return
      if (!chosen.current && stored !== 'system') {
        overrideSystemScheme(stored)
        showPreference(stored)
      }
      setReady(true)
    })
    return () => {
      mounted = false
    }
  }, [])

  const setPreference = useCallback((next: ThemePreference) => {
    chosen.current = true
    overrideSystemScheme(next)
    showPreference(next)
    return saveThemePreference(next)
  }, [])

  const mode = resolveThemeMode(preference, systemScheme)
  useEffect(() => matchSurroundings(mode, activePalettes[mode].surface), [mode])
  const value = useMemo(
    () => ({ mode, colors: activePalettes[mode], preference, preferenceReady, setPreference }),
    [mode, preference, preferenceReady, setPreference],
  )
  return <ThemeContext.Provider value={value}>{children}</ThemeContext.Provider>
}

/** Draws its children in the given mode, whatever the rest of the app shows. */
export function ThemeOverrideProvider({ mode, children }: { mode?: ThemeMode | null; children: ReactNode }) {
  const outer = useContext(ThemeContext)
  // Preference and setter stay those of the outer provider, so a choice made inside still changes
  // the whole app.
  const value = useMemo(() => (mode ? { ...outer, mode, colors: activePalettes[mode] } : outer), [outer, mode])
  return <ThemeContext.Provider value={value}>{children}</ThemeContext.Provider>
}

export function useTheme(): ThemeValue {
  return useContext(ThemeContext)
}

type StyleFactory<Styles> = (colors: Palette) => Styles
/**
 * Keyed by the factory's identity, then by mode. A factory created during render would be a new
 * key each time and never hit.
 */
const sheets = new WeakMap<StyleFactory<unknown>, Partial<Record<ThemeMode, unknown>>>()

/** The factory's styles for the present mode, made once per mode. Pass a function of the module, not of the component. */
export function useThemedStyles<Styles extends Parameters<typeof StyleSheet.create>[0]>(
  factory: StyleFactory<Styles>,
): Styles {
  const { mode } = useTheme()
  const made = sheets.get(factory) ?? {}
  if (!made[mode]) {
    made[mode] = StyleSheet.create(factory(activePalettes[mode]))
    sheets.set(factory, made)
  }
  return made[mode] as Styles
}
