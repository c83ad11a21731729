import type { Locale } from '@/i18n/locales'
import { getLoginLanguage } from './login-language'
import { type StartupTextKey, startupMessages, withBrand } from './startup-texts'
import de from './texts/de.json'
import en from './texts/en.json'
import es from './texts/es.json'
import fr from './texts/fr.json'
import ja from './texts/ja.json'
import ko from './texts/ko.json'
import ptBr from './texts/pt-BR.json'
import ptPt from './texts/pt-PT.json'
import zhCn from './texts/zh-CN.json'
import zhHansClassical from './texts/zh-Hans-x-lzh.json'
import zhHantClassical from './texts/zh-Hant-x-lzh.json'
import zhTw from './texts/zh-TW.json'

/** The texts of signing in, which don't wait for the app's own catalogue. */
const tables: Record<Locale, typeof en> = {
  'zh-CN': zhCn,
  'zh-TW': zhTw,
  en,
  ja,
  ko,
  es,
  fr,
  de,
  'pt-PT': ptPt,
  'pt-BR': ptBr,
  'zh-Hant-x-lzh': zhHantClassical,
  'zh-Hans-x-lzh': zhHansClassical,
}

export type LoginTextKey = keyof typeof en.login | StartupTextKey
export type LoginMessages = Record<LoginTextKey, string>

export const loginMessages = Object.fromEntries(
  Object.entries(tables).map(([locale, { login }]) => [locale, { ...startupMessages[locale as Locale], ...login }]),
) as Record<Locale, LoginMessages>

/** By error code, then by language. */
export const authErrorMessages: Readonly<Record<string, Partial<Record<Locale, string>>>> = Object.fromEntries(
  Object.keys(en.errors).map((code) => [
    code,
    Object.fromEntries(
      Object.entries(tables).map(([locale, { errors }]) => [locale, errors[code as keyof typeof errors]]),
    ),
  ]),
)

/** A text in the sign-in language. Placeholders such as "{date}" are filled in by the caller. */
export function loginText(key: LoginTextKey): string {
  return withBrand(loginMessages[getLoginLanguage()][key])
}

/** What to tell the user of a failure; a code without a text of its own gets the general one. */
export function authErrorText(code: string | null): string | null {
  if (!code) return null
  const language = getLoginLanguage()
  const row = Object.hasOwn(authErrorMessages, code) ? authErrorMessages[code] : undefined
  return withBrand(row?.[language] ?? loginMessages[language].errorFallback)
}
