/*
 * Writes plugins of chosen sizes into a temporary folder and reports three ratios: opening many
 * scripts against one, memory held against page size, and the first row of a long list against a
 * short one. The plugins must be written before openList starts a world on their folder. A page
 * says by its own text when its scripts have run, and timeToOpen waits for that text. Timings keep
 * the shortest of several runs, so that a single hiccup does not decide the figure.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { Browser, Page } from '@playwright/test'
import { afterAll, beforeAll, it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { reportFigure } from '../testing/figures'
import { memoryOf } from './browser-memory'
import { openPlugins, pluginFrame } from './plugins-screen'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

/* Plugins and their pages, on a phone four times slower than this machine. */

const RUNS = 3
const MIB = 1_048_576
const FILES = 200
const FILE_BYTES = 24_000

/**
 * Made once for all tests and removed after them. Each test writes into a subfolder of its own, so
 * that its world lists no plugins of another test.
 */
let root: string
beforeAll(async () => {
  process.env.ZEPHYN_WEB ||= await buildWebApp()
  root = await mkdtemp(join(tmpdir(), 'zephyn-plugins-'))
}, 600_000)
afterAll(() => rm(root, { recursive: true, force: true }))

/** A plugin whose page runs `scripts` in their order, and then says so. */
async function writePlugin(folder: string, name: string, scripts: readonly string[]) {
  const manifest = { schemaVersion: 3, minZephynVersion: '0.1.0', id: name, version: '1.0.0', name }
  // Scripts without async or defer run in document order, so each part has raised the counter
  // before the closing script reads it.
  const tags = scripts.map((_, at) => `<script src="part${at}.js"></script>`).join('')
  // With 200 scripts this writes "All 200 parts", which timeToOpen looks for; with none it would
  // be "All 0 parts".
  const end = `<p id="end"></p><script>document.getElementById('end').textContent = 'All ' + parts + ' parts'; zephyn.ready()</script>`
  const files = {
    'manifest.json': JSON.stringify(manifest),
    'program.ts': 'export default () => ({})',
    'pages/panel/index.html': `<!doctype html><script>var parts = 0</script>${tags}${end}`,
    ...Object.fromEntries(scripts.map((script, at) => [`pages/panel/part${at}.js`, script])),
  }
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, name, path)), { recursive: true })
    await writeFile(join(folder, name, path), text)
  }
}
/** A script of this many bytes that does next to nothing. */
const script = (bytes: number) => `parts++;/*${'x'.repeat(bytes - 12)}*/`

async function openList(folder: string) {
  const world = await startWorld({ SANDBOX_PLUGINS: folder })
  // The others are stopped before the phone signs in. With two computers up a plugin's row could
  // stand there twice, and a Playwright click refuses a locator with two matches.
  const [, ...others] = await world.control.computers()
  for (const { deviceId } of others) await world.control.stopComputer(deviceId)
  const { browser, page, slowDown } = await openPhone(world)
  await signInByEmail(page, world)
  return {
    ...{ browser, page, slowDown },
    /** How many milliseconds its page takes to stand there with all its scripts run. */
    async timeToOpen(name: string) {
      // The pause lets the screen settle and stays outside the measured stretch, which runs from
      // the tap to the page's closing text.
      await page.waitForTimeout(500)
      const start = performance.now()
      await page.getByTestId(`plugins.row.${name}`).click()
      await pluginFrame(page)
        .getByText(/^All \d+ parts$/)
        .waitFor({ timeout: 120_000 })
      return performance.now() - start
    },
    async end() {
      await browser.close()
      await world.end()
    },
  }
}

