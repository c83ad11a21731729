/*
 * Runs the same conversation in two worlds side by side, and adds eight workers to the lead in the
 * second one only. Draws and work are counted on both pages over the same ten seconds, and the
 * figures compare the two. Each world registers its own clean-up, which runs after the
 * measurement.
 */
import { afterAll, beforeAll, it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { reportFigure } from '../testing/figures'
import { send, shownMessages } from './conversation'
import { countDraws, drawsSince, measureWork } from './page-work'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

/* What a team at work costs the conversation of its lead, against the same conversation without one. */

const LEAD = 'Explain the watering rules'
const WORKERS = 8
const LONG_TASK = 'A slow answer, please'

/**
 * Filled by openLead as soon as a phone is open, so a failure later in the set-up still closes the
 * browser and the world.
 */
const ends: (() => Promise<void>)[] = []
beforeAll(async () => {
  // Builds only when no web app is named yet. It has to be set before startWorld, which reads it
  // from the environment.
  process.env.ZEPHYN_WEB ||= await buildWebApp()
})
afterAll(async () => {
  for (const end of ends) await end()
})

async function openLead() {
  // Slow enough that nobody has ended when the counting does.
  const world = await startWorld({ SANDBOX_AGENT_PACE: '3' })
  const { page, browser } = await openPhone(world)
  ends.push(async () => {
    await browser.close()
    await world.end()
  })
  await countDraws(page)
  await signInByEmail(page, world)
  await page.getByRole('button', { name: new RegExp(`^${LEAD}`) }).click()
  await shownMessages(page).getByText('Plants it does not know get three days.').waitFor()
  return { page, control: world.control }
}

it('draws and works no more for eight workers behind the open conversation', async () => {
  const phones = await Promise.all([openLead(), openLead()])
  const pages = phones.map(({ page }) => page)
  await Promise.all(pages.map((page) => send(page, LONG_TASK)))
  // The second phone becomes the lead with workers; the first stays as it is for comparison.
  const { page: watched, control } = phones[1]
  const [computer] = await control.computers()
  await control.addWorkers(computer?.deviceId ?? '', LEAD, WORKERS, LONG_TASK)
  // What a turn changes as it begins is drawn by then.
  await watched.waitForTimeout(4_000)
  // Counting begins only now, so sign-in, opening the conversation and the start of the turn stay
  // out of the figures. Each call gives back a function that ends its count.
  const counts = await Promise.all(pages.map(drawsSince))
  const works = await Promise.all(pages.map(measureWork))
  await watched.waitForTimeout(10_000)
  const [alone, leading] = (await Promise.all(works.map((end) => end()))) as [number, number]
  const [drawnAlone, drawnLeading] = (await Promise.all(counts.map((end) => end()))) as [object, object]
  console.log(`alone ${alone.toFixed(0)} ms, ${JSON.stringify(drawnAlone)}`)
  console.log(`leading ${leading.toFixed(0)} ms, ${JSON.stringify(drawnLeading)}`)
  // Compares names, not numbers: a control drawn on both pages doesn't count here, however much
  // more often the lead draws it.
  const more = Object.keys(drawnLeading).filter((name) => !(name in drawnAlone))
  const rows = 'team: controls drawn only because eight workers stream'
  reportFigure({ name: rows, value: more.length, unit: 'controls', goal: '≤ 0' })
  const work = 'team: work while the lead streams, with eight workers against none'
  // 1,100 ms against 1,000 ms gives 1.1, just within the goal.
  reportFigure({ name: work, value: leading / alone, unit: '×', goal: '≤ 1.1' })
})
