/*
 * Tests lookup, filling, plural forms and the choice of a system locale on a small catalogue of
 * its own, so that changes to the real texts do not matter here. Most languages are left empty on
 * purpose, which makes the fallback chain visible.
 */
import { expect, test } from 'vitest'
import { modernLocaleOf, resolveSystemLocale, SUPPORTED_LOCALES } from './locales'
import { type Catalogues, pluralForm, Translator } from './translator'

const catalogues = {
  ...(Object.fromEntries(SUPPORTED_LOCALES.map((locale) => [locale, {}])) as Catalogues),
  en: {
    apps: { name: 'App', title: '{{title}} · $t(apps.name)', from: 'Sent by $t(apps.name) “{{name}}”' },
    tasks: { count_one: 'One task', count_other: '{{count}} tasks', welcome: 'Welcome to {{appName}}' },
    session: { tail: { replyFailed: 'The reply failed.' } },
  },
  'zh-TW': { apps: { name: '應用' }, tasks: { count: '{{count}} 個任務' } },
} satisfies Catalogues

function translator(language: (typeof SUPPORTED_LOCALES)[number]) {
  return new Translator(catalogues, language, { appName: 'Studio' })
}

test('texts from outside are never read as catalogue syntax', () => {
  const { t } = translator('en')
  // The title is put in during a single `replace`, whose output is not scanned again; the
  // catalogue's own `$t(apps.name)` beside it is still resolved to App.
  expect(t('apps.title', { title: '$t(apps.title) {{title}}' })).toBe('$t(apps.title) {{title}} · App')
  expect(t('unknown', { defaultValue: 'Hi {{name}}', name: '$t(apps.name)' })).toBe('Hi $t(apps.name)')
})

// The classical count of 1 finds no plural entry in zh-TW and takes its plain `count` before
// English is asked. `constructor` shows that inherited properties are not taken for texts.
test.each([
  ['en', 'tasks.count', { count: 1 }, 'One task'],
  ['de', 'tasks.count', { count: 3 }, '3 tasks'],
  ['zh-Hant-x-lzh', 'tasks.count', { count: 1 }, '1 個任務'],
  ['zh-Hant-x-lzh', 'apps.title', { title: 'A' }, 'A · 應用'],
  ['zh-CN', 'apps.name', {}, 'App'],
  ['en', 'tasks.welcome', {}, 'Welcome to Studio'],
  ['en', 'tasks.welcome', { appName: 'Other' }, 'Welcome to Other'],
  ['ja', 'session.remoteError.NEW_CODE', { defaultValue: 'x' }, 'The reply failed.'],
  ['en', 'tasks.constructor', {}, 'tasks.constructor'],
] as const)('%s %s %j', (language, key, options, expected) => {
  expect(translator(language).t(key, options)).toBe(expected)
})

test.each(SUPPORTED_LOCALES)('%s counts as its speakers do', (locale) => {
  // Classical tags are counted by their modern script. French calls 1,000,000 'many', which the
  // expectation below folds into 'other'.
  const rules = new Intl.PluralRules(modernLocaleOf(locale))
  for (const count of [0, 0.5, 1, 1.5, 2, 5, 11, 21, 1_000_000, -1])
    expect(pluralForm(locale, count), `${count}`).toBe(rules.select(count) === 'one' ? 'one' : 'other')
})

// `pt-Latn-BR` needs the script skipped to reach the region, and `yue-Hant-HK` ends in English
// because it does not start with zh.
test.each([
  ['EN_us', 'en'],
  ['zh', 'zh-CN'],
  ['zh-HK', 'zh-TW'],
  ['zh-Hans-HK', 'zh-CN'],
  ['ZH-hant-X-lzh', 'zh-Hant-x-lzh'],
  ['pt-AO', 'pt-PT'],
  ['pt-Latn-BR', 'pt-BR'],
  ['es-419', 'es'],
  ['yue-Hant-HK', 'en'],
  [undefined, 'en'],
])('the system locale %s is %s', (tag, expected) => {
  expect(resolveSystemLocale(tag)).toBe(expected)
})
