/*
 * These tests work the computer's screen from a phone's page and check what arrived on the other
 * side: the text in Notes.txt, or the state that world.control.desk reports. openScreen signs in,
 * opens the viewer and hands out the helpers that most of them build on. Effects travel through
 * the picture's frame to the computer and back, so they are polled rather than read once. The
 * tests also cover missing permissions, a second phone, sound, a broken video path and a folded
 * display.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { touchScreen } from './finger'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

const COMPUTER = "Ada's Workstation"

/** Its picture on the phone; the computer's display has 1280 × 800 points. */
async function openScreen(page: Page, world: World) {
  await signInByEmail(page, world)
  await page.getByTestId('home.remoteDesktopButton').click()
  const choice = page.getByRole('menuitem', { name: COMPUTER })
  const viewer = page.getByTestId('remoteDesktop.viewer')
  // Either a menu of computers or the viewer itself may come up, so this waits for one of them and
  // picks from the menu if the viewer is not there.
  await expect(choice.or(viewer)).toBeVisible()
  if (!(await viewer.isVisible())) await choice.click()
  await expect(page.getByTestId('remoteDesktop.toolbar')).toBeVisible()
  const { deviceId, workFolder } = await world.control.computer(COMPUTER)
  // Until the file exists the note counts as empty, so a poll goes on instead of failing.
  const note = () => readFile(join(workFolder, 'Notes.txt'), 'utf8').catch(() => '')
  // Turns a point of the display into one of the page. The box is measured at each call, because
  // bars and keyboards can change it.
  const placeOf = async (x: number, y: number) => {
    const box = await viewer.boundingBox()
    if (!box) throw new Error('No picture')
    // The smaller scale keeps the whole display in view, and the rest is split evenly. In a viewer
    // of 640 × 800 the scale is 0.5 with 200 free above, so 800, 158 lies at 400, 279 from its
    // corner.
    const scale = Math.min(box.width / 1280, box.height / 800)
    const [left, top] = [(box.width - 1280 * scale) / 2, (box.height - 800 * scale) / 2]
    return [box.x + left + x * scale, box.y + top + y * scale] as const
  }
  return { viewer, note, placeOf, frame: viewer.locator('iframe').contentFrame(), deviceId }
}

test('a finger moves a window and writes into it', async ({ page, world }) => {
  const { frame, note, placeOf } = await openScreen(page, world)
  const finger = await touchScreen(page)
  // By its bar to the left, then a tap where only the moved window is.
  await finger.down(...(await placeOf(800, 158)))
  // The window goes 400 points to the left and 100 down.
  await finger.moveTo(...(await placeOf(400, 258)))
  await finger.up()
  await finger.down(...(await placeOf(250, 450)))
  await finger.up()
  await page.getByTestId('remoteDesktop.keyboard').click()
  // insertText writes to whatever has the focus, so the hidden input must have it first.
  await expect(frame.locator('#keyboard-input')).toBeFocused()
  await page.keyboard.insertText('Grüße, 世界 👋🏽')
  await expect.poll(note).toBe('Grüße, 世界 👋🏽')

  // The computer's own keyboard: a tapped Shift counts for one letter.
  await page.getByTestId('remoteDesktop.keyboardMode').click()
  // The first Backspace takes the whole emoji with its skin tone, the second the space before it.
  // Shift then makes the A large and is used up, so the B stays small: "世界" becomes "世界Ab".
  for (const key of ['Backspace', 'Backspace', 'ShiftLeft', 'KeyA', 'KeyB'])
    await page.getByTestId(`remoteDesktop.key.${key}`).click({ force: true })
  await expect.poll(note).toBe('Grüße, 世界Ab')
})

