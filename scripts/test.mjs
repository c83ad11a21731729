// npm test: everything that must hold, on a fresh checkout too.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import { findChromium } from './chromium.mjs'
import { summarizeScenarios } from './scenario-results.mjs'
import { Complaint, install, main, root, run } from './toolchain.mjs'
import { ALONE, buildAndroidScript, exportApp } from './web-app.mjs'

const failed = []
const counts = []

/** One line when it is through; what the tool said only when it failed. `counted` finds its own count in that. */
async function step(name, work, counted) {
  const since = performance.now()
  const { code, output: coloured } = await work()
  const output = stripVTControlCharacters(coloured).trim()
  const seconds = ((performance.now() - since) / 1000).toFixed(0)
  console.log(`${code === 0 ? 'passed' : 'FAILED'}  ${name}, ${seconds} s`)
  if (counted) {
    const lines = output.split('\n').filter((line) => counted.test(line))
    counts.push(`${name}: ${lines.map((line) => line.trim().replace(/\s+/g, ' ')).join(', ') || 'none ran'}`)
  }
  if (code !== 0) {
    failed.push(name)
    console.log(output)
  }
  return code === 0
}

await main(async () => {
  if (process.argv.length > 2) throw new Complaint('npm test takes no options; "npx vitest run <file>" runs a part.')
  await install()
  const chromium = findChromium()
  const temporary = mkdtempSync(join(tmpdir(), 'zephyn-test-'))
  process.on('exit', () => rmSync(temporary, { recursive: true, force: true }))
  const web = join(temporary, 'web')
  const alone = join(temporary, 'alone')
  const report = join(temporary, 'scenarios.json')
  const scenarios = () =>
    run(
      'playwright',
      ['test', '--config', join(root, 'apps/mobile/e2e/playwright.config.ts'), '--reporter=list,json'],
      {
        extraEnv: {
          CHROMIUM_PATH: chromium,
          ZEPHYN_WEB: web,
          ZEPHYN_WEB_ALONE: alone,
          ZEPHYN_RESULTS: join(temporary, 'results'),
          PLAYWRIGHT_JSON_OUTPUT_FILE: report,
        },
        limitMs: 40 * 60_000,
      },
    )

  console.log('Checking the code, running the logic tests, building for browser and Android, walking through the app …')
  const builds = async () =>
    (await step('browser build', () => exportApp('web', web))) &&
    (await step('browser build with a world of its own', () => exportApp('web', alone, ALONE)))
  const [, , , isBuilt] = await Promise.all([
    step('types', () => run('tsc', ['-p', '.'])),
    step('format, lint and imports', () => run('biome', ['ci', '--error-on-warnings', '.'])),
    step('layers and twins', () => run('node', [join(root, 'scripts/check-layers.mjs')])),
    builds(),
  ])
  // From here one after the other: what is timed would suffer from whatever runs beside it.
  await step('logic tests', () => run('vitest', ['run']), /^\s*(Test Files|Tests)\s/)
  await step('Android build', () => exportApp('android', join(temporary, 'android')))
  // Built here, since it would hold up the scenarios that run beside the one that needs it.
  await step('Android script', () =>
    buildAndroidScript().then(
      () => ({ code: 0, output: '' }),
      (error) => ({ code: 1, output: String(error) }),
    ),
  )
  if (isBuilt) await step('browser scenarios', scenarios, /^\s*\d+ (passed|failed|flaky|skipped|did not run)/)
  for (const line of counts) console.log(line)
  // Last, since whoever looks at a long log sees its end.
  for (const line of summarizeScenarios(report)) console.log(line)
  if (failed.length > 0) throw new Complaint(`Failed: ${failed.join(', ')}.`)
  console.log('All good.')
})
