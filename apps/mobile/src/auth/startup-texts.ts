import type { Locale } from '@/i18n/locales'
import { BRAND_NAME, DISPLAY_BRAND_NAME } from '@/theme/brand'
import { getLoginLanguage } from './login-language'
import texts from './startup-texts.json'

export type StartupTextKey = keyof typeof texts.en

/** The few texts that may be needed before anything else has been read, in every language. */
export const startupMessages: Record<Locale, Record<StartupTextKey, string>> = texts

const BRAND_WORD = new RegExp(`\\b${BRAND_NAME}\\b`, 'g')
export const withBrand = (text: string) => text.replace(BRAND_WORD, () => DISPLAY_BRAND_NAME)

/** A text in the sign-in language. Placeholders such as "{reason}" are filled in by the caller. */
export const startupText = (key: StartupTextKey) => withBrand(startupMessages[getLoginLanguage()][key])
