/*
 * Measures scrolling and opening of long conversations in a browser and reports the results as
 * figures. Each benchmark gets a world and a phone of its own from `openConversation` and gives
 * them back through `end`. The measuring loops run inside the page, frame by frame, because calls
 * from outside would come too late to see a single frame. Where something must happen meanwhile,
 * the loop is started without awaiting it and its result is collected afterwards.
 */
import type { Locator, Page } from '@playwright/test'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { reportFigure } from '../testing/figures'
import { send, shownMessages } from './conversation'
import { watchListEnd } from './list-end'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

/*
 * A conversation on the real screen, on a phone four times slower than this machine: how far the row being read moves
 * while history comes in above it, how far a list strays from its end while it grows, and whether a fling shows gaps.
 */

const PREPENDS = 100
const GROWTHS = 1_000
const FLINGS = 12

const browsers: { close(): Promise<void> }[] = []
beforeAll(async () => {
  // Builds only when no address or path is set yet, so a build that was given from outside is used
  // as it is.
  process.env.ZEPHYN_WEB ||= await buildWebApp()
})
afterAll(async () => {
  // Catches browsers whose benchmark failed before it reached its own `end`. Those already closed
  // can be closed again without harm.
  await Promise.all(browsers.map((browser) => browser.close()))
})

async function openConversation(
  turns: number,
  pace = '0.05',
): Promise<{ page: Page; list: Locator; openedIn: number; end: () => Promise<void> }> {
  const world = await startWorld({ SANDBOX_BEDS: String(turns), SANDBOX_AGENT_PACE: pace })
  const { browser, page, slowDown } = await openPhone(world)
  browsers.push(browser)
  await signInByEmail(page, world)
  // Many answers use up an account, and the app offers another one.
  await page.addLocatorHandler(page.getByRole('button', { name: 'Stay', exact: true }), (stay) => stay.click())
  // Slowed only after signing in, so that preparing costs little time while opening the task is
  // measured on the slow phone.
  await slowDown()
  const list = shownMessages(page)
  const task = page.getByRole('button', { name: /^Walk through all beds/ })
  await task.waitFor()
  const start = performance.now()
  await task.click()
  await list.getByText(`Bed ${turns} is fine.`).waitFor()
  const openedIn = performance.now() - start
  // Lets late layout settle before anybody measures. `openedIn` is taken already and does not
  // contain this pause.
  await page.waitForTimeout(500)
  return {
    ...{ page, list, openedIn },
    async end() {
      await browser.close()
      await world.end()
    },
  }
}

it('keeps the row being read in its place while history comes in above it', async () => {
  const { list, end } = await openConversation(2_500)
  const result = await list.evaluate(async (area, prepends) => {
    const frame = () => new Promise(requestAnimationFrame)
    const readRow = () => {
      const line = area.getBoundingClientRect().top + 150
      return [...(area.firstElementChild?.children ?? [])].find((row) => row.getBoundingClientRect().bottom > line)
    }
    let [seen, farthest, frames] = [0, 0, 0]
    let height = area.scrollHeight
    const until = performance.now() + 240_000
    while (seen < prepends && performance.now() < until) {
      // A wheel event made by script scrolls nothing by itself. It goes along with `scrollBy`,
      // which does the moving.
      area.dispatchEvent(new WheelEvent('wheel', { deltaY: -500 }))
      area.scrollBy(0, -500)
      await frame()
      // Eight frames without scrolling follow each step, so any movement in them comes from the
      // list. A row at 180 px that stands at 183 px one frame later counts as 3.
      for (let still = 0; still < 8; still++) {
        const row = readRow()
        const before = row?.getBoundingClientRect().top ?? 0
        await frame()
        frames++
        // A row that was taken out of the page reports zeros for its place, which would look like
        // a huge jump.
        if (row?.isConnected) farthest = Math.max(farthest, Math.abs(row.getBoundingClientRect().top - before))
        // Only growth of more than 300 px within a frame counts as history. Going from 20,000 to
        // 20,250 px is taken for rows being measured, to 21,500 px for a page.
        if (area.scrollHeight > height + 300) seen++
        height = area.scrollHeight
      }
    }
    return { seen, farthest, frames }
  }, PREPENDS)
  console.log(`${result.seen} pages of history in ${result.frames} frames`)
  const name = 'conversation: the row being read moves while history comes in above it'
  reportFigure({ name, value: result.farthest, unit: 'px', goal: '≤ 1' })
  // Without any history the farthest movement would be 0 as well, and the figure would look
  // perfect.
  expect(result.seen).toBeGreaterThan(0)
  await end()
})

