import { createContext, createElement, useContext, useMemo } from 'react'
import { isLocaleRTL } from 'react-native-web/dist/modules/useLocale/isLocaleRTL'

/*
 * Stands for the module `useLocale` of react-native-web. There each text gives the texts inside it a new context
 * whenever it is drawn, so that with every word an answer gains all of its links, code and paragraphs are drawn again.
 */

const LocaleContext = createContext({ direction: 'ltr', locale: 'en-US' })

export const getLocaleDirection = (locale) => (isLocaleRTL(locale) ? 'rtl' : 'ltr')
export const useLocaleContext = () => useContext(LocaleContext)

export function LocaleProvider({ children, direction: given, locale }) {
  const direction = locale ? getLocaleDirection(locale) : given
  const value = useMemo(() => ({ direction, locale }), [direction, locale])
  return direction ? createElement(LocaleContext.Provider, { value }, children) : children
}
