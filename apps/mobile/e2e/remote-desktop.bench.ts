/*
 * Two benchmarks drive phone pages against a started world and report ratios, so that the speed of
 * the machine they run on largely cancels out. The first presses the same spot of the computer's
 * picture in the app and on a bare page and times how long the video takes to change. The second
 * times an agent's answers before and while another phone looks at the screen. Each press comes
 * after watchBox has read the old colour, and both times come from the clock of the page that
 * holds the video, so they can be subtracted.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Frame, Page } from '@playwright/test'
import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import type { DesktopIceCandidate } from 'tamber-shared/remote-desktop/video-path'
import { beforeAll, it } from 'vitest'
import { openScreenProcess } from '../../../packages/sandbox/src/screen/screen-process.ts'
import { buildWebApp } from '../../../scripts/web-app.mjs'
import { median, reportFigure } from '../testing/figures'
import { send, shownMessages } from './conversation'
import { touchScreen } from './finger'
import { signInByEmail } from './sign-in'
import { openPhone } from './slow-phone'
import { startWorld } from './start-world'

/* The computer's screen in the hand: how soon a touch shows, and what looking on costs others. */

const TOUCHES = 15
const COMPUTER = "Ada's Workstation"
/** A box of the almanac on a display of 1280 × 800. It turns green when its line is touched; the pointer must not hide it. */
const BOX = { x: 85, y: 118 }
/**
 * The same height as BOX and 215 points to its right, so a press here leaves the measured pixel
 * uncovered.
 */
const LINE = { x: 300, y: 118 }

beforeAll(async () => {
  // A build named from outside is used as it is; one is made when the variable is unset or empty.
  process.env.ZEPHYN_WEB ||= await buildWebApp()
})

/** Begins to look at the box in the video. What this gives resolves with the time at which its colour has changed. */
async function watchBox(page: Page | Frame): Promise<() => Promise<number>> {
  await page.evaluate(({ x, y }) => {
    const changed = new Promise<number>((resolve, reject) => {
      const video = document.querySelector('video') as HTMLVideoElement
      // One pixel is enough, and willReadFrequently suits a canvas that is read back at every
      // video frame.
      const context = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })
      const read = () => {
        // The source rectangle counts in the video's own pixels, so the size at which the page
        // shows it does not matter, but BOX fits as long as the video comes at 1280 × 800.
        context?.drawImage(video, x, y, 1, 1, 0, 0, 1, 1)
        return context?.getImageData(0, 0, 1, 1).data[0] ?? 0
      }
      const before = read()
      const look = () => {
        // The red part runs from 0 to 255 and may move either way: from 220 to 100 is a change,
        // from 220 to 180 is taken for noise of the video. The absolute value lets touches that
        // turn the box back count as well.
        if (Math.abs(read() - before) > 60) resolve(performance.now())
        else video.requestVideoFrameCallback(look)
      }
      // Such a callback runs for one frame, which is why look asks again as long as nothing has
      // changed.
      video.requestVideoFrameCallback(look)
      // After a change this still fires, but a settled promise ignores it.
      setTimeout(() => reject(new Error('The touch never showed')), 20_000)
    })
    // The promise is left on the window instead of being returned, because evaluate waits for a
    // promise that it gets back, and the press has to come in between.
    Object.assign(window, { changed })
  }, BOX)
  return () => page.evaluate(() => (window as unknown as { changed: Promise<number> }).changed)
}

/** A page that does nothing but show the video, next to the same kind of computer. */
async function openBarePage(page: Page) {
  const screen = openScreenProcess(mkdtempSync(join(tmpdir(), 'zephyn-bare-')), 'sesame')
  const attempt = { attemptId: 'bare', surfaceId: 'main', fps: 30, bitrate: 0, audio: false }
  // The bare page has no server to talk to; its offer, its candidates and its presses reach the
  // screen process through functions exposed from Node.
  await page.exposeFunction('offer', (sdp: string) => screen.sendVideo({ ...attempt, sdp }))
  await page.exposeFunction('exchange', (after: number, own: DesktopIceCandidate[]) =>
    screen.exchangeIce('bare', after, own),
  )
  await page.exposeFunction('press', (events: DesktopInput[]) => screen.input('main', events))
  await page.setContent('<video autoplay muted playsinline></video>')
  await page.evaluate(async () => {
    const { offer, exchange } = window as unknown as {
      offer: (sdp?: string) => Promise<string>
      exchange: (after: number, own: unknown[]) => Promise<{ candidates: RTCIceCandidateInit[]; complete: boolean }>
    }
    const connection = new RTCPeerConnection()
    const own: unknown[] = []
    // The event that ends the gathering has no candidate and is left out.
    connection.onicecandidate = ({ candidate }) => candidate?.candidate && own.push(candidate.toJSON())
    // Without a transceiver that receives video, the offer would hold no place for the picture.
    connection.addTransceiver('video', { direction: 'recvonly' })
    const video = document.querySelector('video') as HTMLVideoElement
    // Set before the answer is applied, since applying it is what announces the track.
    connection.ontrack = ({ track }) => {
      video.srcObject = new MediaStream([track])
    }
    await connection.setLocalDescription()
    await connection.setRemoteDescription({ type: 'answer', sdp: await offer(connection.localDescription?.sdp) })
    // The offer goes out without waiting for candidates, so both sides trade them here until the
    // connection stands. got tells the other side how many have arrived; with 20 of its own
    // gathered, the page sends 16 in one round and 4 in the next.
    for (let got = 0; connection.connectionState !== 'connected'; ) {
      const reply = await exchange(got, own.splice(0, 16))
      got += reply.candidates.length
      for (const candidate of reply.candidates) await connection.addIceCandidate(candidate)
      await new Promise((resolve) => setTimeout(resolve, 100))
    }
  })
  // The place is given as a share of the display: 300 / 1280 is about 0.234 and 118 / 800 is
  // 0.1475.
  const button = { kind: 'button', x: LINE.x / 1280, y: LINE.y / 800, button: 0 }
  const press = () =>
    page.evaluate(
      (events) => {
        // Taken before the events leave the page, so their way through Node counts as part of the
        // time. The press is not awaited, and the start comes back at once.
        const begunAt = performance.now()
        void (window as unknown as { press: (events: unknown[]) => void }).press(events)
        return begunAt
      },
      [
        { ...button, down: true },
        { ...button, down: false },
      ],
    )
  return { frame: page, press, close: () => screen.close() }
}

