// Published libraries that run inside the app's own pages: a page has no network, so the app carries them as text.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))
const target = join(root, 'apps/mobile/src/sessions/rich-text/libraries')

/** One font format is enough: every browser that the app runs in reads it. */
const withFonts = (styles, folder) =>
  styles.replace(/src:url\(([^)]+\.woff2)\)[^;}]*/g, (_, font) => {
    const data = readFileSync(join(folder, font)).toString('base64')
    return `src:url(data:font/woff2;base64,${data}) format("woff2")`
  })

function embed(name, scriptFile, styleFile) {
  const folder = join(root, 'node_modules', name)
  const { version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
  const licence = readFileSync(join(folder, 'LICENSE'), 'utf8').trim()
  const dist = join(folder, 'dist')
  const constant = (suffix, text) => `export const ${name.toUpperCase()}_${suffix} = ${JSON.stringify(text)}\n`
  const text =
    `// Made by scripts/embed-libraries.mjs.\n/*\n${licence}\n*/\n` +
    constant('VERSION', version) +
    constant('SCRIPT', readFileSync(join(dist, scriptFile), 'utf8')) +
    (styleFile ? constant('STYLES', withFonts(readFileSync(join(dist, styleFile), 'utf8'), dist)) : '')
  writeFileSync(join(target, `${name}.generated.ts`), text)
}

embed('katex', 'katex.min.js', 'katex.min.css')
embed('mermaid', 'mermaid.min.js')
