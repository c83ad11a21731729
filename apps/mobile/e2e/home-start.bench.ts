/*
 * Two benchmarks compare the medians of repeated starts on slowed pages: first the signed-in home
 * against a blank app, then a home with two teammates against one with 202. Signing in and
 * settling come before the relay is taken away, the selectors are watched and the phone is slowed,
 * so that only the starts are measured under those conditions. Each round starts both pages in
 * turn, so a change in the machine's speed reaches both sides of the ratio.
 */
import { it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { median, reportFigure } from '../testing/figures'
import { type Start, start, TASK, watch } from './app-start'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

const STARTS = 15
const FEW_STARTS = 9

it('draws the cached home nearly as soon as an app with nothing in it', async () => {
  const ZEPHYN_WEB = process.env.ZEPHYN_WEB || (await buildWebApp())
  const world = await startWorld({ ZEPHYN_WEB })
  const blankWorld = await startWorld({ ZEPHYN_WEB: await buildWebApp('testing/blank-app') })
  const [home, blank] = [await openPhone(world), await openPhone(blankWorld)]
  await signInByEmail(home.page, world)
  await home.page.getByRole('button', { name: /^Explain the watering rules/ }).waitFor()
  await home.page.waitForTimeout(2_000)
  await world.control.takeRelayAway(600_000)
  // The first selector matches the task wherever it is drawn, the second only inside #root, where
  // the app itself draws.
  const [shown, usable, text] = [TASK, `#root ${TASK}`, '#root [dir="auto"]']
  await watch(home.page, [shown, usable])
  await watch(blank.page, [text])
  await blank.page.goto('/')
  const starts: Record<string, Start>[] = []
  for (const phone of [home, blank]) await phone.slowDown()
  // Both results go into one record, which works because the two pages are watched for different
  // selectors.
  for (let round = 0; round < STARTS; round++)
    starts.push({ ...(await start(home.page)), ...(await start(blank.page)) })
  // The browser keeps what it has compiled from the second start on.
  const time = (selector: string) => median(starts.slice(3).map((each) => each[selector]?.ms ?? Number.NaN))
  // Three of the 15 starts are dropped, so this is the median of 12. A selector without a time
  // counts as NaN, not as a fast start.
  const least = time(text)
  console.log(
    `home after ${time(shown).toFixed(0)} ms, the app's own after ${time(usable).toFixed(0)} ms, a blank app after ${least.toFixed(0)} ms`,
  )
  // With 300 ms for the home and 200 ms for the blank app the value is 1.5, which still meets the
  // goal.
  reportFigure({
    ...{ name: 'home from its cache, against a blank app', unit: '×', goal: '≤ 1.5' },
    value: time(shown) / least,
  })
  reportFigure({
    ...{ name: 'the app behind it ready for use, against a blank app', unit: '×', goal: '≤ 3' },
    value: time(usable) / least,
  })
  // Taken from the first start alone; 2,500,000 bytes would be reported as 2.5 MB.
  const megabytes = (starts[0]?.[usable]?.scriptBytes ?? Number.NaN) / 1e6
  reportFigure({ name: 'scripts that the browser reads until then', value: megabytes, unit: 'MB', goal: '≤ 3' })
  for (const { browser } of [home, blank]) await browser.close()
  await Promise.all([world.end(), blankWorld.end()])
})

it('draws the home as soon with 200 teammates as with two', async () => {
  const ZEPHYN_WEB = process.env.ZEPHYN_WEB || (await buildWebApp())
  const phones = []
  for (const SANDBOX_TEAMMATES of ['0', '200']) {
    const world = await startWorld({ ZEPHYN_WEB, SANDBOX_TEAMMATES })
    const phone = await openPhone(world)
    await signInByEmail(phone.page, world)
    await phone.page.getByTestId('home.teammatesStrip').waitFor()
    await phone.page.waitForTimeout(3_000)
    await world.control.takeRelayAway(600_000)
    await watch(phone.page, [`#root ${TASK}`])
    await phone.slowDown()
    phones.push({ ...phone, world, times: [] as number[] })
  }
  for (let round = 0; round < FEW_STARTS; round++)
    for (const { page, times } of phones) times.push((await start(page))[`#root ${TASK}`]?.ms ?? Number.NaN)
  // Two of the nine starts are dropped, which leaves seven for each phone.
  const [few = 0, many = 0] = phones.map(({ times }) => median(times.slice(2)))
  console.log(`home with two teammates after ${few.toFixed(0)} ms, with 202 after ${many.toFixed(0)} ms`)
  reportFigure({ name: 'home with 200 more teammates, against two', value: many / few, unit: '×', goal: '≤ 1.2' })
  for (const { browser, world } of phones) {
    await browser.close()
    await world.end()
  }
})
