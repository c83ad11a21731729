import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeAll, it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { reportFigure } from '../testing/figures'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

/* The folders of a computer, on a phone four times slower than this machine. */

const RUNS = 3

beforeAll(async () => {
  process.env.ZEPHYN_WEB ||= await buildWebApp()
})

it('shows the first row of ten thousand files like that of a hundred', async () => {
  const world = await startWorld()
  const { browser, page, slowDown } = await openPhone(world)
  try {
    await signInByEmail(page, world)
    const { workFolder = '' } = (await world.control.computers()).find(({ name }) => name === 'Studio Mini') ?? {}
    const counts = { few: 100, many: 10_000 }
    const best = { few: Number.POSITIVE_INFINITY, many: Number.POSITIVE_INFINITY }
    /** Each run has a folder of its own: one that was seen before comes from the phone. */
    const folders = Array.from({ length: RUNS }, (_, run) => [`few${run}`, `many${run}`] as const).flat()
    for (const name of folders) {
      const folder = join(workFolder, 'backup-scripts', name)
      await mkdir(folder)
      const count = counts[name.startsWith('few') ? 'few' : 'many']
      for (let at = 0; at < count; at++) await writeFile(join(folder, `${String(at).padStart(5, '0')}.dat`), '')
    }
    await page.getByRole('button', { name: /^Which photos are not copied yet/ }).click()
    await page.getByTestId('session.controlsToggle').click()
    await page.getByTestId('session.menu.files').click()
    await slowDown()
    for (const name of folders) {
      const cell = page.getByTestId(`files.cell.${name}`)
      await cell.waitFor()
      const start = performance.now()
      await cell.click()
      await page.getByTestId('files.cell.00000.dat').waitFor()
      const kind = name.startsWith('few') ? 'few' : 'many'
      best[kind] = Math.min(best[kind], performance.now() - start)
      await page.getByTestId('files.back').click()
    }
    console.log(`100 files ${best.few.toFixed(0)} ms, 10,000 ${best.many.toFixed(0)} ms`)
    const value = best.many / best.few
    reportFigure({ name: 'files: first row of 10,000 against 100', value, unit: '×', goal: '≤ 1.5' })
  } finally {
    await browser.close()
    await world.end()
  }
})
