import { shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

const watering = /^Explain the watering rules/

test('of two windows, the one that is used is connected, and the other says so', async ({ page, context, world }) => {
  await signInByEmail(page, world)
  await expect(page.getByRole('button', { name: watering })).toBeVisible()
  const second = await context.newPage()
  await second.goto('/')
  await second.getByRole('button', { name: watering }).click()
  await expect(shownMessages(second).getByText('Plants it does not know get three days.')).toBeVisible()
  await expect(page.getByText('Connected elsewhere')).toBeVisible()

  await page.getByRole('button', { name: watering }).click()
  await expect(page.getByText('Connected elsewhere')).toBeHidden()
  await expect(second.getByText('Connected elsewhere')).toBeVisible()
  // Whoever closes one goes on with the other.
  await page.close()
  await expect(second.getByText('Connected elsewhere')).toBeHidden()
})
