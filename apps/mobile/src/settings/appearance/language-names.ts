import type { Locale } from '@/i18n/locales'

/** Each in itself, so that people find their own whatever the app speaks. */
export const LANGUAGE_NAMES: Record<Locale, string> = {
  'zh-CN': '简体中文',
  'zh-TW': '繁體中文',
  en: 'English',
  ja: '日本語',
  ko: '한국어',
  es: 'Español',
  fr: 'Français',
  de: 'Deutsch',
  'pt-PT': 'Português (Portugal)',
  'pt-BR': 'Português (Brasil)',
  'zh-Hant-x-lzh': '文言（繁體）',
  'zh-Hans-x-lzh': '文言（简体）',
}
