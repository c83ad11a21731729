import type { Page } from '@playwright/test'
import { expect, type World } from './world'

/** Signs in with a code by e-mail, as somebody does who opens the app for the first time. */
export async function signInByEmail(page: Page, { control }: World, email = 'ada@example.com'): Promise<void> {
  await page.goto('/')
  await passSignIn(page, { control }, email)
  await expect(page.getByTestId('devices.screen')).toBeVisible()
}

/** From the sign-in screen to wherever the user was on their way. */
export async function passSignIn(page: Page, { control }: Pick<World, 'control'>, email: string): Promise<void> {
  await page.getByRole('button', { name: 'Use an email address' }).click()
  await page.getByTestId('login.emailInput').fill(email)
  await page.getByRole('checkbox').click()
  await page.getByRole('button', { name: 'Continue' }).click()
  await page.getByRole('button', { name: 'Code by email' }).click()
  await expect(page.getByTestId('login.codeInput')).toBeVisible()
  await page.getByTestId('login.codeInput').fill(await control.codeFor(email))
}
