// Merges texts into the catalogues of all locales: node scripts/add-texts.mjs texts.json
// texts.json: { "section.path.key": { "en": "…", "zh-CN": "…", … } }
import { existsSync, mkdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

/**
 * Each new text must come in all of these, or nothing is added.
 */
const LOCALES = [
  'zh-CN',
  'zh-TW',
  'en',
  'ja',
  'ko',
  'es',
  'fr',
  'de',
  'pt-PT',
  'pt-BR',
  'zh-Hant-x-lzh',
  'zh-Hans-x-lzh',
]
const folder = join(dirname(fileURLToPath(import.meta.url)), '../apps/mobile/src/i18n/locales')

const file = process.argv[2]
if (!file) {
  console.error('Name the file with the new texts: node scripts/add-texts.mjs texts.json')
  process.exit(2)
}
const texts = JSON.parse(readFileSync(file, 'utf8'))
/**
 * Checked for all texts before anything is written, so an incomplete file leaves the catalogues as
 * they were.
 */
const missing = Object.entries(texts).flatMap(([key, byLocale]) =>
  LOCALES.filter((locale) => typeof byLocale[locale] !== 'string').map((locale) => `${key} (${locale})`),
)
if (missing.length > 0) {
  console.error(`Not added, these lack a text: ${missing.join(', ')}`)
  process.exit(1)
}

/**
 * Sorts at every depth, so the order in a file depends on its keys alone and not on when they were
 * added.
 */
const sorted = (tree) =>
  typeof tree === 'string'
    ? tree
    : Object.fromEntries(
        Object.keys(tree)
          .sort()
          .map((key) => [key, sorted(tree[key])]),
      )

// Two runs at once would lose each other's texts.
const lock = join(folder, '.lock')
// The lock is made without parents and would fail for want of this folder.
mkdirSync(folder, { recursive: true })
const waitUntil = Date.now() + 30_000
for (;;) {
  try {
    // Making a folder fails if it exists, so checking and taking the lock are a single step.
    mkdirSync(lock)
    break
  } catch {
    if (Date.now() > waitUntil) {
      console.error(`Another run holds ${lock}; remove it if none is at work.`)
      process.exit(1)
    }
    // Sleeps 50 ms without a busy loop: the value stays 0 and nobody wakes it.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 50)
  }
}
try {
  for (const locale of LOCALES) {
    const sections = new Map()
    for (const [key, byLocale] of Object.entries(texts)) {
      const [section, ...path] = key.split('.')
      const target = join(folder, locale, `${section}.json`)
      // Each file is read once for a locale and collects all its texts before it is written.
      if (!sections.has(target))
        sections.set(target, existsSync(target) ? JSON.parse(readFileSync(target, 'utf8')) : {})
      let node = sections.get(target)
      // The key "chat.title.short" goes to chat.json, as "short" within "title"; levels that are
      // missing are created.
      for (const part of path.slice(0, -1)) node = node[part] ??= {}
      node[path.at(-1)] = byLocale[locale]
    }
    mkdirSync(join(folder, locale), { recursive: true })
    for (const [target, tree] of sections) writeFileSync(target, `${JSON.stringify(sorted(tree), null, 2)}\n`)
  }
} finally {
  // Runs after a failed write too, so the next run need not wait.
  rmdirSync(lock)
}
console.log(`${Object.keys(texts).length} texts in ${LOCALES.length} locales`)
