// npm test: everything that must hold, on a fresh checkout too.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import { findChromium } from './chromium.mjs'
import { Complaint, install, main, root, run } from './toolchain.mjs'
import { exportApp } from './web-app.mjs'

const seconds = (since) => `${((Date.now() - since) / 1000).toFixed(0)} s`
const lastLines = (output, pattern) =>
  output
    .split('\n')
    .filter((line) => pattern.test(line))
    .map((line) => line.trim())
    .join(', ')

const failures = []
async function step(name, work, summary) {
  const since = Date.now()
  const { code, output: coloured } = await work()
  const output = stripVTControlCharacters(coloured).trim()
  if (code !== 0) failures.push(name)
  const counts = summary ? ` · ${lastLines(output, summary) || 'no counts'}` : ''
  console.log(`${code === 0 ? 'passed' : 'FAILED'}  ${name} (${seconds(since)})${counts}`)
  if (code !== 0) console.log(output)
  return code === 0
}

await main(async () => {
  if (process.argv.length > 2) throw new Complaint('npm test takes no options.')
  install()
  const chromium = findChromium()
  const temporary = mkdtempSync(join(tmpdir(), 'zephyn-test-'))
  process.on('exit', () => rmSync(temporary, { recursive: true, force: true }))
  const web = join(temporary, 'web')

  console.log('Checking types, style and logic, and building the app for the browser …')
  const built = await Promise.all([
    step('types', () => run('tsc', ['-p', '.'])),
    step('format, lint and imports', () => run('biome', ['ci', '.'])),
    step('logic', () => run('vitest', ['run']), /^\s*(Test Files|Tests)\s/),
    step('browser build', () => exportApp('web', web)),
  ])
  console.log('Building the app for Android, and walking through it in the browser …')
  const scenarios = () =>
    run('playwright', ['test', '--config', join(root, 'apps/mobile/e2e/playwright.config.ts')], {
      extraEnv: { CHROMIUM_PATH: chromium, ZEPHYN_WEB: web, ZEPHYN_RESULTS: join(temporary, 'results') },
    })
  await Promise.all([
    step('Android build', () => exportApp('android', join(temporary, 'android'))),
    built[3] && step('browser scenarios', scenarios, /^\s*\d+ (passed|failed|flaky|skipped)/),
  ])
  if (failures.length > 0) throw new Complaint(`Failed: ${failures.join(', ')}.`)
  console.log('All good.')
})
