/*
 * Measures dictation in the built web app and reports three ratios without failing on their goals.
 * The rounds for the first word come first and each leaves the composer empty. After that one
 * recording is left running: lost frames are counted at its start and the heap is read twice as it
 * goes on, so these steps cannot change places.
 */
import type { Page } from '@playwright/test'
import { recordWords } from 'sandbox/recordings'
import { it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { median, reportFigure } from '../testing/figures'
import { composerInput } from './composer-input'
import { microphoneHears } from './recordings'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

/*
 * Speaking into a task on a phone four times slower than this machine: how soon the first word stands there, whether the
 * phone stays as smooth as while typing, and what two minutes of speech leave in memory.
 */

const SENTENCE = 'please water the tomatoes and then check whether seedlings need more light | '
/**
 * Samples divided by the 16,000 per second of the recording: 80,000 samples would be 5 seconds.
 */
const SENTENCE_SECONDS = recordWords(SENTENCE).length / 16_000
const SHORT_SECONDS = 20
const LONG_SECONDS = 120
const ROUNDS = 5
const FRAME_MS = 1_000 / 60
/** A finger rests so long on a button. */
const TOUCH_MS = 100

async function openTask(seconds: number) {
  const world = await startWorld()
  await world.control.troubleVoice({ readyAfterMs: 200 })
  // Rounded up to whole sentences, so the speech is never shorter than asked for. With a sentence
  // of 5 seconds, 130 seconds take 26 repeats.
  const recording = recordWords(SENTENCE.repeat(Math.ceil(seconds / SENTENCE_SECONDS)))
  const { browser, page, slowDown } = await openPhone(world, microphoneHears(recording))
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await composerInput(page).click()
  // Slowed down only now, so signing in and opening the task run at full speed.
  await slowDown()
  const end = async () => {
    await browser.close()
    await world.end()
  }
  return { page, end }
}

const voiceButton = (page: Page) => page.getByTestId('session.voiceButton').filter({ visible: true })

/** From the moment at which the finger leaves the button. */
async function timeToFirstWord(page: Page, isPrewarmed: boolean): Promise<number> {
  // A real click has 100 ms between press and release, in which the app can begin to connect. The
  // bare click event brings no press before it, so that round starts cold.
  if (isPrewarmed) await voiceButton(page).click({ delay: TOUCH_MS })
  else await voiceButton(page).dispatchEvent('click')
  const begun = performance.now()
  await composerInput(page).filter({ hasText: /\w/ }).waitFor()
  const ms = performance.now() - begun
  await voiceButton(page).click()
  await page.getByTestId('session.voiceRecordingPill').waitFor({ state: 'hidden' })
  await composerInput(page).fill('')
  // What was connected ahead must not serve the next round.
  await page.waitForTimeout(1_000)
  return ms
}

async function lostFrames(page: Page, during: () => Promise<void>): Promise<number> {
  await page.evaluate((frameMs) => {
    const seen = { lost: 0 }
    let last = performance.now()
    const next = (now: number) => {
      // A gap of 50 ms spans three frames, of which two were lost. The maximum keeps a very short
      // gap, which rounds to none, from counting as minus one.
      seen.lost += Math.max(0, Math.round((now - last) / frameMs) - 1)
      last = now
      requestAnimationFrame(next)
    }
    requestAnimationFrame(next)
    Object.assign(window, { seen })
  }, FRAME_MS)
  await during()
  return page.evaluate(() => (window as unknown as { seen: { lost: number } }).seen.lost)
}

async function heapBytes(page: Page): Promise<number> {
  const devTools = await page.context().newCDPSession(page)
  // Garbage goes first, so that the figure holds what is still referenced and not what merely
  // awaits collection.
  await devTools.send('HeapProfiler.collectGarbage')
  const { usedSize } = await devTools.send('Runtime.getHeapUsage')
  await devTools.detach()
  return usedSize
}

it('writes the first word soon, and is smooth and small while somebody speaks', async () => {
  // A build named beforehand is used as it is; only without one is the app built here.
  process.env.ZEPHYN_WEB ||= await buildWebApp()
  const { page, end } = await openTask(LONG_SECONDS + 10)
  const cold: number[] = []
  const prewarmed: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    cold.push(await timeToFirstWord(page, false))
    prewarmed.push(await timeToFirstWord(page, true))
  }
  const [late, soon] = [median(cold), median(prewarmed)]
  console.log(`first word after ${soon.toFixed(0)} ms, without a connection made ahead after ${late.toFixed(0)} ms`)
  // Below 1 the early connection pays off: 300 ms against 600 ms gives 0.5.
  reportFigure({ name: 'first spoken word, prewarmed against cold', value: soon / late, unit: '×', goal: '≤ 1' })

  const typing = await lostFrames(page, () => composerInput(page).pressSequentially(SENTENCE, { delay: 100 }))
  await composerInput(page).fill('')
  await voiceButton(page).click()
  await composerInput(page).filter({ hasText: /\w/ }).waitFor()
  const begun = Date.now()
  // Counts from the start of the speech and not from the call, so if 8 seconds have gone by,
  // until(20) waits 12.
  const until = (seconds: number) => page.waitForTimeout(Math.max(0, begun + seconds * 1_000 - Date.now()))
  // As long as the typing above, which spent 100 ms on each character, so both counts cover about
  // the same time.
  const dictating = await lostFrames(page, () => page.waitForTimeout(SENTENCE.length * 100))
  console.log(`${dictating} frames lost while dictating, ${typing} while typing for as long`)
  // The divisor is at least 1: with 3 frames lost while dictating and none while typing, the
  // figure is 3 and not infinite.
  reportFigure({
    ...{ name: 'frames lost while dictating, against typing', unit: '×', goal: '≤ 1' },
    value: dictating / Math.max(1, typing),
  })

  await until(SHORT_SECONDS)
  const short = await heapBytes(page)
  await until(LONG_SECONDS)
  const long = await heapBytes(page)
  console.log(
    `${(short / 1e6).toFixed(1)} MB after ${SHORT_SECONDS} s of speech, ${(long / 1e6).toFixed(1)} MB after 120 s`,
  )
  reportFigure({
    ...{ name: 'memory after two minutes of speech, against 20 seconds', unit: '×', goal: '≤ 1.5' },
    value: long / short,
  })
  await end()
})
