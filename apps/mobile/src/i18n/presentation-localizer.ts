import { i18n } from './i18n'
import type { TranslateOptions } from './translator'

/** What builders of display records need to put texts, dates and times into words. */
export interface Localizer {
  translate(key: string, fallbackText: string, values?: Record<string, unknown>): string
  formatDate(date: Date): string
  formatTime(date: Date): string
}

const MAX_CACHED_TEXTS = 2_000
const texts = new Map<string, string>()
let listening = false

/** The translation, looked up once per language, key and values: lists ask for the same few texts on every draw. */
export function memoizedTranslation(key: string, options?: TranslateOptions): string {
  if (!listening) {
    listening = true
    i18n.onLanguageChanged(() => texts.clear())
  }
  const cacheKey = `${i18n.language}\0${key}\0${options ? JSON.stringify(options) : ''}`
  const cached = texts.get(cacheKey)
  if (cached !== undefined) return cached
  const text = i18n.t(key, options)
  if (texts.size >= MAX_CACHED_TEXTS) texts.clear()
  texts.set(cacheKey, text)
  return text
}

export function mobilePresentationTranslate(
  key: string,
  fallbackText: string,
  values?: Record<string, unknown>,
): string {
  return memoizedTranslation(key, { defaultValue: fallbackText, ...values })
}

let formatterLanguage: string | null = null
let dateFormatter: Intl.DateTimeFormat | null = null
let timeFormatter: Intl.DateTimeFormat | null = null

/** The device's time zone or clock form may have changed while the app was away. */
export function clearPresentationDateFormatters(): void {
  formatterLanguage = null
  dateFormatter = null
  timeFormatter = null
}

function formatIn(language: string): void {
  if (language === formatterLanguage) return
  clearPresentationDateFormatters()
  formatterLanguage = language
}

/** Empty for what is no date, where a formatter would throw. */
export function formatPresentationDate(date: Date, language: string): string {
  if (Number.isNaN(date.getTime())) return ''
  formatIn(language)
  dateFormatter ??= new Intl.DateTimeFormat(language)
  return dateFormatter.format(date)
}

export function formatPresentationTime(date: Date, language: string): string {
  if (Number.isNaN(date.getTime())) return ''
  formatIn(language)
  timeFormatter ??= new Intl.DateTimeFormat(language, { hour: '2-digit', minute: '2-digit' })
  return timeFormatter.format(date)
}

export const mobilePresentationLocalizer: Localizer = {
  translate: mobilePresentationTranslate,
  formatDate: (date) => formatPresentationDate(date, i18n.language),
  formatTime: (date) => formatPresentationTime(date, i18n.language),
}