it('opens a page of 200 files like one file with as many bytes', async () => {
  const folder = join(root, 'pages')
  const best = { many: Number.POSITIVE_INFINITY, one: Number.POSITIVE_INFINITY }
  for (let run = 0; run < RUNS; run++) {
    // Each run has names of its own, so no page is opened a second time and none is timed on a
    // repeat visit.
    await writePlugin(folder, `many${run}`, Array(FILES).fill(script(FILE_BYTES)))
    // One script of 200 × 24,000 = 4,800,000 bytes. `script` takes the 12 characters around its
    // filler off the length, so both kinds carry exactly the same number of bytes.
    await writePlugin(folder, `one${run}`, [script(FILES * FILE_BYTES)])
  }
  const { page, slowDown, timeToOpen, end } = await openList(folder)
  await openPlugins(page)
  await slowDown()
  for (let run = 0; run < RUNS; run++) {
    // Both kinds take turns within a run, so that a slow spell of the machine does not fall on one
    // of them alone.
    for (const kind of ['one', 'many'] as const) {
      best[kind] = Math.min(best[kind], await timeToOpen(`${kind}${run}`))
      await page.getByTestId('plugins.back').filter({ visible: true }).click()
    }
  }
  await end()
  console.log(`a page of one file ${best.one.toFixed(0)} ms, of ${FILES} files ${best.many.toFixed(0)} ms`)
  const value = best.many / best.one
  reportFigure({
    name: 'plugins: a page of 200 files, against one file of as many bytes',
    value,
    unit: '×',
    goal: '≤ 2',
  })
})

/** Without what nobody holds any more, in none of the frames. */
async function heldMemory(browser: Browser, page: Page): Promise<number> {
  for (const frame of page.frames()) {
    // A frame gets a session of its own only if it runs in a process apart from its parent's. For
    // the others the call fails, the null skips them, and the parent's session covers them.
    const devTools = await page
      .context()
      .newCDPSession(frame)
      .catch(() => null)
    await devTools?.send('HeapProfiler.collectGarbage')
    await devTools?.detach()
  }
  await page.waitForTimeout(2_000)
  return memoryOf(browser)
}

it.runIf(process.platform === 'linux')('holds a page of 32 MiB with little more than its size', async () => {
  const folder = join(root, 'large')
  await writePlugin(folder, 'small', [script(1_000)])
  // 32 scripts of 1 MiB each, which is where the divisor 32 below comes from.
  await writePlugin(folder, 'large', Array(32).fill(script(MIB)))
  const { browser, page, timeToOpen, end } = await openList(folder)
  await openPlugins(page)
  const taken: number[] = []
  for (const name of ['small', 'large']) {
    // The time is of no interest here; the call opens the page and returns once all its scripts
    // have run.
    await timeToOpen(name)
    taken.push(await heldMemory(browser, page))
    await page.getByTestId('plugins.back').filter({ visible: true }).click()
  }
  await end()
  const [small = 0, large = 0] = taken
  console.log(`the browser holds ${small.toFixed(0)} MiB with a small page, ${large.toFixed(0)} MiB with one of 32 MiB`)
  // Subtracting the small page takes out what the browser holds anyway: 250 and 298 MiB would
  // leave 48, and 48 / 32 is 1.5 times the page's size.
  const value = (large - small) / 32
  reportFigure({ name: 'plugins: memory for a page of 32 MiB, against its size', value, unit: '×', goal: '≤ 2' })
})

it('shows the first row of 200 plugins like that of 20', async () => {
  const best: number[] = []
  for (const count of [20, 200]) {
    const folder = join(root, `list${count}`)
    for (let at = 0; at < count; at++) await writePlugin(folder, `plugin${at}`, [])
    const { page, slowDown, end } = await openList(folder)
    await openPlugins(page)
    // This first visit is not timed. The runs below measure coming back to a list that has been
    // shown before.
    await page.getByTestId('plugins.row.plugin0').waitFor()
    await slowDown()
    let shortest = Number.POSITIVE_INFINITY
    for (let run = 0; run < RUNS; run++) {
      await page.getByTestId('plugins.back').filter({ visible: true }).click()
      await page.getByRole('button', { name: 'Open menu' }).click()
      await page.waitForTimeout(500)
      const start = performance.now()
      await page.getByTestId('menu.plugins').click()
      // Whichever row appears first ends the measurement; the rest of the list may still be on its
      // way.
      await page
        .getByTestId(/^plugins\.row\./)
        .first()
        .waitFor()
      shortest = Math.min(shortest, performance.now() - start)
    }
    best.push(shortest)
    await end()
  }
  const [few = 0, many = 0] = best
  console.log(`the first of 20 plugins ${few.toFixed(0)} ms, of 200 ${many.toFixed(0)} ms`)
  const value = many / few
  reportFigure({ name: 'plugins: first row of 200, against 20', value, unit: '×', goal: '≤ 1.3' })
})
