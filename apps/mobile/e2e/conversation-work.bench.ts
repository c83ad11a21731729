/*
 * Measures lost frames, repeated drawing, storing and script work in an open conversation.
 * `openTaskList` starts a world with a phone and stops at the list, so that each benchmark can
 * choose when to slow the phone down and when to open the task. `lostFrames` wraps a piece of work
 * and counts the frames around it, while `drawsSince` and `measureWork` hand back a function that
 * ends their count. Warming up and pauses come before the counting, so the figures show the steady
 * state.
 */
import type { Page } from '@playwright/test'
import { afterAll, beforeAll, it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { reportFigure } from '../testing/figures'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { countDraws, drawsSince, measureWork } from './page-work'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

/*
 * What an open conversation costs while somebody writes or an answer streams in, on a phone four times slower than this
 * machine: frames that come too late, and components that are drawn again although nothing of theirs changed.
 */

/** About 10,000 messages. */
const TURNS = 2_900
const TASK = /^Walk through all beds/
const FRAME_MS = 1_000 / 60

/**
 * Worlds and phones are closed here in the order they were added, after the last benchmark. Those
 * of earlier benchmarks therefore stay open while later ones run.
 */
const ends: (() => Promise<void>)[] = []
beforeAll(async () => {
  process.env.ZEPHYN_WEB ||= await buildWebApp()
})
afterAll(async () => {
  for (const end of ends) await end()
})

async function openTaskList(turns: number, pace = '0.4') {
  const world = await startWorld({ SANDBOX_BEDS: String(turns), SANDBOX_AGENT_PACE: pace })
  const phone = await openPhone(world)
  ends.push(async () => {
    await phone.browser.close()
    await world.end()
  })
  await countDraws(phone.page)
  await signInByEmail(phone.page, world)
  await phone.page.getByRole('button', { name: TASK }).waitFor()
  return { world, ...phone }
}

async function openTask(page: Page, turns: number): Promise<number> {
  // Timed in the test process, so the figure includes the short way between it and the browser.
  const start = performance.now()
  await page.getByRole('button', { name: TASK }).click()
  await shownMessages(page).getByText(`Bed ${turns} is fine.`).waitFor()
  return performance.now() - start
}

/** How many frames were left out while `work` went on. */
async function lostFrames(page: Page, work: () => Promise<void>): Promise<{ lost: number; all: number }> {
  await page.evaluate((frameMs) => {
    const frames = { lost: 0, all: 0, isOver: false }
    let last = performance.now()
    const next = (now: number) => {
      // The distance between two callbacks in whole frames. After 50 ms three were due and two of
      // them are lost; after 17 ms one was due and none is lost. `Math.max` covers callbacks so
      // close together that none was due.
      const due = Math.round((now - last) / frameMs)
      frames.all += due
      frames.lost += Math.max(0, due - 1)
      last = now
      if (!frames.isOver) requestAnimationFrame(next)
    }
    requestAnimationFrame(next)
    // The window gets the same object that the loop goes on changing, so the second `evaluate` can
    // read the counts and end the loop through `isOver`.
    Object.assign(window, { frames })
  }, FRAME_MS)
  await work()
  return page.evaluate(() => {
    const { frames } = window as unknown as { frames: { lost: number; all: number; isOver: boolean } }
    frames.isOver = true
    return frames
  })
}

/** How long it takes until a text stands in the browser's database. */
async function untilStored(text: string): Promise<number> {
  // Handed to `page.evaluate`, so it runs in the browser and can use nothing from this module
  // except its argument.
  const start = performance.now()
  const opened = indexedDB.open('zephyn.key-value')
  await new Promise((resolve) => opened.addEventListener('success', resolve))
  for (;;) {
    const records = opened.result.transaction('records').objectStore('records').getAll()
    await new Promise((resolve) => records.addEventListener('success', resolve))
    // Searches the records as JSON, where quotes and line breaks are escaped. A text containing
    // them would not be found and the loop would go on for good.
    if (JSON.stringify(records.result).includes(text)) break
  }
  // An open connection could hold up a later upgrade or removal of the database.
  opened.result.close()
  return performance.now() - start
}

it('opens a cached task without its computer', async () => {
  const { world, page, slowDown } = await openTaskList(30)
  // The first visit brings the text onto the device, and the pause gives it time to be stored. The
  // reload further down then empties the memory, so the timed visit depends on the stored copy.
  await openTask(page, 30)
  await page.waitForTimeout(1_000)
  await page.getByTestId('session.backButton').click()
  await world.control.takeRelayAway(600_000)
  await page.reload()
  await page.getByRole('button', { name: TASK }).waitFor()
  await page.waitForTimeout(2_000)
  await slowDown()
  const name = 'conversation: a cached task out of reach shows its text after'
  reportFigure({ name, value: await openTask(page, 30), unit: 'ms', goal: '≤ 1000' })
})

it('keeps up with typing in a conversation of ten thousand messages', async () => {
  const { page, slowDown } = await openTaskList(TURNS)
  await openTask(page, TURNS)
  await composerInput(page).click()
  // The first keys may cost more than later ones, so they are typed and their effects awaited
  // before anything is counted.
  await page.keyboard.type('Warm ')
  await page.waitForTimeout(3_000)
  await slowDown()
  // A baseline for the log, to tell a busy machine from slow typing. It is not subtracted from the
  // figure.
  const idle = await lostFrames(page, () => page.waitForTimeout(5_000))
  const typing = await lostFrames(page, () =>
    page.keyboard.type('as fast as anybody can on glass '.repeat(2), { delay: 80 }),
  )
  // This text runs across the seam between the two repeats up to the last word, so a draft stored
  // halfway through typing does not contain it.
  const storedAfter = await page.evaluate(untilStored, 'on glass as fast as anybody can on glass')
  console.log(`at rest ${idle.lost} of ${idle.all} frames lost, typing ${typing.lost} of ${typing.all}`)
  const name = 'conversation: frames lost while typing below 10,000 messages'
  reportFigure({ name, value: typing.lost, unit: 'frames', goal: '≤ 0' })
  const draft = 'composer: a draft is stored after the last key within'
  reportFigure({ name: draft, value: storedAfter, unit: 'ms', goal: '≤ 1000' })
})

it('draws only what changes while an answer streams in', async () => {
  // Long enough that it has not ended when the counting does.
  const { page, slowDown } = await openTaskList(30, '2')
  await openTask(page, 30)
  await slowDown()
  await send(page, 'A slow answer, please')
  // What a turn changes as it begins is drawn by then.
  await page.waitForTimeout(4_000)
  // Starts after the turn has begun, so drawing that sending itself causes stays out of the count.
  const endCount = await drawsSince(page)
  const { lost, all } = await lostFrames(page, () => page.waitForTimeout(4_000))
  const byName = await endCount()
  const isStill = (name: string) =>
    /^(composer\.|session\.(back|title|search|controls|model|permission|stop))/.test(name)
  const still = Object.entries(byName).filter(([name]) => isStill(name))
  console.log(`drawn while text streamed: ${JSON.stringify(byName)}; ${lost} of ${all} frames lost`)
  reportFigure({
    name: 'conversation: draws of its header and composer while an answer streams in',
    value: still.reduce((sum, [, count]) => sum + count, 0),
    unit: 'draws',
    goal: '≤ 0',
  })
  // Four seconds are about 240 frames, so 12 lost ones make 5 %.
  const share = (100 * lost) / all
  reportFigure({ name: 'conversation: frames lost while an answer streams in', value: share, unit: '%', goal: '≤ 10' })
})

it('records what the app does at hardly any cost', async () => {
  const { world, page } = await openTaskList(30, '2')
  const recording = await openPhone(world)
  // Only the browser is added, because the world is shared and `openTaskList` has already arranged
  // for its end.
  ends.push(() => recording.browser.close())
  await signInByEmail(recording.page, world)
  await recording.page.getByRole('button', { name: TASK }).waitFor()
  await recording.page.goto('/settings/developer')
  await recording.page.getByTestId('settings.localLogs.record').click()
  // Loads the app anew, so both phones begin from the list and differ in the recording.
  await recording.page.goto('/')
  const phones = [page, recording.page]
  for (const phone of phones) await openTask(phone, 30)
  // Both see the same answer at the same time.
  await send(page, 'A slow answer, please')
  await page.waitForTimeout(4_000)
  // Both counts begin together and cover the same ten seconds of the same answer, so neither phone
  // gets an easier stretch of it.
  const works = await Promise.all(phones.map(measureWork))
  await page.waitForTimeout(10_000)
  // `Promise.all` keeps the order of `phones`: first the one without the record, then the one with
  // it.
  const [off, on] = (await Promise.all(works.map((end) => end()))) as [number, number]
  console.log(`while text streamed: ${off.toFixed(0)} ms of work, with the record on ${on.toFixed(0)} ms`)
  const name = 'diagnostics: work while an answer streams in, recorded against not'
  reportFigure({ name, value: on / off, unit: '×', goal: '≤ 1.1' })
})
