/*
 * Compares the work a phone does while an answer streams in below a very long task and below an
 * equally long companion talk. For each of the two it opens a fresh phone in the same world, loads
 * the whole history, slows the phone down and measures several answers. The figure is the
 * companion's work divided by the task's.
 */
import type { Page } from '@playwright/test'
import { beforeAll, it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { reportFigure } from '../testing/figures'
import { send, shownMessages } from './conversation'
import { measureWork } from './page-work'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

/* What it costs to read along while an answer comes in, below ten thousand rows: those of a companion, and those of a task. */

const TURNS = 2_900
const RUNS = 3

beforeAll(async () => {
  process.env.ZEPHYN_WEB ||= await buildWebApp()
})

/** Up to the first message, so that the phone holds them all, and back. */
async function readItAll(page: Page): Promise<void> {
  await shownMessages(page).evaluate(async (area) => {
    const frame = () => new Promise(requestAnimationFrame)
    // Goes on until the first message is in the text. A dispatched wheel event does not scroll by
    // itself, so the scrolling is done separately. Waiting a frame each time gives the page room
    // to load and draw older rows; without it the loop would block the page for good.
    while (!area.textContent?.includes('What about bed 1?')) {
      area.dispatchEvent(new WheelEvent('wheel', { deltaY: -2_000 }))
      area.scrollBy(0, -2_000)
      await frame()
    }
  })
  await page.getByTestId('message.jumpToBottom').click()
  await page.waitForTimeout(1_000)
}

async function workOfAnAnswer(page: Page): Promise<number> {
  const read = await measureWork(page)
  await send(page, 'Recite the rules of the garden')
  const stop = page.getByTestId('session.stopButton').filter({ visible: true })
  // The button must have been there before its absence means anything: waiting for "detached"
  // straight after sending could be over before the answer began.
  await stop.waitFor()
  await stop.waitFor({ state: 'detached', timeout: 120_000 })
  return read()
}

it('an answer streams below a long talk as it does below a long task', async () => {
  const world = await startWorld({ SANDBOX_BEDS: String(TURNS), SANDBOX_AGENT_PACE: '0.3' })
  const work: Record<string, number> = {}
  for (const name of ['Walk through all beds', 'Ivy']) {
    const { browser, page, slowDown } = await openPhone(world)
    await signInByEmail(page, world)
    await page.getByRole('button', { name: new RegExp(`^${name}`) }).click()
    await shownMessages(page).getByText(`Bed ${TURNS} is fine.`).waitFor()
    await readItAll(page)
    // The slowdown comes after the history is loaded, so the long way up is done at full speed.
    await slowDown()
    const runs: number[] = []
    for (let run = 0; run < RUNS; run++) runs.push(await workOfAnAnswer(page))
    // The least of the runs is the one least disturbed by other work: 120, 100 and 110 ms count as
    // 100.
    work[name] = Math.min(...runs)
    console.log(`${name}: ${runs.map(Math.round).join(', ')} ms of work for an answer`)
    await browser.close()
  }
  reportFigure({
    name: 'companions: an answer streaming below 10,000 rows against the same in a task',
    value: (work.Ivy ?? 0) / (work['Walk through all beds'] ?? 1),
    unit: '×',
    goal: '≤ 1.3',
  })
  await world.end()
})
