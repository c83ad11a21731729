// Published libraries that run inside the app's own pages: a page has no network, so the app carries them as text.
// draw.io publishes its viewer in no small package: node scripts/embed-libraries.mjs --drawio viewer-static.min.js
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'
import { rolldown } from 'rolldown'

const root = fileURLToPath(new URL('..', import.meta.url))
const src = join(root, 'apps/mobile/src')
const RICH_TEXT = join(src, 'sessions/rich-text/libraries')
const VIEWERS = join(src, 'files/viewers/libraries')
const packageFolder = (name) => join(root, 'node_modules', name)
const read = (...path) => readFileSync(join(...path), 'utf8')

/** One font format is enough: every browser that the app runs in reads it. */
const withFonts = (styles, folder) =>
  styles.replace(/src:url\(([^)]+\.woff2)\)[^;}]*/g, (_, font) => {
    const data = readFileSync(join(folder, font)).toString('base64')
    return `src:url(data:font/woff2;base64,${data}) format("woff2")`
  })

function write(folder, name, licence, constants) {
  const lines = Object.entries(constants).map(
    ([suffix, value]) => `export const ${name.toUpperCase()}_${suffix} = ${JSON.stringify(value)}\n`,
  )
  const text = `// Made by scripts/embed-libraries.mjs.\n/*\n${licence.trim()}\n*/\n${lines.join('')}`
  writeFileSync(join(folder, `${name}.generated.ts`), text)
}

function embed(name, scriptFile, styleFile) {
  const folder = packageFolder(name)
  const dist = join(folder, 'dist')
  write(RICH_TEXT, name, read(folder, 'LICENSE'), {
    VERSION: JSON.parse(read(folder, 'package.json')).version,
    SCRIPT: read(dist, scriptFile),
    ...(styleFile && { STYLES: withFonts(read(dist, styleFile), dist) }),
  })
}

/** A module as a script that any page can run. */
async function asScript(input, name) {
  const bundle = await rolldown({ input, platform: 'browser', logLevel: 'silent' })
  const { output } = await bundle.generate({ format: 'iife', name, minify: true })
  await bundle.close()
  return output[0].code
}

const inFolder = (folder, pattern, prefix) =>
  Object.fromEntries(
    readdirSync(folder)
      .filter((file) => pattern.test(file))
      .map((file) => [`${prefix}/${file}`, readFileSync(join(folder, file)).toString('base64')]),
  )

async function embedPdf() {
  const folder = packageFolder('pdfjs-dist')
  const legacy = join(folder, 'legacy/build')
  write(VIEWERS, 'pdfjs', read(folder, 'LICENSE'), {
    SCRIPT: await asScript(join(legacy, 'pdf.min.mjs'), 'pdfjsLib'),
    WORKER: read(legacy, 'pdf.worker.min.mjs'),
  })
  // Characters of Asian scripts, the fonts that every reader must have, and what scanned pages are packed with.
  const files = {
    ...inFolder(join(folder, 'cmaps'), /\.bcmap$/, 'cmaps'),
    ...inFolder(join(folder, 'standard_fonts'), /\.(pfb|ttf)$/, 'fonts'),
    ...inFolder(join(folder, 'wasm'), /^(jbig2|openjpeg|qcms_bg)\.wasm$/, 'wasm'),
  }
  const text = `// Made by scripts/embed-libraries.mjs from pdfjs-dist, whose licence stands in pdfjs.generated.ts.\nexport const PDFJS_FILES: Record<string, string> = ${JSON.stringify(files)}\n`
  writeFileSync(join(VIEWERS, 'pdfjs-files.generated.ts'), text)
}

function embedModelViewer() {
  const folder = packageFolder('@google/model-viewer')
  const decoders = join(packageFolder('three'), 'examples/jsm/libs')
  write(VIEWERS, 'model_viewer', read(folder, 'LICENSE'), {
    SCRIPT: read(folder, 'dist/model-viewer-umd.min.js'),
    DRACO_SCRIPT: read(decoders, 'draco/gltf/draco_wasm_wrapper.js'),
    DRACO_BINARY: readFileSync(join(decoders, 'draco/gltf/draco_decoder.wasm')).toString('base64'),
    // The page names it, as a script of the net would.
    MESHOPT_SCRIPT: read(decoders, 'meshopt_decoder.module.js').replace(/export\s*\{[^}]*\};?\s*$/, ''),
  })
}

const { drawio } = parseArgs({ options: { drawio: { type: 'string' } } }).values
if (drawio) {
  const licence =
    'draw.io viewer 14.6.12, Copyright JGraph Ltd, Apache License 2.0: http://www.apache.org/licenses/LICENSE-2.0'
  write(VIEWERS, 'drawio', licence, { SCRIPT: readFileSync(drawio, 'utf8') })
} else {
  embed('katex', 'katex.min.js', 'katex.min.css')
  embed('mermaid', 'mermaid.min.js')
  await embedPdf()
  embedModelViewer()
}
