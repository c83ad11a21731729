import type { Page } from '@playwright/test'
import { it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { reportFigure } from '../testing/figures'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

const STARTS = 15

/** From the beginning of the start until `selector` is drawn, and the scripts that were read until then. */
interface Start {
  ms: number
  scriptBytes: number
}

const watch = (page: Page, selector: string) =>
  page.addInitScript((wanted) => {
    const look = () => {
      if (!document.querySelector(wanted)) return void requestAnimationFrame(look)
      // The frame that was being made shows it, the next one begins when that is done.
      requestAnimationFrame((ms) => {
        const scripts = performance.getEntriesByType('resource').filter((file) => file.name.endsWith('.js'))
        const bytes = scripts.map((script) => (script as PerformanceResourceTiming).decodedBodySize)
        Object.assign(window, { start: { ms, scriptBytes: bytes.reduce((sum, size) => sum + size, 0) } })
      })
    }
    look()
  }, selector)

async function start(page: Page): Promise<Start> {
  await page.reload()
  const started = await page.waitForFunction(() => (window as unknown as { start?: Start }).start)
  return (await started.jsonValue()) as Start
}
const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] as number

it('draws the cached home nearly as soon as an app with nothing in it', async () => {
  const ZEPHYN_WEB = process.env.ZEPHYN_WEB || (await buildWebApp())
  const world = await startWorld({ ZEPHYN_WEB })
  const blankWorld = await startWorld({ ZEPHYN_WEB: await buildWebApp('testing/blank-app') })
  const [home, blank] = [await openPhone(world), await openPhone(blankWorld)]
  await signInByEmail(home.page, world)
  await home.page.getByRole('button', { name: /^Explain the watering rules/ }).waitFor()
  await home.page.waitForTimeout(2_000)
  await world.control.takeRelayAway(600_000)
  await watch(home.page, '[data-testid^="home.sessionInfo."]')
  await watch(blank.page, '#root [dir="auto"]')
  await blank.page.goto('/')
  const starts = { home: [] as Start[], blank: [] as Start[] }
  for (const phone of [home, blank]) await phone.slowDown()
  for (let round = 0; round < STARTS; round++) {
    starts.home.push(await start(home.page))
    starts.blank.push(await start(blank.page))
  }
  // The browser keeps what it has compiled from the second start on.
  const times = (of: Start[]) => median(of.slice(3).map(({ ms }) => ms))
  const [own, least] = [times(starts.home), times(starts.blank)]
  console.log(`home from its cache after ${own.toFixed(0)} ms, a blank app after ${least.toFixed(0)} ms`)
  reportFigure({ name: 'home from its cache, against a blank app', value: own / least, unit: '×', goal: '≤ 1.5' })
  const megabytes = (starts.home[0]?.scriptBytes ?? Number.NaN) / 1e6
  reportFigure({ name: 'scripts that the browser reads before home shows', value: megabytes, unit: 'MB', goal: '≤ 3' })
  for (const { browser } of [home, blank]) await browser.close()
  await Promise.all([world.end(), blankWorld.end()])
})