it('never strays from its end while an answer streams in', async () => {
  const { page, list, end } = await openConversation(25, '0.4')
  let isDone = false
  // Not awaited here: the watching has to run while the messages below make the list grow.
  const watched = watchListEnd(list, { growths: GROWTHS, ms: 240_000 })
  // Ends the sending loop whether watching succeeded or failed. The `await` further down then
  // passes on the result or the error.
  watched.finally(() => {
    isDone = true
  })
  while (!isDone) {
    await send(page, 'A slow answer, please')
    await page.waitForTimeout(3_500)
  }
  const { growths, farthest, frames } = await watched
  console.log(`${growths} growths in ${frames} frames`)
  const name = 'conversation: the list strays from its end while an answer streams in'
  reportFigure({ name, value: farthest, unit: 'px', goal: '≤ 1' })
  await end()
})

it('shows no gaps in a fling', async () => {
  const { page, list, end } = await openConversation(400)
  const session = await page.context().newCDPSession(page)
  const watched = list.evaluate(async (area) => {
    let [frames, gaps] = [0, 0]
    const until = performance.now() + 20_000
    while (performance.now() < until) {
      await new Promise(requestAnimationFrame)
      frames++
      const box = area.getBoundingClientRect()
      // The first and last children are left out, so the edges compared below belong to the rows
      // between them.
      const rows = [...(area.firstElementChild?.children ?? [])].slice(1, -1).map((row) => row.getBoundingClientRect())
      const [first, last] = [rows[0], rows.at(-1)]
      // A gap is more than 1 px of empty space at either edge. With a list from 100 to 700 px, a
      // last row ending at 640 px is one. At the very top of the list nothing is counted.
      if (first && last && (first.top > box.top + 1 || last.bottom < box.bottom - 1) && area.scrollTop > 1) gaps++
    }
    return { frames, gaps }
  })
  for (let fling = 0; fling < FLINGS; fling++) {
    // Two flings of 4,000 towards older messages, then one of 3,000 back. Each three gain 5,000,
    // so both directions are tested on fresh rows.
    const yDistance = fling % 3 === 2 ? -3_000 : 4_000
    await session.send('Input.synthesizeScrollGesture', { x: 200, y: 400, yDistance, speed: 8_000 })
  }
  const { frames, gaps } = await watched
  console.log(`${FLINGS} flings in ${frames} frames`)
  reportFigure({ name: 'conversation: frames of a fling with a gap', value: gaps, unit: 'frames', goal: '≤ 0' })
  await end()
})

it('opens ten thousand messages like a hundred', async () => {
  const times = { short: [] as number[], long: [] as number[] }
  // Short and long take turns, so a machine that gets slower during the run affects both. The best
  // of three drops runs that were disturbed.
  for (let run = 0; run < 3; run++) {
    for (const [name, turns] of [
      ['short', 30],
      ['long', 2_900],
    ] as const) {
      const { openedIn, end } = await openConversation(turns)
      times[name].push(openedIn)
      await end()
    }
  }
  const best = (values: number[]) => Math.min(...values)
  console.log(`100 messages ${best(times.short).toFixed(0)} ms, 10,000 ${best(times.long).toFixed(0)} ms`)
  reportFigure({
    name: 'conversation: opening 10,000 messages against 100',
    value: best(times.long) / best(times.short),
    unit: '×',
    goal: '≤ 1.1',
  })
})
