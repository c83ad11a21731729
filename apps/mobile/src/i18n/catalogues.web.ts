import type { Locale } from './locales'
import { en } from './locales/en'
import type { Catalogues, Texts } from './translator'

const readers: Record<Exclude<Locale, 'en'>, () => Promise<Texts>> = {
  'zh-CN': async () => (await import('./locales/zh-CN')).zhCN,
  'zh-TW': async () => (await import('./locales/zh-TW')).zhTW,
  ja: async () => (await import('./locales/ja')).ja,
  ko: async () => (await import('./locales/ko')).ko,
  es: async () => (await import('./locales/es')).es,
  fr: async () => (await import('./locales/fr')).fr,
  de: async () => (await import('./locales/de')).de,
  'pt-PT': async () => (await import('./locales/pt-PT')).ptPT,
  'pt-BR': async () => (await import('./locales/pt-BR')).ptBR,
  'zh-Hant-x-lzh': async () => (await import('./locales/zh-Hant-x-lzh')).zhHantXLzh,
  'zh-Hans-x-lzh': async () => (await import('./locales/zh-Hans-x-lzh')).zhHansXLzh,
}

/** English stands in for what has not been read. */
export const catalogues: Catalogues = {
  en,
  ...(Object.fromEntries(Object.keys(readers).map((locale) => [locale, {}])) as Omit<Catalogues, 'en'>),
}
export const hasAllCatalogues: boolean = false

/** A browser reads a language when it is wanted: all twelve are a quarter of the app. */
export async function readCatalogue(locale: Locale): Promise<void> {
  if (locale === 'en' || Object.keys(catalogues[locale]).length > 0) return
  catalogues[locale] = await readers[locale]()
}