test('a missing permission leads to the guide, and from there to the screen as it was left', async ({
  page,
  world,
}) => {
  const { deviceId } = await openScreen(page, world)
  const accessibility = 'granted'
  await page.getByTestId('remoteDesktop.operations').click()
  await page.getByTestId('remoteDesktop.displaySettings').click()
  // A setting changed from the phone, by which the end of the test can tell that the screen came
  // back as it was left.
  await page.getByTestId('remoteDesktop.fitDisplaySwitch').click()
  await expect(page.getByTestId('remoteDesktop.fitDisplaySwitch')).toBeChecked()
  await page.getByTestId('remoteDesktop.disconnect').click()
  // Withdrawn after the phone has disconnected, so that it is the next opening that meets the
  // missing permission.
  await world.control.setScreen(deviceId, { permissions: { screenRecording: 'denied', accessibility } })
  await page.getByTestId('home.remoteDesktopButton').click()
  await page.getByRole('menuitem', { name: COMPUTER }).click()
  await expect(page.getByTestId('remoteDesktop.permissionScreen')).toContainText('Missing')
  // Nothing is pressed on the guide after this; the steps below find the screen's own controls
  // again.
  await world.control.setScreen(deviceId, { permissions: { screenRecording: 'granted', accessibility } })

  // Once it is allowed, the screen comes by itself, as it was left.
  await page.getByTestId('remoteDesktop.operations').click()
  await page.getByTestId('remoteDesktop.displaySettings').click()
  await expect(page.getByTestId('remoteDesktop.fitDisplaySwitch')).toBeChecked()
})

test('a second phone has to ask before it takes the screen, and the first one says what happened', async ({
  page,
  world,
  browser,
}) => {
  // Two people sign in.
  test.slow()
  await openScreen(page, world)
  // A context of its own shares no storage with the first page, so it signs in anew and counts as
  // another device. It needs the address of the world, as relative paths are resolved against it.
  const context = await browser.newContext({ baseURL: world.origin, viewport: { width: 412, height: 915 } })
  const other = await context.newPage()
  await signInByEmail(other, world)
  await other.getByTestId('home.remoteDesktopButton').click()
  await other.getByRole('menuitem', { name: COMPUTER }).click()
  await other.getByRole('alertdialog').getByRole('button', { name: 'Take over' }).click()
  await expect(other.getByTestId('remoteDesktop.toolbar')).toBeVisible()
  // The first phone gets its dialog because of the takeover; behind it stands the reason for the
  // end.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Close' }).click()
  await expect(page.getByTestId('remoteDesktop.failure')).toContainText('Another device')
  // The test opened this context itself, so it closes it too.
  await context.close()
})

test('the computer is heard from afar, and in order again at the desk afterwards', async ({ page, world }) => {
  const { frame, deviceId, placeOf } = await openScreen(page, world)
  const desk = () => world.control.desk(deviceId)
  // Whoever loads the page anew comes back to the screen as it was: nobody is asked, and nothing is locked.
  await expect.poll(desk).toMatchObject({ isCovered: true })
  // A reload is not the same as leaving: the desk stays covered and unlocked here, while the back
  // button at the end of the test uncovers and locks it.
  await page.reload()
  await expect(frame.locator('#network-status')).toContainText('Direct video')
  await expect.poll(desk).toMatchObject({ isCovered: true, isMuted: false, isLocked: false })
  await page.getByTestId('remoteDesktop.operations').click()
  // ring below clicks with the mouse button shown on the screen.
  await page.getByTestId('remoteDesktop.mouseButtonsSwitch').click()
  await page.getByTestId('remoteDesktop.security').click()
  await page.getByTestId('remoteDesktop.hostMuteSwitch').click()
  // The speakers at the desk are silent from here on, yet the phone must still hear the chimes.
  await expect.poll(desk).toMatchObject({ isMuted: true })
  await page.getByTestId('remoteDesktop.closePanel').click()

  // A handle keeps the object alive in the page, where the timer goes on changing it; a plain
  // evaluate would give back a copy from the first moment.
  const hearing = await frame.locator('#sound').evaluateHandle((sound: HTMLAudioElement) => {
    const context = new AudioContext()
    const analyser = context.createAnalyser()
    context.createMediaStreamSource(sound.srcObject as MediaStream).connect(analyser)
    const samples = new Float32Array(analyser.fftSize)
    const heard = { loudest: 0 }
    // By default the analyser holds 2048 samples, about 43 ms at 48 kHz. Reading every 20 ms
    // therefore overlaps, and a short chime between two polls still leaves its mark in loudest.
    setInterval(() => {
      analyser.getFloatTimeDomainData(samples)
      heard.loudest = Math.max(heard.loudest, ...samples)
    }, 20)
    return heard
  })
  // The pointer to the chimes, then the button under the thumb.
  const ring = async () => {
    await page.mouse.move(...(await placeOf(760, 700)))
    await frame.getByRole('button', { name: 'Left mouse button' }).click()
    return hearing.evaluate(({ loudest }) => loudest)
  }
  // Each poll rings again, so a chime before the sound has begun to flow does no harm. loudest can
  // only grow.
  await expect.poll(ring).toBeGreaterThan(0.02)

  // Where the video's way breaks, still pictures follow until it is there again.
  await world.control.setScreen(deviceId, { cutsVideo: true })
  // The order matters: still pictures must be seen before the direct video returns, or the break
  // would have gone unnoticed.
  await expect(frame.locator('#network-status')).toContainText('Still pictures')
  await expect(frame.locator('#network-status')).toContainText('Direct video')
  await page.getByTestId('remoteDesktop.back').click()
  // Leaving lets go of held keys and buttons, gives the desk its picture and sound back, and locks
  // it.
  await expect.poll(desk).toMatchObject({ held: [], isCovered: false, isMuted: false, isLocked: true })
})

