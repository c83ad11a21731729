/*
 * Stops every computer while a conversation is open and takes pictures of the connection banner,
 * there and on the screen behind it, each time after tapping to read the whole text. The pictures
 * aren't compared with anything; only the banner's visibility is checked.
 */
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('tmp', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  for (const { deviceId } of await world.control.computers()) await world.control.stopComputer(deviceId)
  const banner = page.getByTestId('connection.banner').filter({ visible: true })
  await expect(banner).toBeVisible()
  await page.screenshot({ path: '/tmp/c-1.png' })
  await page.getByTestId('connection.readWhole').filter({ visible: true }).click()
  await page.waitForTimeout(500)
  await page.screenshot({ path: '/tmp/c-2.png' })
  await page.getByTestId('session.backButton').click()
  await expect(banner).toBeVisible()
  await page.getByTestId('connection.readWhole').filter({ visible: true }).click()
  await page.waitForTimeout(1500)
  await page.screenshot({ path: '/tmp/c-3.png' })
})
