/*
 * Opens the same account in several windows of one browser and checks which of them says that it
 * is connected elsewhere. Using a window takes the connection over, closing it hands the
 * connection back, and a newly opened one takes it again.
 */
import type { Page } from '@playwright/test'
import { shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

const watering = /^Explain the watering rules/
const elsewhere = (page: Page) => page.getByText('Connected elsewhere').filter({ visible: true })

test('of two windows, the one that is used is connected, and the other says so', async ({ page, context, world }) => {
  await signInByEmail(page, world)
  await expect(page.getByRole('button', { name: watering })).toBeVisible()
  // A page of the same context shares its storage, so it needs no sign-in of its own.
  const second = await context.newPage()
  await second.goto('/')
  await second.getByRole('button', { name: watering }).click()
  await expect(shownMessages(second).getByText('Plants it does not know get three days.')).toBeVisible()
  await expect(elsewhere(page)).toBeVisible()

  await page.getByRole('button', { name: watering }).click()
  await expect(elsewhere(page)).toHaveCount(0)
  await expect(elsewhere(second)).toBeVisible()
  // Whoever closes one goes on with the other, until there is a third.
  await page.close()
  // The second window isn't touched here: it has to notice by itself that the other is gone.
  await expect(elsewhere(second)).toHaveCount(0)
  const third = await context.newPage()
  await third.goto('/')
  await expect(elsewhere(second)).toBeVisible()
  await expect(elsewhere(third)).toHaveCount(0)
})
