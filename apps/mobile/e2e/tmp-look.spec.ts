/*
 * Opens the model sheet of a conversation, its source list and the settings of one model, and
 * takes a picture of each. Nothing compares the pictures, so the test fails only when an element
 * can't be found or tapped.
 */
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('look', async ({ page, world }) => {
  test.setTimeout(200_000)
  // Both listeners are set before the first page loads, so errors during start and sign-in are
  // printed too. They don't fail the test.
  page.on('console', (m) => (m.type() === 'error' ? console.log('ERR', m.text().slice(0, 600)) : null))
  page.on('pageerror', (e) => console.log('PAGEERR', e.stack?.slice(0, 1500)))
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect(shownMessages(page).getByText('Plants it does not know get three days.')).toBeVisible()
  await composerInput(page).click()
  await page.getByTestId('session.modelPill').click()
  await page.waitForTimeout(3000)
  await page.screenshot({ path: '/tmp/shot-1.png' })
  await page.getByTestId('session.modelSheet.sourceButton').click()
  await page.waitForTimeout(500)
  await page.screenshot({ path: '/tmp/shot-2.png' })
  await page.getByTestId('session.modelSheet.back').click()
  await page.getByRole('button', { name: 'Configure Grok 4' }).first().click()
  await page.waitForTimeout(500)
  await page.screenshot({ path: '/tmp/shot-3.png' })
})
