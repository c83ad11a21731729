/*
 * Checks that the text tables are complete in every supported language, and that lookups follow
 * the chosen language with a fallback for unknown error codes.
 */
import { afterEach, expect, test } from 'vitest'
import { SUPPORTED_LOCALES } from '@/i18n/locales'
import { getAuthLocale, setManualLocaleOverride } from './login-language'
import { authErrorMessages, authErrorText, type LoginTextKey, loginMessages, loginText } from './login-texts'

// The override is module state, so without this reset a language would leak into the next test.
afterEach(() => setManualLocaleOverride(null))

test('every language has every text, with the same placeholders and links', () => {
  // Sorted, because a translation may put its placeholders and tags in another order.
  const marks = (text = '') => text.match(/\{\w+\}|<\/?\w+>/g)?.sort() ?? []
  for (const locale of SUPPORTED_LOCALES) {
    for (const [key, text] of Object.entries(loginMessages.en)) {
      const own = loginMessages[locale][key as LoginTextKey]
      // Soft, so that one run lists every gap and not just the first.
      expect.soft(own, `${locale} ${key}`).toBeTruthy()
      expect.soft(marks(own), `${locale} ${key}`).toEqual(marks(text))
    }
    for (const [code, row] of Object.entries(authErrorMessages))
      expect.soft(row[locale], `${locale} ${code}`).toBeTruthy()
  }
})

test('texts follow the chosen language and carry the name of this edition', () => {
  setManualLocaleOverride('ja')
  expect(loginText('endpointGateTitle')).toContain('Quenmar’s Studio')
  expect(loginText('signInTitle')).toBe('サインイン')
  expect(authErrorText('SOMETHING_NEW')).toBe(loginMessages.ja.errorFallback)
  expect([authErrorText(null), getAuthLocale()]).toEqual([null, 'en'])
  setManualLocaleOverride('zh-Hant-x-lzh')
  expect(getAuthLocale()).toBe('zh-CN')
})
