import type { Page } from '@playwright/test'
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

async function askFor(page: Page, world: World, text: string) {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await send(page, text)
}
const alert = (page: Page) => page.getByRole('alertdialog')

test('a plugin’s sign-in outlives a minute in the browser', async ({ page, world, context }) => {
  await askFor(page, world, '$calendar')
  await page.getByRole('button', { name: 'Sign in to the calendar' }).click()
  await page.getByTestId('plugins.setup.submit').click()
  const code = (await alert(page).innerText()).match(/[A-Z0-9]{4}-[A-Z0-9]{4}/)?.[0] ?? ''
  const opening = context.waitForEvent('page')
  await alert(page).getByRole('button', { name: 'Open' }).click()
  const provider = await opening
  await provider.getByLabel('Code').fill(code)
  // Longer than the app keeps its connection while it is out of sight.
  await provider.waitForTimeout(6_000)
  await provider.getByRole('button', { name: 'Allow' }).click()
  await expect(provider.getByText('You are signed in')).toBeVisible()
  await provider.close()
  await expect(page.getByText('1 of 2 done').first()).toBeVisible()
  await expect(page.getByTestId('plugins.setup.form')).toBeHidden()

  await page.getByRole('button', { name: 'Say where the garden is' }).click()
  await page.getByTestId('plugins.setup.secret').fill('Lisbon')
  await page.getByTestId('plugins.setup.submit').click()
  await expect(shownMessages(page).getByText('The calendar is connected.')).toBeVisible()
})

test('a login form on the computer is filled in here, and keeps what was typed when its page has moved on', async ({
  page,
  world,
}) => {
  await askFor(page, world, 'Open the login form late')
  await page.getByTestId('interaction.inputHandoff.answer').click()
  await page.getByLabel('User name').fill('ada')
  await page.getByLabel('Password').fill('moss and fern')
  await page.getByTestId('interaction.inputHandoff.continue').click()
  await expect(page.getByTestId('interaction.inputHandoff.error')).toContainText('moved on')
  await expect(page.getByLabel('Password')).toHaveValue('moss and fern')
  await page.getByTestId('interaction.inputHandoff.continue').click()
  await page.getByLabel('Code from your e-mail').fill('204800')
  await page.getByTestId('interaction.inputHandoff.continue').click()
  await expect(shownMessages(page).getByText('I am signed in to the seed shop.')).toBeVisible()
})
