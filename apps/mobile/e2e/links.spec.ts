/*
 * An unknown address leads to the login while signed out, and once signed in to a button that
 * returns to the home.
 */
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('an address that leads nowhere offers the way home', async ({ page, world }) => {
  await page.goto('/no-such-place')
  await expect(page).toHaveURL('/login')
  await signInByEmail(page, world)
  await page.goto('/no-such-place')
  await page.getByRole('button', { name: 'Go to your tasks' }).click()
  await expect(page.getByTestId('devices.screen')).toBeVisible()
  await expect(page).toHaveURL('/')
})