test('a task leads to the device that it is tried on, and a half-folded phone has its keyboard below', async ({
  page,
  world,
}) => {
  await signInByEmail(page, world)
  const { deviceId, workFolder } = await world.control.computer(COMPUTER)
  const desk = () => world.control.desk(deviceId)
  await page.getByRole('button', { name: /^Add a reminder for the basil/ }).click()
  await page.getByTestId('session.liveScreenButton').click()
  await expect(page.getByTestId('liveScreen.menu')).toBeVisible()
  const box = await page.getByTestId('remoteDesktop.viewer').boundingBox()
  const finger = await touchScreen(page)
  // In the middle and 12% of the way down: 206, 96 for a viewer of 412 × 800.
  await finger.down((box?.width ?? 0) / 2, (box?.height ?? 0) * 0.12)
  await finger.up()
  // The tap is judged by what the device shows afterwards, as the computer reports it.
  await expect.poll(desk).toMatchObject({ device: 'Watering' })
  await page.getByTestId('liveScreen.menu').click({ force: true })
  await page.getByTestId('liveScreen.action.home').click()
  await expect.poll(desk).toMatchObject({ device: 'Home' })
  await page.getByTestId('liveScreen.back').click()

  await page.getByTestId('session.controlsToggle').click()
  await page.getByTestId('session.menu.remoteDesktop').click()
  await expect(page.getByTestId('remoteDesktop.toolbar')).toBeVisible()
  // A fold can be emulated through Chromium's own protocol; resizing the viewport knows nothing of
  // it.
  const client = await page.context().newCDPSession(page)
  await client.send('Emulation.setDeviceMetricsOverride', {
    ...{ width: 412, height: 915, deviceScaleFactor: 1, mobile: true },
    displayFeature: { orientation: 'horizontal', offset: 447, maskLength: 20 },
  })
  // The fold covers 447 to 467 of 915 points, which leaves 447 above it and 448 below. Once the
  // keyboard is visible, the boxes can be measured.
  await expect(page.getByTestId('remoteDesktop.foldKeyboard')).toBeVisible()
  const [picture, keyboard] = await Promise.all(
    ['viewer', 'foldKeyboard'].map((id) => page.getByTestId(`remoteDesktop.${id}`).boundingBox()),
  )
  // The picture's lower edge may touch the keyboard's upper edge but not pass it.
  expect((picture?.y ?? 0) + (picture?.height ?? 0)).toBeLessThanOrEqual(keyboard?.y ?? 0)
  await page.getByTestId('remoteDesktop.key.KeyA').click({ force: true })
  await expect.poll(() => readFile(join(workFolder, 'Notes.txt'), 'utf8').catch(() => '')).toBe('a')
})
