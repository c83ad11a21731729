/*
 * Keeps the chosen language and classical reply style in state and hands them down through
 * LocaleContext. On mount the stored choices are read, and a language, stored or newly picked,
 * goes through apply, which loads its texts before anything switches. Until the first texts are
 * there, a plain background stands in for the children. Refs carry what the asynchronous steps
 * must know at the moment they finish.
 */
import { type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import type { ClassicalReplyStyle } from 'tamber-shared/composer'
import { setManualLocaleOverride } from '@/auth/login-language'
import { clearSessionListCollator } from '@/home/data/tasks/session-list-collator'
import { hasAllCatalogues, readCatalogue } from '@/i18n/catalogues'
import { i18n } from '@/i18n/i18n'
import { readLanguagePreference, saveLanguagePreference } from '@/i18n/language-preference'
import { LocaleContext } from '@/i18n/locale-context'
import { detectSystemLocale, type Locale, type LocalePreference } from '@/i18n/locales'
import { clearPresentationDateFormatters } from '@/i18n/presentation-localizer'
import { appState } from '@/platform/device/app-state'
import { tellLanguage } from '@/platform/screen/app-surroundings'
import {
  currentClassicalStyle,
  readClassicalStyle,
  saveClassicalStyle,
} from '@/sessions/composer/queue/classical-reply-style'
import { useTheme } from '@/theme/theme-provider'

/** Holds the user's language and applies it wherever texts come from. */
export function LocaleProvider({ children }: { children: ReactNode }) {
  const [locale, showLocale] = useState<LocalePreference>('system')
  const [effectiveLocale, showEffectiveLocale] = useState<Locale>(detectSystemLocale)
  const [classicalStyle, showClassicalStyle] = useState(currentClassicalStyle)
  // A choice made before the stored one has been read wins over it.
  const languageChosen = useRef(false)
  const styleChosen = useRef(false)
  // The preference asked for last, which apply compares after its wait.
  const wanted = useRef<LocalePreference>('system')
  // Where the texts must be read first, nothing is shown in another language meanwhile.
  const [isReady, setReady] = useState(hasAllCatalogues)

  // Loads the catalogue first, then switches state, i18n and the login override together. If the
  // user picks one language and then another while the first is still loading, the first finds
  // that wanted has moved on and stops. With 'system', locale keeps that word while
  // effectiveLocale holds the detected language.
  const apply = useCallback(async (preference: LocalePreference) => {
    const language = preference === 'system' ? detectSystemLocale() : preference
    wanted.current = preference
    // A failed read is swallowed, so the switch still goes ahead and the start does not hang on
    // it.
    await readCatalogue(language).catch(() => undefined)
    if (wanted.current !== preference) return
    showLocale(preference)
    i18n.changeLanguage(language)
    setManualLocaleOverride(preference === 'system' ? null : preference)
    showEffectiveLocale(language)
  }, [])

  useEffect(() => {
    let mounted = true
    // Device settings can change while the app is in the background, so the cached formatters and
    // the collator are dropped on each return.
    const unsubscribe = appState.subscribe(() => {
      if (appState.get() !== 'active') return
      clearPresentationDateFormatters()
      clearSessionListCollator()
    })
    readClassicalStyle().then((style) => {
      if (mounted && !styleChosen.current) showClassicalStyle(style)
    })
    // Ready is set only after apply has finished, so the children first appear in the stored
    // language.
    readLanguagePreference().then(async (preference) => {
      if (mounted && !languageChosen.current) await apply(preference)
      setReady(true)
    })
    return () => {
      mounted = false
      unsubscribe()
    }
  }, [apply])

  useEffect(() => tellLanguage(effectiveLocale), [effectiveLocale])

  const setLocale = useCallback(
    (preference: LocalePreference) => {
      // Set before anything asynchronous, so a stored preference that arrives later is ignored.
      languageChosen.current = true
      void saveLanguagePreference(preference)
      void apply(preference)
    },
    [apply],
  )
  const setClassicalStyle = useCallback((style: ClassicalReplyStyle) => {
    styleChosen.current = true
    showClassicalStyle(style)
    void saveClassicalStyle(style)
  }, [])

  // The stable object spares the context's readers a render when only this provider renders again.
  const value = useMemo(
    () => ({ locale, effectiveLocale, setLocale, classicalStyle, setClassicalStyle }),
    [locale, effectiveLocale, setLocale, classicalStyle, setClassicalStyle],
  )
  const ground = { flex: 1, backgroundColor: useTheme().colors.brandSplashBackground }
  return <LocaleContext.Provider value={value}>{isReady ? children : <View style={ground} />}</LocaleContext.Provider>
}
