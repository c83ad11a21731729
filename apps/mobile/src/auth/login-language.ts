import { type Locale, resolveSystemLocale } from '@/i18n/locales'
import { getPreferredLocales } from '@/platform/device/locale'

let manualOverride: Locale | null = null

/** The language that the user chose in the settings; null follows the system. Never stored here. */
export function setManualLocaleOverride(locale: Locale | null): void {
  manualOverride = locale
}

export function getManualLocaleOverride(): Locale | null {
  return manualOverride
}

/** The language of all texts that are shown outside the app's own catalogue. Asked anew each time: both sources change. */
export function getLoginLanguage(): Locale {
  return manualOverride ?? resolveLoginLocale(getPreferredLocales()[0])
}

export function resolveLoginLocale(languageTag?: string | null): Locale {
  return resolveSystemLocale(languageTag)
}

/** The auth service writes its messages in two languages only. */
export function getAuthLocale(): 'zh-CN' | 'en' {
  return getLoginLanguage().startsWith('zh') ? 'zh-CN' : 'en'
}
