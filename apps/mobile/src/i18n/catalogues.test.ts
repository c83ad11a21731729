/*
 * Checks the catalogues against each other and against the screens. The first test runs per
 * language: it flattens the nested texts to dotted keys, works out which keys that language needs,
 * and compares placeholders with the English text. The second reads the app's sources and looks up
 * each literal key they pass to `t` or `translate`.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { catalogues } from './catalogues'
import { modernLocaleOf, SUPPORTED_LOCALES } from './locales'
import type { Texts } from './translator'

/**
 * Nested groups become dotted paths: `{ tasks: { count_one: 'One task' } }` gives
 * `tasks.count_one`. A null entry is left out and so counts as missing.
 */
function flatten(texts: Texts, prefix = ''): Map<string, string> {
  const flat = new Map<string, string>()
  for (const [key, value] of Object.entries(texts)) {
    if (typeof value === 'string') flat.set(prefix + key, value)
    else if (value) for (const [path, text] of flatten(value, `${prefix}${key}.`)) flat.set(path, text)
  }
  return flat
}
const PLURAL = /_(zero|one|two|few|many|other)$/
const syntaxOf = (text: string) => new Set(text.match(/\{\{[^}]*\}\}|\$t\([^)]*\)/g))

/** The keys under which a language must have a text: one for each form in which it counts. */
function keysIn(locale: string, key: string): string[] {
  // An English `count_one` and `count_other` both lead here; for French, with one, many and other,
  // each gives `_one` and `_other`, and the set of wanted keys removes the doubles.
  if (!PLURAL.test(key)) return [key]
  const { pluralCategories } = new Intl.PluralRules(modernLocaleOf(locale)).resolvedOptions()
  // Whole millions read like any other number here.
  return pluralCategories.filter((form) => form !== 'many').map((form) => key.replace(PLURAL, `_${form}`))
}

test.each(SUPPORTED_LOCALES)('%s has every text, with its placeholders', (locale) => {
  const english = flatten(catalogues.en)
  const texts = flatten(catalogues[locale])
  const wanted = new Set([...english.keys()].flatMap((key) => keysIn(locale, key)))
  const missing = [...wanted].filter((key) => !texts.get(key)?.trim()).map((key) => `${key}: missing`)
  const faults = [...texts].flatMap(([key, text]) => {
    // Plural forms are measured against English `_other`, the one that carries the number. A key
    // without a plural ending passes through `replace` unchanged.
    const original = english.get(key.replace(PLURAL, '_other')) ?? english.get(key)
    if (original === undefined) return [`${key}: not in English`]
    const [own, theirs] = [syntaxOf(text), syntaxOf(original)]
    const unknown = [...own].filter((part) => !theirs.has(part)).map((part) => `${key}: ${part} is not in English`)
    // "One task" needs no number; every other form does.
    const lost = key.endsWith('_one') ? [] : [...theirs].filter((part) => !own.has(part))
    return [...unknown, ...lost.map((part) => `${key}: lacks ${part}`)]
  })
  expect([...missing, ...faults]).toEqual([])
})

test('no screen asks for a text that is not there', () => {
  const sources = fileURLToPath(new URL('..', import.meta.url))
  // Screens ask for `tasks.count`, not `tasks.count_other`, so a plural key is entered with and
  // without its ending.
  const english = new Set([...flatten(catalogues.en).keys()].flatMap((key) => [key, key.replace(PLURAL, '')]))
  const files = readdirSync(sources, { encoding: 'utf8', recursive: true }).filter(
    (file) => /\.tsx?$/.test(file) && !/\.(test|bench|generated)\./.test(file),
  )
  const asked = files.flatMap((file) => {
    const calls = readFileSync(`${sources}/${file}`, 'utf8').matchAll(
      /\b(?:t|translate)\(\s*'([a-zA-Z]+(?:\.[\w-]+)+)'/g,
    )
    return [...calls].map(([, key = '']) => ({ file, key }))
  })
  // Were the pattern to match nothing, the next check would pass on an empty list.
  expect(asked.length).toBeGreaterThan(0)
  expect(asked.filter(({ key }) => !english.has(key))).toEqual([])
})
