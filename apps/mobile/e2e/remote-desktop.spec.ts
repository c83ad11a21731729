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
  const choice = page.getByText(COMPUTER, { exact: true })
  const viewer = page.getByTestId('remoteDesktop.viewer')
  await expect(choice.last().or(viewer)).toBeVisible()
  if (!(await viewer.isVisible())) await choice.last().click()
  await expect(page.getByTestId('remoteDesktop.toolbar')).toBeVisible()
  const computer = (await world.control.computers()).find(({ name }) => name === COMPUTER)
  const note = () => readFile(join(computer?.workFolder ?? '', 'Notes.txt'), 'utf8').catch(() => '')
  const placeOf = async (x: number, y: number) => {
    const box = await viewer.boundingBox()
    if (!box) throw new Error('No picture')
    const scale = Math.min(box.width / 1280, box.height / 800)
    const [left, top] = [(box.width - 1280 * scale) / 2, (box.height - 800 * scale) / 2]
    return [box.x + left + x * scale, box.y + top + y * scale] as const
  }
  return { viewer, note, placeOf, frame: viewer.locator('iframe').contentFrame(), computer }
}

test('a finger moves a window and writes into it', async ({ page, world }) => {
  const { frame, note, placeOf } = await openScreen(page, world)
  const finger = await touchScreen(page)
  // By its bar to the left, then a tap where only the moved window is.
  await finger.down(...(await placeOf(800, 158)))
  await finger.moveTo(...(await placeOf(400, 258)))
  await finger.up()
  await finger.down(...(await placeOf(250, 450)))
  await finger.up()
  await page.getByTestId('remoteDesktop.keyboard').click()
  await expect(frame.locator('#keyboard-input')).toBeFocused()
  await page.keyboard.insertText('Grüße, 世界 👋🏽')
  await expect.poll(note).toBe('Grüße, 世界 👋🏽')
  await page.getByTestId('remoteDesktop.keyboardMode').click()
  await page.getByTestId('remoteDesktop.key.Backspace').dispatchEvent('click')
})
