import { DISPLAY_BRAND_NAME } from '@/theme/brand'
import { catalogues } from './catalogues'
import { detectSystemLocale } from './locales'
import { Translator } from './translator'

/** The one translation instance. Screens use `useTranslation`, which draws them again when the language changes. */
export const i18n = new Translator(catalogues, detectSystemLocale(), { appName: DISPLAY_BRAND_NAME })
