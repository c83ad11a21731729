// Programs of hidden pages: the app hands them to a page as text, since its own bundle has no source that a page could run.
import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { rolldown } from 'rolldown'

const root = fileURLToPath(new URL('..', import.meta.url))
const src = join(root, 'apps/mobile/src')

const pages = () =>
  readdirSync(src, { recursive: true })
    .filter((file) => file.endsWith('.page.ts'))
    .map((file) => join(src, file))

/** `direct-link.page.ts` becomes `DIRECT_LINK_PAGE` in `direct-link.page.generated.ts`. */
async function build(page) {
  const bundle = await rolldown({
    input: page,
    platform: 'browser',
    resolve: { alias: { '@': src } },
    logLevel: 'warn',
  })
  const { output } = await bundle.generate({ format: 'iife', minify: true })
  await bundle.close()
  const name = `${basename(page, '.page.ts').replaceAll('-', '_').toUpperCase()}_PAGE`
  // A script ends at the first "</script", wherever it stands.
  const program = JSON.stringify(output[0].code.trim().replaceAll('</', '<\\/'))
  const text = `// biome-ignore-all lint: made by scripts/build-pages.mjs from ${basename(page)}\nexport const ${name} = ${program}\n`
  const formatter = join(root, 'node_modules/.bin/biome')
  return execFileSync(formatter, ['format', '--stdin-file-path', targetOf(page)], { input: text, encoding: 'utf8' })
}
const targetOf = (page) => page.replace(/\.ts$/, '.generated.ts')

/** The pages whose program is not the one of their present source. */
export async function stalePages() {
  const stale = []
  for (const page of pages()) if (readFileSync(targetOf(page), 'utf8') !== (await build(page))) stale.push(page)
  return stale
}

if (process.argv[1] === fileURLToPath(import.meta.url))
  for (const page of pages()) writeFileSync(targetOf(page), await build(page))
