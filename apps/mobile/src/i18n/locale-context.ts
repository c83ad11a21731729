/*
 * Carries the language choice and the classical reply style, with their setters, from a provider
 * to the components below it.
 */
import { createContext, useContext } from 'react'
import type { ClassicalReplyStyle } from 'tamber-shared/composer'
import type { Locale, LocalePreference } from './locales'

export interface LocaleContextValue {
  /** What the user chose. */
  locale: LocalePreference
  /** The language in use. */
  effectiveLocale: Locale
  setLocale(preference: LocalePreference): void
  classicalStyle: ClassicalReplyStyle
  setClassicalStyle(style: ClassicalReplyStyle): void
}

/**
 * Null marks the absence of a provider, so that `useLocale` can throw instead of handing out
 * setters that do nothing.
 */
export const LocaleContext = createContext<LocaleContextValue | null>(null)

export function useLocale(): LocaleContextValue {
  const value = useContext(LocaleContext)
  if (!value) throw new Error('useLocale must be used within a LocaleProvider')
  return value
}
