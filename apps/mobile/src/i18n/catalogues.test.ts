import { expect, test } from 'vitest'
import { catalogues } from './catalogues'
import { SUPPORTED_LOCALES } from './locales'
import type { Texts } from './translator'

function flatten(texts: Texts, prefix = ''): Map<string, string> {
  const flat = new Map<string, string>()
  for (const [key, value] of Object.entries(texts)) {
    if (typeof value === 'string') flat.set(prefix + key, value)
    else if (value) for (const [path, text] of flatten(value, `${prefix}${key}.`)) flat.set(path, text)
  }
  return flat
}
const withoutPlural = (key: string) => key.replace(/_(zero|one|two|few|many|other)$/, '')
const syntaxOf = (text: string) => [...new Set(text.match(/\{\{[^}]*\}\}|\$t\([^)]*\)/g))].sort().join(' ')

test.each(SUPPORTED_LOCALES.filter((locale) => locale !== 'en'))(
  '%s has every text, with its placeholders',
  (locale) => {
    const english = flatten(catalogues.en)
    const texts = flatten(catalogues[locale])
    const keys = new Set([...texts.keys()].map(withoutPlural))
    const faults = [...english].flatMap(([key, text]) => {
      const own = texts.get(key) ?? texts.get(`${withoutPlural(key)}_other`)
      if (!keys.has(withoutPlural(key)) || own === undefined) return [`${key}: missing`]
      // "One task" needs no number; every other form does.
      if (key.endsWith('_one')) return []
      return syntaxOf(own) === syntaxOf(text) ? [] : [`${key}: ${syntaxOf(own)} instead of ${syntaxOf(text)}`]
    })
    const englishKeys = new Set([...english.keys()].map(withoutPlural))
    const unknown = [...keys].filter((key) => !englishKeys.has(key)).map((key) => `${key}: not in English`)
    expect([...faults, ...unknown]).toEqual([])
  },
)
