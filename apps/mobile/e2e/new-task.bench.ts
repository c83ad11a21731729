/*
 * Measures two things on a slowed page: how long a just-sent message takes to show in its new
 * task, and how much work a typed letter costs there. Each is set against the same figure for a
 * task that already exists. A round opens the known task, types in it, goes home, types in a new
 * task and sends that, so both sides are sampled under the same conditions. The medians over the
 * rounds become ratios, which depend less on the machine than milliseconds do.
 */
import type { Page } from '@playwright/test'
import { beforeAll, it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { median, reportFigure } from '../testing/figures'
import { composerInput } from './composer-input'
import { shownMessages } from './conversation'
import { measureWork } from './page-work'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'
import { untilShown } from './until-shown'

/* Beginning a task, on a phone four times slower than this machine, that knows two thousand others. */

const TASKS = 2_000
const ROUNDS = 5
const KEYS = 40
const SLOW_ANSWER_MS = 5_000

beforeAll(async () => {
  // `||=` keeps a build that the environment already names and makes one only when there is none.
  process.env.ZEPHYN_WEB ||= await buildWebApp()
})

/** What the app does for a letter, in milliseconds of its only thread. */
async function workForKey(page: Page): Promise<number> {
  // The callback of the first frame runs before that frame is painted; waiting for a second one
  // lets the first be drawn.
  const untilDrawn = () =>
    page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))
  await composerInput(page).click()
  await page.keyboard.type('Water ')
  await untilDrawn()
  // Measuring begins after the focus and the first word, so their cost is not counted among the
  // letters.
  const worked = await measureWork(page)
  for (let key = 0; key < KEYS; key++) await page.keyboard.type('a', { delay: 50 })
  await untilDrawn()
  const ms = await worked()
  // Leaves the composer empty for the next step, and the emptying falls outside the measurement.
  await composerInput(page).fill('')
  return ms / KEYS
}

const home = async (page: Page) => {
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  await page.getByTestId('home.newChatButton').waitFor()
  await page.waitForTimeout(1_000)
}

it('shows a task that was just sent like one that was opened before', async () => {
  const world = await startWorld({ SANDBOX_PAST_TASKS: String(TASKS) })
  const { browser, page, slowDown } = await openPhone(world)
  try {
    const { deviceId = '' } = (await world.control.computers())[0] ?? {}
    await signInByEmail(page, world)
    const known = page.getByRole('button', { name: /^Explain the watering rules/ })
    await known.click()
    await shownMessages(page).getByText('Plants it does not know get three days.').waitFor()
    await home(page)
    // Comes after sign-in and a first opening, so that this preparation runs at full speed and the
    // known task has been opened before it is timed.
    await slowDown()
    const [opened, sent, keysInTask, keysInNew]: number[][] = [[], [], [], []]
    for (let round = 0; round < ROUNDS; round++) {
      const row = '[aria-label^="Explain the watering rules"][role="button"]'
      opened?.push(await untilShown(page, row, 'Plants it does not know get three days.'))
      await page.waitForTimeout(1_000)
      keysInTask?.push(await workForKey(page))
      await home(page)

      await page.getByTestId('home.newChatButton').click()
      await page.getByTestId('newSession.modelPill').filter({ visible: true }).waitFor()
      await page.waitForTimeout(1_000)
      keysInNew?.push(await workForKey(page))
      const text = `Fail in season ${round}`
      await composerInput(page).fill(text)
      await page.waitForTimeout(300)
      // With the answer held back for five seconds, a message that waited for it would show up as
      // a far larger figure.
      await world.control.delayNextAnswer(deviceId, 'tamber:create-session', SLOW_ANSWER_MS)
      sent?.push(await untilShown(page, '[data-testid="composer.send"]', text))
      await home(page)
    }
    const [open, send, inTask, inNew] = [opened, sent, keysInTask, keysInNew].map((values) => median(values ?? []))
    console.log(
      `open ${open?.toFixed(0)} ms, send ${send?.toFixed(0)} ms; a key ${inTask?.toFixed(1)} and ${inNew?.toFixed(1)} ms`,
    )
    // A missing median turns into `NaN` instead of a plausible number. As an example, 300 ms
    // against 200 ms gives 1.5 ×, just within the goal.
    const ratio = (value = Number.NaN, against = Number.NaN) => ({ value: value / against, unit: '×' })
    reportFigure({
      name: '"Send" to the message in its new task, against opening one',
      ...ratio(send, open),
      goal: '≤ 1.5',
    })
    reportFigure({ name: 'a key in a new task, against one in a task', ...ratio(inNew, inTask), goal: '≤ 1.5' })
  } finally {
    await browser.close()
    await world.end()
  }
})
