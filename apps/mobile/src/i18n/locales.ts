import { getPreferredLocales } from '@/platform/device/locale'

export const SUPPORTED_LOCALES = [
  'zh-CN',
  'zh-TW',
  'en',
  'ja',
  'ko',
  'es',
  'fr',
  'de',
  'pt-PT',
  'pt-BR',
  'zh-Hant-x-lzh',
  'zh-Hans-x-lzh',
] as const
export type Locale = (typeof SUPPORTED_LOCALES)[number]
export type LocalePreference = 'system' | Locale

export const DEFAULT_LOCALE: Locale = 'en'

/** The classical styles, each with the modern script that stands in for a text it lacks. */
export const CLASSICAL_LOCALE_BASE = { 'zh-Hant-x-lzh': 'zh-TW', 'zh-Hans-x-lzh': 'zh-CN' } as const

export function isSupportedLocale(value: unknown): value is Locale {
  return SUPPORTED_LOCALES.includes(value as Locale)
}

export function isLocalePreference(value: unknown): value is LocalePreference {
  return value === 'system' || isSupportedLocale(value)
}

export function isClassicalLocale(value: unknown): value is keyof typeof CLASSICAL_LOCALE_BASE {
  return typeof value === 'string' && Object.hasOwn(CLASSICAL_LOCALE_BASE, value)
}

export function modernLocaleOf(value: string): string {
  return isClassicalLocale(value) ? CLASSICAL_LOCALE_BASE[value] : value
}

/** Any tag of the system, or none, as one of our locales. */
export function resolveSystemLocale(tag?: string | null): Locale {
  const normal = (tag ?? '').trim().toLowerCase().replaceAll('_', '-')
  const exact = SUPPORTED_LOCALES.find((locale) => locale.toLowerCase() === normal)
  if (exact) return exact
  if (normal.startsWith('zh')) {
    // A script says more than a region: zh-Hans-HK is written in simplified characters.
    if (normal.includes('hans')) return 'zh-CN'
    return normal.includes('hant') || /(^|-)(tw|hk|mo)(-|$)/.test(normal) ? 'zh-TW' : 'zh-CN'
  }
  const [base = '', second = '', third = ''] = normal.split('-')
  if (base === 'pt') return (/^[a-z]{4}$/.test(second) ? third : second) === 'br' ? 'pt-BR' : 'pt-PT'
  return isSupportedLocale(base) ? base : DEFAULT_LOCALE
}

export function detectSystemLocale(): Locale {
  return resolveSystemLocale(getPreferredLocales()[0])
}
