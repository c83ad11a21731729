/*
 * Compares how long a shared task and one of the user's own take to open from the list. Both have
 * the same title and answer, so they differ in where they come from. Each is opened once at full
 * speed to learn its row, then the phone is slowed down and the two are timed in turns.
 */
import { it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { median, reportFigure } from '../testing/figures'
import { shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'
import { untilShown } from './until-shown'

const ROUNDS = 9
const TASK = 'Explain the watering rules'
const ANSWER = 'Plants it does not know get three days.'

it('opens a task that somebody shares like one of the user’s own', async () => {
  process.env.ZEPHYN_WEB ||= await buildWebApp()
  const world = await startWorld()
  const { browser, page, slowDown } = await openPhone(world)
  // Waits for the answer first, so that the address is that of the open task. Its last part names
  // the row: a path ending in /abc gives home.sessionInfo.abc.
  const rowOfOpenTask = async () => {
    await shownMessages(page).getByText(ANSWER).waitFor()
    return `[data-testid="home.sessionInfo.${new URL(page.url()).pathname.split('/').at(-1)}"]`
  }
  try {
    const laptop = (await world.control.computers()).find(({ accountId }) => accountId === 'grace')
    const { path } = await world.control.shareTask({ deviceId: laptop?.deviceId ?? '', title: TASK })
    await signInByEmail(page, world)
    await page.getByRole('button', { name: new RegExp(`^${TASK}`) }).click()
    const own = { row: await rowOfOpenTask(), times: [] as number[] }
    await page.goto(path)
    const shared = { row: await rowOfOpenTask(), times: [] as number[] }
    await page.goto('/')
    // Slowed down after the preparation, so that just the measured rounds pay for it.
    await slowDown()
    for (let round = 0; round < ROUNDS; round++) {
      // The order changes with each round: shared first in round 0, own first in round 1. Neither
      // gains from its place.
      for (const { row, times } of round % 2 ? [own, shared] : [shared, own]) {
        await page.locator(row).waitFor()
        // A second of rest lets work left over from going back settle before the clock runs.
        await page.waitForTimeout(1_000)
        times.push(await untilShown(page, row, ANSWER))
        await page.getByRole('button', { name: 'Back', exact: true }).click()
      }
    }
    // Each is opened once before it counts.
    const [least, time] = [own, shared].map(({ times }) => median(times.slice(1))) as [number, number]
    console.log(`a task of one's own after ${least.toFixed(0)} ms, a shared one after ${time.toFixed(0)} ms`)
    // Nine rounds without the first leave eight times for each median. 120 ms against 100 ms would
    // be 1.2, just within the goal.
    reportFigure({ name: 'a shared task opens, against an own one', value: time / least, unit: '×', goal: '≤ 1.2' })
  } finally {
    await browser.close()
    await world.end()
  }
})
