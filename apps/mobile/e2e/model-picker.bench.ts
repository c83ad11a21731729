import type { Page } from '@playwright/test'
import { it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { median, reportFigure } from '../testing/figures'
import { composerInput } from './composer-input'
import { shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

/*
 * The sheet in which a model is chosen, on a phone four times slower than this machine: with the few models of a
 * subscription, and with the thousands that an aggregator lists for each agent.
 */

const FEW = 30
const MANY = 3_000
const OPENINGS = 5
const SEARCHES = 5
/** Longer than the time between two readings of the quotas. */
const QUIET_MS = 35_000
const SETTLED_MS = 5_000
const LONGEST_SETTLING_MS = 120_000
const FRAME_MS = 1_000 / 60

async function openTask(models: number) {
  const world = await startWorld()
  const [desk] = await world.control.computers()
  await world.control.offerModels(desk?.deviceId ?? '', models)
  const { browser, page, slowDown } = await openPhone(world)
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await shownMessages(page).getByText('Plants it does not know get three days.').waitFor()
  await slowDown()
  const end = async () => {
    await browser.close()
    await world.end()
  }
  return { page, end }
}

/** From the tap until the rows have been painted. */
async function openSheet(page: Page): Promise<number> {
  await composerInput(page).click()
  await page.getByTestId('session.modelPill').filter({ visible: true }).waitFor()
  await page.waitForTimeout(1_000)
  return page.evaluate(async () => {
    const frame = () => new Promise(requestAnimationFrame)
    const pills = [...document.querySelectorAll<HTMLElement>('[data-testid="session.modelPill"]')]
    const start = performance.now()
    pills.find((pill) => pill.checkVisibility())?.click()
    while (!document.querySelector('[data-testid^="session.modelSheet.model."]')) await frame()
    await frame()
    return performance.now() - start
  })
}

/** What is typed comes through a letter at a time; each frame that comes late counts for those that it took the place of. */
async function lostFramesWhileSearching(page: Page): Promise<number> {
  await page.getByTestId('session.modelSheet.search').fill('')
  await page.waitForTimeout(1_000)
  await page.evaluate((frameMs) => {
    const seen = { lost: 0 }
    Object.assign(window, { seen })
    let last = performance.now()
    const next = (now: number) => {
      seen.lost += Math.max(0, Math.round((now - last) / frameMs) - 1)
      last = now
      if ((window as unknown as { seen: object }).seen === seen) requestAnimationFrame(next)
    }
    requestAnimationFrame(next)
  }, FRAME_MS)
  await page.keyboard.type('bazaar 12', { delay: 150 })
  await page.waitForTimeout(500)
  return page.evaluate(() => (window as unknown as { seen: { lost: number } }).seen.lost)
}

/**
 * First what is still on its way when the sheet opens, such as quotas, has to arrive, which takes a busy machine longer:
 * the count begins once nothing has changed for a while.
 */
const changesWhileNothingHappens = (page: Page) =>
  page.evaluate(
    async ({ quietMs, settledMs, longestMs }) => {
      const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
      const start = performance.now()
      let changes = 0
      let last = start
      const observer = new MutationObserver((records) => {
        changes += records.length
        last = performance.now()
      })
      const sheet = document.querySelector('[data-testid="session.modelSheet"]') as Element
      observer.observe(sheet, { subtree: true, childList: true, characterData: true, attributes: true })
      while (performance.now() - last < settledMs && performance.now() - start < longestMs) await sleep(100)
      changes = 0
      await sleep(quietMs)
      observer.disconnect()
      return changes
    },
    { quietMs: QUIET_MS, settledMs: SETTLED_MS, longestMs: LONGEST_SETTLING_MS },
  )

it('opens and searches thousands of models like a few', async () => {
  process.env.ZEPHYN_WEB ||= await buildWebApp()
  const phones = [await openTask(FEW), await openTask(MANY)]
  const opened: number[][] = phones.map(() => [])
  for (let round = 0; round < OPENINGS; round++) {
    for (const [at, { page }] of phones.entries()) {
      // Each time the first opening, which has everything still to do.
      if (round > 0) await page.reload()
      await shownMessages(page).getByText('Plants it does not know get three days.').waitFor()
      opened[at]?.push(await openSheet(page))
    }
  }
  const [few, many] = opened.map(median) as [number, number]
  console.log(`the sheet opens after ${few.toFixed(0)} ms with ${FEW} models, after ${many.toFixed(0)} ms with ${MANY}`)
  reportFigure({ name: 'opening 3,000 models, against 30', value: many / few, unit: '×', goal: '≤ 2' })

  const { page: busiest } = phones[1] as (typeof phones)[0]
  const changes = await changesWhileNothingHappens(busiest)
  reportFigure({ name: 'changes of the open sheet while nothing happens', value: changes, unit: '', goal: '≤ 0' })

  const lost: number[][] = phones.map(() => [])
  for (let round = 0; round < SEARCHES; round++)
    for (const [at, { page }] of phones.entries()) lost[at]?.push(await lostFramesWhileSearching(page))
  const [lostFew, lostMany] = lost.map(median) as [number, number]
  console.log(`searching loses ${lost[0]} frames with ${FEW} models, ${lost[1]} with ${MANY}`)
  reportFigure({
    ...{ name: 'frames lost by searching 3,000 models, beyond those with 30', unit: 'frames', goal: '≤ 0' },
    value: lostMany - lostFew,
  })
  for (const { end } of phones) await end()
})
