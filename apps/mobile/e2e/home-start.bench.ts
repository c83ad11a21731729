import type { Page } from '@playwright/test'
import { it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { reportFigure } from '../testing/figures'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

const STARTS = 15

/** From the beginning of the start until something is drawn, and the scripts that were read until then. */
interface Start {
  ms: number
  scriptBytes: number
}

const TASK = '[data-testid^="home.sessionInfo."]'

/** Notes when each of the selectors is drawn first. */
const watch = (page: Page, selectors: string[]) =>
  page.addInitScript((wanted) => {
    const starts: Record<string, Start> = {}
    const look = () => {
      const drawn = wanted.filter((selector) => !starts[selector] && document.querySelector(selector))
      if (Object.keys(starts).length < wanted.length) requestAnimationFrame(look)
      else Object.assign(window, { starts })
      if (drawn.length === 0) return
      const scripts = performance.getEntriesByType('resource').filter((file) => file.name.endsWith('.js'))
      const sizes = scripts.map((script) => (script as PerformanceResourceTiming).decodedBodySize)
      const scriptBytes = sizes.reduce((sum, size) => sum + size, 0)
      // The frame that was being made shows it, the next one begins when that is done.
      requestAnimationFrame((ms) => {
        for (const selector of drawn) starts[selector] = { ms, scriptBytes }
      })
    }
    look()
  }, selectors)

async function start(page: Page): Promise<Record<string, Start>> {
  await page.reload()
  const started = await page.waitForFunction(() => (window as unknown as { starts?: Record<string, Start> }).starts)
  return (await started.jsonValue()) as Record<string, Start>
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
  const [shown, usable, text] = [TASK, `#root ${TASK}`, '#root [dir="auto"]']
  await watch(home.page, [shown, usable])
  await watch(blank.page, [text])
  await blank.page.goto('/')
  const starts: Record<string, Start>[] = []
  for (const phone of [home, blank]) await phone.slowDown()
  for (let round = 0; round < STARTS; round++)
    starts.push({ ...(await start(home.page)), ...(await start(blank.page)) })
  // The browser keeps what it has compiled from the second start on.
  const time = (selector: string) => median(starts.slice(3).map((each) => each[selector]?.ms ?? Number.NaN))
  const least = time(text)
  console.log(
    `home after ${time(shown).toFixed(0)} ms, the app's own after ${time(usable).toFixed(0)} ms, a blank app after ${least.toFixed(0)} ms`,
  )
  reportFigure({
    ...{ name: 'home from its cache, against a blank app', unit: '×', goal: '≤ 1.5' },
    value: time(shown) / least,
  })
  reportFigure({
    ...{ name: 'the app behind it ready for use, against a blank app', unit: '×', goal: '≤ 3' },
    value: time(usable) / least,
  })
  const megabytes = (starts[0]?.[usable]?.scriptBytes ?? Number.NaN) / 1e6
  reportFigure({ name: 'scripts that the browser reads until then', value: megabytes, unit: 'MB', goal: '≤ 3' })
  for (const { browser } of [home, blank]) await browser.close()
  await Promise.all([world.end(), blankWorld.end()])
})