/**
 * Expects a page that is signed in. Waits until the video flows directly and the toolbar has taken
 * its room, since press works out its place from the viewer's box.
 */
async function openApp(page: Page) {
  await page.getByTestId('home.remoteDesktopButton').click()
  await page.getByRole('menuitem', { name: COMPUTER }).click()
  const viewer = page.getByTestId('remoteDesktop.viewer')
  await viewer.locator('iframe').contentFrame().getByText('Direct video').waitFor()
  // It takes its room from the picture.
  await page.getByTestId('remoteDesktop.toolbar').waitFor()
  // The frame locator above finds elements; running code inside the picture's page takes the frame
  // itself.
  const frame = await (await viewer.locator('iframe').elementHandle())?.contentFrame()
  if (!frame) throw new Error('No picture')
  await frame.evaluate(() => {
    // Listening in the capture phase notes the time before handlers further in have run. A later
    // press overwrites it, so it is read right after the finger is lifted.
    document.addEventListener('pointerdown', () => Object.assign(window, { pressedAt: performance.now() }), true)
  })
  const finger = await touchScreen(page)
  const press = async () => {
    const box = await viewer.boundingBox()
    if (!box) throw new Error('No picture')
    // The picture fills the width and is centred in the height. A viewer of 640 × 800 gives a
    // scale of 0.5 and a picture 400 high with 200 above it, so LINE lies at 150, 259 from the
    // viewer's corner.
    const scale = box.width / 1280
    await finger.down(box.x + LINE.x * scale, box.y + (box.height - 800 * scale) / 2 + LINE.y * scale)
    await finger.up()
    return frame.evaluate(() => (window as unknown as { pressedAt: number }).pressedAt)
  }
  return { frame, press }
}

it('shows what a touch does nearly as soon as a bare page', async () => {
  const world = await startWorld()
  const [phone, bare] = [await openPhone(world), await openPhone(world)]
  try {
    await signInByEmail(phone.page, world)
    const sides = { app: await openApp(phone.page), bare: await openBarePage(bare.page) }
    const times = { app: [] as number[], bare: [] as number[] }
    // The two sides take turns, so a slow spell of the machine falls on both.
    for (let touch = 0; touch < TOUCHES; touch++)
      for (const name of ['app', 'bare'] as const) {
        const changed = await watchBox(sides[name].frame)
        const begunAt = await sides[name].press()
        times[name].push((await changed()) - begunAt)
      }
    sides.bare.close()
    const [app, least] = [median(times.app), median(times.bare)]
    console.log(`a touch shows after ${app.toFixed(0)} ms, on a bare page after ${least.toFixed(0)} ms`)
    // 65 ms in the app against 50 ms on the bare page would be 1.3, just within the goal.
    reportFigure({ name: 'remote desktop: touch to picture', value: app / least, unit: '×', goal: '≤ 1.3' })
  } finally {
    for (const { browser } of [phone, bare]) await browser.close()
    await world.end()
  }
})

it('leaves an answer of the agent its speed', async () => {
  const world = await startWorld()
  const [reader, viewer] = [await openPhone(world), await openPhone(world)]
  try {
    await signInByEmail(reader.page, world)
    await signInByEmail(viewer.page, world)
    await reader.page.getByRole('button', { name: /^Explain the watering rules/ }).click()
    let turn = 0
    const answer = async () => {
      turn += 1
      const start = performance.now()
      await send(reader.page, `Turn ${turn}`)
      await shownMessages(reader.page).getByText(`Turn ${turn}`, { exact: true }).waitFor()
      // The button has to be seen first: waiting at once for its absence could succeed before the
      // agent has begun.
      await reader.page.getByTestId('session.stopButton').waitFor()
      await reader.page.getByTestId('session.stopButton').waitFor({ state: 'detached' })
      return performance.now() - start
    }
    // The first answer is not counted, as it may carry work that later ones are spared.
    await answer()
    const alone = [await answer(), await answer(), await answer()]
    // The viewer stays open through the three answers that follow.
    await openApp(viewer.page)
    const watched = [await answer(), await answer(), await answer()]
    const value = median(watched) / median(alone)
    reportFigure({ name: 'an answer with a viewer beside it', value, unit: '×', goal: '≤ 1.1' })
  } finally {
    for (const { browser } of [reader, viewer]) await browser.close()
    await world.end()
  }
})
