import { useMemo, useSyncExternalStore } from 'react'
import { i18n } from './i18n'
import type { Translate } from './translator'

const subscribe = (listener: () => void) => i18n.onLanguageChanged(listener)
const currentLanguage = () => i18n.language

/** `t` is a new function after each change of language, so that memoised texts are made again. */
export function useTranslation(): { t: Translate; language: string } {
  const language = useSyncExternalStore(subscribe, currentLanguage, currentLanguage)
  return useMemo(() => ({ t: (key, options) => i18n.t(key, options), language }), [language])
}
