/*
 * Measures how the file browser copes with size: long folders, long PDFs, a large share and a
 * pinch on a picture. One world, browser and open folder are set up once and shared, so each case
 * has to leave the page where the next can find its cell. Files are written straight to the folder
 * on disk, and the page is then timed from the tap until the result shows. Most figures are ratios
 * of a large case to a small one, which makes them depend less on the speed of the machine.
 */
import { mkdir, mkdtemp, open, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { pdf } from 'computer/node/samples/documents'
import { afterAll, beforeAll, it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { reportFigure } from '../testing/figures'
import { memoryOf } from './browser-memory'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

/* The files of a computer, on a phone four times slower than this machine. */

const RUNS = 3
const MIB = 1_048_576

let phone: Awaited<ReturnType<typeof openFolder>>
beforeAll(async () => {
  // Builds the web app only if no build was named from outside. It has to be set before the world
  // starts.
  process.env.ZEPHYN_WEB ||= await buildWebApp()
  phone = await openFolder()
}, 600_000)
afterAll(async () => {
  // The browser goes first, as it still writes to the profile that is deleted last.
  await phone.browser.close()
  await phone.world.end()
  await rm(phone.profile, { recursive: true, force: true })
}, 60_000)

/** The folder of a task, which lies in `folder` on this machine. */
async function openFolder() {
  const world = await startWorld()
  const profile = await mkdtemp(join(tmpdir(), 'phone-'))
  const { browser, page, slowDown } = await openPhone(world, { profile })
  await signInByEmail(page, world)
  const { workFolder } = await world.control.computer('Studio Mini')
  await page.getByRole('button', { name: /^Which photos are not copied yet/ }).click()
  await page.getByTestId('session.controlsToggle').click()
  await page.getByTestId('session.menu.files').click()
  await page.getByTestId('files.cell.to-save').waitFor()
  // Slowed down only now, so that signing in and finding the folder run at full speed.
  await slowDown()
  return { world, browser, page, profile, folder: join(workFolder, 'backup-scripts') }
}
/** From the tap on a file or folder until what it leads to is there. */
async function timeToOpen(page: Page, name: string, shown: string): Promise<number> {
  const cell = page.getByTestId(`files.cell.${name}`)
  await cell.waitFor()
  // Lets the list come to rest after the cell appeared. The clock starts afterwards, so this half
  // second is not part of the figure.
  await page.waitForTimeout(500)
  const start = performance.now()
  await cell.click()
  await page.getByTestId(shown).waitFor()
  return performance.now() - start
}

it('shows the first row of ten thousand files like that of a hundred', async () => {
  const { page, folder } = phone
  const counts = { few: 100, many: 10_000 }
  // The fastest run counts, as chance delays only ever add time. Infinity lets the first run win
  // against nothing.
  const best = { few: Number.POSITIVE_INFINITY, many: Number.POSITIVE_INFINITY }
  for (let run = 0; run < RUNS; run++) {
    for (const kind of ['few', 'many'] as const) {
      // Each has a folder of its own: one that was seen before comes from the phone.
      const name = `${kind}${run}`
      await mkdir(join(folder, name))
      // The padding to five digits makes 00000.dat the first name in both folders, so the same
      // cell ends both timings.
      for (let at = 0; at < counts[kind]; at++)
        await writeFile(join(folder, name, `${String(at).padStart(5, '0')}.dat`), '')
      best[kind] = Math.min(best[kind], await timeToOpen(page, name, 'files.cell.00000.dat'))
      await page.getByTestId('files.back').click()
    }
  }
  console.log(`100 files ${best.few.toFixed(0)} ms, 10,000 ${best.many.toFixed(0)} ms`)
  // If the long folder takes 300 ms and the short one 240 ms, the figure is 1.25.
  const value = best.many / best.few
  reportFigure({ name: 'files: first row of 10,000, against 100', value, unit: '×', goal: '≤ 1.5' })
})

it('shows the first of 500 pages like that of five', async () => {
  const { page, folder } = phone
  const best = { 5: Number.POSITIVE_INFINITY, 500: Number.POSITIVE_INFINITY }
  for (let run = 0; run < RUNS; run++) {
    for (const count of [5, 500] as const) {
      const name = `${count}-pages-${run}.pdf`
      const pages = Array.from({ length: count }, (_, at) => `Chapter ${at + 1}\n${'The soil is moist. '.repeat(40)}`)
      await writeFile(join(folder, name), pdf(pages))
      best[count] = Math.min(best[count], await timeToOpen(page, name, 'filePreview.pdfPage'))
      // Closing leads back to the folder, where the cell of the next document is awaited.
      await page.getByTestId('preview.close').click()
    }
  }
  console.log(`a PDF of 5 pages ${best[5].toFixed(0)} ms, of 500 ${best[500].toFixed(0)} ms`)
  reportFigure({
    ...{ name: 'files: first page of a 500-page PDF, against 5', value: best[500] / best[5] },
    ...{ unit: '×', goal: '≤ 1.5' },
  })
})

it.runIf(process.platform === 'linux')('shares a gibibyte with the memory that ten mebibytes take', async () => {
  const { page, folder, browser } = phone
  const most: number[] = []
  for (const size of [10, 1_024]) {
    const name = `${size}-mib.dat`
    const file = await open(join(folder, name), 'w')
    // Sets the length without writing any content: 1,024 × 1,048,576 makes 1,073,741,824 bytes
    // that read as zeros.
    await file.truncate(size * MIB)
    await file.close()
    // A press this long opens the menu of the file instead of the file.
    await page.getByTestId(`files.cell.${name}`).click({ delay: 700 })
    // Listens before the tap on share, so that a quick download is not missed.
    const saved = page.waitForEvent('download', { timeout: 500_000 })
    await page.getByTestId('files.context.share').click()
    let peak = 0
    let isSaved = false
    const done = saved.then(() => {
      isSaved = true
    })
    // Samples about every half second and keeps the highest value, so a shorter peak can slip
    // through. The race ends the last wait as soon as the download begins to arrive, and a
    // download that times out ends the loop with its error.
    while (!isSaved) {
      peak = Math.max(peak, await memoryOf(browser))
      await Promise.race([done, page.waitForTimeout(500)])
    }
    most.push(peak)
  }
  const [few = 0, many = 0] = most
  console.log(`sharing 10 MiB takes ${few.toFixed(0)} MiB, 1 GiB ${many.toFixed(0)} MiB`)
  reportFigure({
    name: 'files: memory while sharing 1 GiB, against 10 MiB',
    value: many / few,
    unit: '×',
    goal: '≤ 1.2',
  })
})

it('follows two fingers without losing frames', async () => {
  const { page } = phone
  await page.getByTestId('files.cell.to-save').click()
  await page.getByTestId('files.cell.pictures').click()
  await page.getByTestId('files.cell.leaf.png').click()
  await page.getByTestId('message.imageLightboxPicture').filter({ visible: true }).first().waitFor()
  await page.waitForTimeout(2_000)
  const devTools = await page.context().newCDPSession(page)
  // Two fingers at the same height, each the given distance from x = 206: a distance of 30 puts
  // them at 176 and 236. The end of a touch has to carry no points.
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', distance = 0) =>
    devTools.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: type === 'touchEnd' ? [] : [-1, 1].map((side, id) => ({ x: 206 + side * distance, y: 420, id })),
    })
  await page.evaluate(() => {
    const seen = { frames: 0, lost: 0 }
    let last = performance.now()
    const next = (now: number) => {
      seen.frames++
      // Counts the frames of 1/60 s that fit into the gap, less the one that was drawn. A gap of
      // 50 ms is three frames, so two were lost; a gap shorter than one frame counts as none.
      seen.lost += Math.max(0, Math.round((now - last) / (1_000 / 60)) - 1)
      last = now
      requestAnimationFrame(next)
    }
    requestAnimationFrame(next)
    Object.assign(window, { seen })
  })
  /** In percent, since the last time. */
  const framesLost = () =>
    page.evaluate(() => {
      const { seen } = window as unknown as { seen: { frames: number; lost: number } }
      // With 114 frames seen and 6 lost this is 5 %. The counts then start again, so each call
      // covers only the time since the one before.
      const share = (100 * seen.lost) / (seen.frames + seen.lost)
      Object.assign(seen, { frames: 0, lost: 0 })
      return share
    })
  // What this machine loses when the picture grows and shrinks by itself, without fingers or the app.
  await framesLost()
  await page.evaluate(async () => {
    const picture = document.querySelector<HTMLElement>('[data-testid="message.imageLightboxPicture"]')
    for (let step = 0; picture && step < 120; step++) {
      // Swings between 1 and 3 times the size, one step for each frame, at the same pace as the
      // fingers below.
      picture.style.transform = `scale(${2 - Math.cos(step / 12)})`
      await new Promise(requestAnimationFrame)
    }
    // Takes the test's own scaling away again before the fingers begin.
    if (picture) picture.style.transform = ''
  })
  const byItself = await framesLost()
  await touch('touchStart', 30)
  for (let step = 0; step < 120; step++) {
    // Starts at 90 − 60 = 30, where the fingers were put down, so the picture does not jump, and
    // swings out to 150.
    await touch('touchMove', 90 - 60 * Math.cos(step / 12))
    await page.waitForTimeout(16)
  }
  await touch('touchEnd')
  const inPinch = await framesLost()
  console.log(
    `a picture that grows by itself loses ${byItself.toFixed(0)} % of its frames, a pinch ${inPinch.toFixed(0)} %`,
  )
  // Only what the pinch loses beyond the baseline counts: 7 % against 4 % gives 3, and a pinch
  // that did better than the baseline gives 0.
  reportFigure({
    name: 'files: frames lost to a pinch',
    value: Math.max(0, inPinch - byItself),
    unit: '%',
    goal: '≤ 5',
  })
})
