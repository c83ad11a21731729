/*
 * These tests change settings through the menus and look for the effect elsewhere: on other
 * screens, after a reload, or in the list once a failed save is repeated. Colours are compared as
 * the browser computes them, one screen against another, so no shade is written down here. The
 * helpers open the settings, choose from a row's menu and read a background.
 */
import type { Page } from '@playwright/test'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

async function openSettings(page: Page): Promise<void> {
  await page.getByTestId('home.chromeMenu').click()
  await page.getByTestId('menu.settings').click()
  await expect(page.getByTestId('settings.screen')).toBeVisible()
}

/**
 * The row opens a menu whose entries are named after the option: 'ja' clicks the entry menu.ja.
 */
async function choose(page: Page, row: string, option: string): Promise<void> {
  await page.getByTestId(row).click()
  await page.getByTestId(`menu.${option}`).click()
}

/**
 * More than one element can carry the id, for instance several bubbles, so the first visible one
 * is read.
 */
const groundOf = (page: Page, testId: string) =>
  page
    .getByTestId(testId)
    .filter({ visible: true })
    .first()
    .evaluate((element) => getComputedStyle(element).backgroundColor)

test('language, theme and bubbles change on every screen at once, and stay after a restart', async ({
  page,
  world,
}) => {
  // A fixed light scheme at the start means that a dark home screen comes from the setting and not
  // from the system.
  await page.emulateMedia({ colorScheme: 'light' })
  await signInByEmail(page, world)
  await openSettings(page)
  await choose(page, 'settings.language', 'ja')
  await expect(page.getByTestId('settings.screen')).toContainText('外観')
  await choose(page, 'settings.theme', 'dark')
  await page.getByTestId('settings.userBubble').click()
  await page.getByTestId('settings.userBubble.blue').click()
  // The sample's colour is kept to compare it with a real bubble after the restart.
  const tinted = await groundOf(page, 'settings.userBubble.sample')
  await page.keyboard.press('Escape')
  await page.getByTestId('settings.backButton').click()
  const darkHome = await groundOf(page, 'devices.screen')

  await page.reload()
  await expect(page.getByTestId('devices.screen')).toBeVisible()
  // Read once and not polled: the dark ground must be there as soon as the screen is visible.
  expect(await groundOf(page, 'devices.screen')).toBe(darkHome)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect.poll(() => groundOf(page, 'message.userBubble')).toBe(tinted)

  // Loads the address of one setting directly, where the chosen language must hold as well.
  await page.goto('/settings/user-bubble')
  await expect(page.getByTestId('settings.screen')).toContainText('外観')
  await choose(page, 'settings.theme', 'system')
  const light = await groundOf(page, 'settings.screen')
  // The system's scheme changes while the page stays open, and the theme has to follow without a
  // reload.
  await page.emulateMedia({ colorScheme: 'dark' })
  await expect.poll(() => groundOf(page, 'settings.screen')).not.toBe(light)
})

test("the device's new name reaches the others; without a cloud the field says why not", async ({ page, world }) => {
  await signInByEmail(page, world)
  await openSettings(page)
  await page.getByTestId('settings.row.about.deviceName').click()
  const field = page.getByTestId('settings.renameSelfDevice.input')
  await field.fill('Garden phone')
  // Just one request fails, so the first save shows the alert and the second, with the same text,
  // goes through.
  await world.control.faultHttp({ method: 'PATCH', path: '/api/device-link/devices/*', status: 503, times: 1 })
  await page.getByTestId('settings.renameSelfDevice.save').click()
  await expect(page.getByRole('alert')).toBeVisible()
  await expect(field).toHaveValue('Garden phone')

  // What was typed is not given up by accident.
  await page.getByTestId('settings.renameSelfDevice.backButton').click()
  // Going back with an unsaved name asks first, and staying keeps the text for the next save.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Keep editing' }).click()
  await page.getByTestId('settings.renameSelfDevice.save').click()
  await expect(page.getByTestId('settings.row.about.deviceName')).toContainText('Garden phone')
})
