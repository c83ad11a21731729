/*
 * Measures how long a frame takes in a conversation, once while typing into a mail and once while
 * flinging through the messages, and reports each as a ratio of two runs. Each run gets its own
 * world and browser from openTask, slows the phone only once the conversation stands, lets
 * frameTime count frames around the work, and then ends both.
 */
import type { Page } from '@playwright/test'
import { beforeAll, it } from 'vitest'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { reportFigure } from '../testing/figures'
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

/* What plugins bring into a conversation, on a phone four times slower than this machine. */

const CARDS = 100
const LETTERS = 60

beforeAll(async () => {
  // A build already named in the environment is used as it is; the ten minutes below are for
  // making one.
  process.env.ZEPHYN_WEB ||= await buildWebApp()
}, 600_000)

async function openTask(title: RegExp) {
  const world = await startWorld({ SANDBOX_CARDS: String(CARDS), SANDBOX_AGENT_PACE: '0.05' })
  const { browser, page, slowDown } = await openPhone(world)
  await signInByEmail(page, world)
  await page.getByRole('button', { name: title }).first().click()
  await shownMessages(page).waitFor()
  return {
    ...{ page, slowDown },
    async end() {
      await browser.close()
      await world.end()
    },
  }
}

/** How many milliseconds a frame takes while `work` goes on. */
async function frameTime(page: Page, work: () => Promise<void>): Promise<number> {
  await page.evaluate(() => {
    const seen = { frames: 0, isOver: false }
    // The callback books itself anew for each frame until isOver is set. The counter hangs on
    // window because the second evaluate has no other way to reach it.
    const next = () => {
      seen.frames++
      if (!seen.isOver) requestAnimationFrame(next)
    }
    requestAnimationFrame(next)
    Object.assign(window, { seen })
  })
  const start = performance.now()
  await work()
  const frames = await page.evaluate(() => {
    const { seen } = window as unknown as { seen: { frames: number; isOver: boolean } }
    seen.isOver = true
    return seen.frames
  })
  // Wall time over frames: 3,000 ms with 150 frames make 20 ms. Work that let no frame through
  // would give Infinity.
  return (performance.now() - start) / frames
}

it('types into a long mail as into a short one', async () => {
  const times: number[] = []
  for (const length of [600, 60_000]) {
    const { page, slowDown, end } = await openTask(/^Explain the watering rules/)
    await send(page, `Draft a mail of ${length} characters`)
    const word = page.frameLocator('[data-testid="plugins.mail.body"] iframe').getByText('Monday')
    await word.click()
    await page.waitForTimeout(2_000)
    await slowDown()
    // Sixty letters 50 ms apart keep this going for about three seconds, enough frames for an
    // average.
    times.push(await frameTime(page, () => page.keyboard.type('x'.repeat(LETTERS), { delay: 50 })))
    await end()
  }
  const [short = 0, long = 0] = times
  console.log(`a frame while typing: ${short.toFixed(1)} ms with 600 characters, ${long.toFixed(1)} ms with 60,000`)
  const name = 'mail: a frame while typing among 60,000 characters, against 600'
  reportFigure({ name, value: long / short, unit: '×', goal: '≤ 1.2' })
})

it('flings over cards as over tools', async () => {
  const times: number[] = []
  for (const title of [/^Count without cards/, /^Count with cards/]) {
    const { page, slowDown, end } = await openTask(title)
    await page.waitForTimeout(2_000)
    await slowDown()
    const devTools = await page.context().newCDPSession(page)
    const fling = async () => {
      // The gestures run one after another: 19,000 pixels at 8,000 a second, so about 2.4 seconds
      // of scrolling, with changes of direction between.
      for (const yDistance of [4_000, 4_000, -3_000, 4_000, -4_000])
        await devTools.send('Input.synthesizeScrollGesture', { x: 200, y: 400, yDistance, speed: 8_000 })
    }
    times.push(await frameTime(page, fling))
    await end()
  }
  const [tools = 0, cards = 0] = times
  console.log(`a frame of a fling: ${tools.toFixed(1)} ms over tools, ${cards.toFixed(1)} ms over cards`)
  const name = `plugins: a frame of a fling over ${CARDS} cards, against as many tools`
  reportFigure({ name, value: cards / tools, unit: '×', goal: '≤ 1.5' })
})
