/*
 * Counts the frames lost while somebody types beside a slow answer, once over a plain relay
 * connection and once over an encrypted one, and reports the difference. `writeBesideAnAnswer`
 * does one run and leaves the page ready for the next. Each mode gets a new relay and browser,
 * while the world that is signed in to is shared.
 */
import type { Page } from '@playwright/test'
import { beforeAll, it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { reportFigure } from '../testing/figures'
import { composerInput } from './composer-input'
import { send } from './conversation'
import { askToJoin, encryptConnections, letIn } from './joined-relay'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

/* Whether writing stays as smooth while an answer comes in that the phone itself has to decrypt. */

const WORDS = 'Which of the beds should be watered before noon, and how much does each of them need? '
const RUNS = 3
const KEY_MS = 60
/** A frame that comes later than this has left one out. */
const LATE_MS = 25

beforeAll(async () => {
  process.env.ZEPHYN_WEB ||= await buildWebApp()
})

/** Frames that were left out while somebody types below an answer. */
async function writeBesideAnAnswer(page: Page): Promise<number> {
  await send(page, 'A slow answer, please')
  const input = composerInput(page)
  await input.click()
  // Not awaited yet: the page counts frames for 6 seconds while the typing goes on. The 86
  // characters at 60 ms each take about 5.2 seconds, so they fit into that time.
  const frames = page.evaluate(async (late) => {
    let lost = 0
    let last = performance.now()
    const end = last + 6_000
    while (last < end) {
      const at = await new Promise<number>(requestAnimationFrame)
      // At 16.7 ms a frame, a gap of 50 ms is three frames long, so two were lost; a gap of 17 ms
      // is below the limit and adds nothing.
      if (at - last > late) lost += Math.round((at - last) / 16.7) - 1
      last = at
    }
    return lost
  }, LATE_MS)
  await input.pressSequentially(WORDS, { delay: KEY_MS })
  const lost = await frames
  await input.fill('')
  // The answer has to end first, or its rest would weigh on the next run.
  await page
    .getByTestId('session.stopButton')
    .filter({ visible: true })
    .waitFor({ state: 'detached', timeout: 120_000 })
  return lost
}

it('writing while an answer comes in over a network of one’s own', async () => {
  const world = await startWorld()
  const lost: number[] = []
  for (const isEncrypted of [false, true]) {
    const relay = await startWorld({}, ['--relay-for', 'ada'])
    const { browser, page, slowDown } = await openPhone(world)
    await signInByEmail(page, world)
    await askToJoin(page, relay)
    await letIn(page, relay)
    await page.goto('/')
    if (isEncrypted) {
      await encryptConnections(page)
    }
    await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
    await slowDown()
    const runs: number[] = []
    for (let run = 0; run < RUNS; run++) runs.push(await writeBesideAnAnswer(page))
    console.log(isEncrypted ? 'encrypted' : 'plain', runs)
    // The best of the three runs counts, which keeps a chance disturbance in one of them out of
    // the figure.
    lost.push(Math.min(...runs))
    await browser.close()
    await relay.end()
  }
  await world.end()
  const [plain = 0, encrypted = 0] = lost
  const unit = 'frames more than over the plain relay'
  reportFigure({
    name: 'frames lost while writing beside an encrypted answer',
    value: encrypted - plain,
    unit,
    goal: '≤ 0',
  })
})
