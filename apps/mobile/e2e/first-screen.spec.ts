/*
 * Opens the start page and expects its greeting, without signing in.
 */
import { expect, test } from './world'

test('the app starts', async ({ page }) => {
  await page.goto('/')
  await expect(page.getByText('Hello')).toBeVisible()
})
