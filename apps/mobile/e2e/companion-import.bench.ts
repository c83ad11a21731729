/*
 * Measures how long the first rows of an import take to appear for a small and a large source, and
 * reports the ratio of the two medians. One phone page serves all looks, and each look ends by
 * going back to the list, where the next one has to begin.
 */
import { afterAll, beforeAll, it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { median, reportFigure } from '../testing/figures'
import { openCompanionImport } from './new-companion'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

/*
 * Looking at a companion that could be imported, on a phone four times slower than this machine: one with 20,000 entries,
 * which come in many answers, beside one with 200.
 */

const ROUNDS = 7
const SOURCES = { few: 'hermes-basil', many: 'openclaw-clover' }

const ends: (() => Promise<void>)[] = []
beforeAll(async () => {
  // A build that is already named in the environment is used as it is.
  process.env.ZEPHYN_WEB ||= await buildWebApp()
})
afterAll(async () => {
  for (const end of ends) await end()
})

it('shows the first rows of 20,000 entries like those of 200', async () => {
  const world = await startWorld()
  const { page, browser, slowDown } = await openPhone(world)
  ends.push(async () => {
    await browser.close()
    await world.end()
  })
  await signInByEmail(page, world)
  await openCompanionImport(page)
  const times = { few: [] as number[], many: [] as number[] }
  const look = async (source: string) => {
    const start = performance.now()
    await page.getByTestId(`companion.import.source.${source}`).click()
    await page.getByTestId('companion.import.category.memory').waitFor()
    // The time is taken before going back, so the way back does not count.
    const time = performance.now() - start
    await page.getByTestId('companion.import.back').click()
    return time
  }
  // One look at each source before the slowdown, with its time thrown away, so that first-time
  // costs do not fall into the rounds.
  for (const source of Object.values(SOURCES)) await look(source)
  await slowDown()
  for (let round = 0; round < ROUNDS; round++)
    for (const size of ['few', 'many'] as const) times[size].push(await look(SOURCES[size]))
  const [few, many] = [median(times.few), median(times.many)]
  console.log(`first rows after ${few.toFixed(0)} ms with 200 entries, after ${many.toFixed(0)} ms with 20,000`)
  reportFigure({
    name: 'companions: an import of 20,000 entries against 200',
    value: many / few,
    unit: '×',
    goal: '≤ 2',
  })
})
