/*
 * Holds the texts of all languages in memory from the start, through static imports.
 * `readCatalogue` therefore has nothing to do and resolves at once; it keeps the same exports as
 * catalogues.web.ts, which loads languages on demand. A new locale needs its entry here, or the
 * record no longer fits its type.
 */
import type { Locale } from './locales'
import { de } from './locales/de'
import { en } from './locales/en'
import { es } from './locales/es'
import { fr } from './locales/fr'
import { ja } from './locales/ja'
import { ko } from './locales/ko'
import { ptBR } from './locales/pt-BR'
import { ptPT } from './locales/pt-PT'
import { zhCN } from './locales/zh-CN'
import { zhHansXLzh } from './locales/zh-Hans-x-lzh'
import { zhHantXLzh } from './locales/zh-Hant-x-lzh'
import { zhTW } from './locales/zh-TW'
import type { Catalogues } from './translator'

export const catalogues: Catalogues = {
  'zh-CN': zhCN,
  'zh-TW': zhTW,
  en: en,
  ja: ja,
  ko: ko,
  es: es,
  fr: fr,
  de: de,
  'pt-PT': ptPT,
  'pt-BR': ptBR,
  'zh-Hant-x-lzh': zhHantXLzh,
  'zh-Hans-x-lzh': zhHansXLzh,
}
export const hasAllCatalogues: boolean = true

/** To be awaited before the language is shown. */
export async function readCatalogue(_locale: Locale): Promise<void> {}
